"""The databases of the benchmark: each function fills an empty one. Values follow from the number `i` of a row."""

import random

MILLION = 1_000_000
ITEMS = 200_000


def make_table(engine, name, columns, count, values):
    engine.run(f"CREATE TABLE {name} ({columns})")
    engine.run("CREATE TABLE thousand (n INTEGER PRIMARY KEY)")
    engine.run("INSERT INTO thousand VALUES " + ", ".join(f"({n})" for n in range(1000)))
    numbers = f"SELECT a.n * 1000 + b.n AS i FROM thousand a, thousand b WHERE a.n <= {count // 1000}"
    engine.run(f"INSERT INTO {name} SELECT {values} FROM ({numbers}) numbers WHERE i < {count} ORDER BY i")
    engine.run("DROP TABLE thousand")


def below(bound, salt, of="i"):
    """A number that looks random, and unrelated to those with another salt."""
    mixed = f"(({of}) * {7919 + salt * 104729} % 1000003)"
    return f"(({mixed} * {mixed} + ({of})) % 999983 % {bound})"


def one_of(texts, number):
    return f"CASE {number} " + " ".join(f"WHEN {n} THEN '{text}'" for n, text in enumerate(texts)) + " END"


def any_of(texts, salt):
    return one_of(texts, below(len(texts), salt))


def analytics(engine):
    columns = "id INTEGER PRIMARY KEY, few INTEGER, many INTEGER, name TEXT, score DOUBLE PRECISION"
    values = (
        f"i, i * 7919 % 1000003 % 10, i * 7907 % 1000003 % {MILLION // 10}, 'name ' || (i * 104729 % 1299709), "
        "CAST(i * 7927 % 1000003 AS DOUBLE PRECISION) / 1000003"
    )
    make_table(engine, "t", columns, MILLION, values)
    engine.run(f"CREATE TABLE target ({columns})")
    make_table(engine, "s", "id INTEGER PRIMARY KEY, kind INTEGER", 1000, "i * 97, i % 20")
    values = f"i, i * 7907 % 1000003 % {MILLION}, i * 31 % 1000003 % 100"
    make_table(engine, "u", "id INTEGER PRIMARY KEY, ref INTEGER, amount INTEGER", MILLION // 2, values)


def tpch(engine):
    """The columns that the queries read. Dates are days since the beginning of 1992, in years of 365."""
    suppliers, customers, parts, orders = 500, 7500, 10_000, 75_000

    def table(name, count, key, **columns):
        kinds = ", ".join(f"{column} {kind}" for column, (kind, _) in columns.items())
        make_table(engine, name, f"{kinds}, PRIMARY KEY ({key})", count, ", ".join(v for _, v in columns.values()))

    def integer(value):
        return "INTEGER", value

    def text(value):
        return "TEXT", value

    def hundredths(value):
        return "DOUBLE PRECISION", f"CAST({value} AS DOUBLE PRECISION) / 100"

    def supplier_of(part, which):
        return f"({part} + {which} * {suppliers // 4}) % {suppliers}"

    regions = ["AFRICA", "AMERICA", "ASIA", "EUROPE", "MIDDLE EAST"]
    segments = ["AUTOMOBILE", "BUILDING", "FURNITURE", "HOUSEHOLD", "MACHINERY"]
    colours = "almond azure beige black blue brown coral cream green ivory khaki lemon lime navy olive".split()
    words = "special pending unusual express packages requests accounts deposits".split()
    part_of_line = below(parts, 1)

    table("region", 5, "r_regionkey", r_regionkey=integer("i"), r_name=text(one_of(regions, "i")))
    table(
        "nation",
        25,
        "n_nationkey",
        n_nationkey=integer("i"),
        n_name=text("'nation ' || i"),
        n_regionkey=integer("i % 5"),
    )
    table("supplier", suppliers, "s_suppkey", s_suppkey=integer("i"), s_nationkey=integer(below(25, 2)))
    table(
        "customer",
        customers,
        "c_custkey",
        c_custkey=integer("i"),
        c_name=text("'Customer#' || i"),
        c_nationkey=integer(below(25, 3)),
        c_mktsegment=text(any_of(segments, 4)),
    )
    table("part", parts, "p_partkey", p_partkey=integer("i"), p_name=text(f"{any_of(colours, 5)} || ' part ' || i"))
    table(
        "partsupp",
        parts * 4,
        "ps_partkey, ps_suppkey",
        ps_partkey=integer("i / 4"),
        ps_suppkey=integer(supplier_of("i / 4", "i % 4")),
        ps_supplycost=hundredths(below(100_000, 6)),
    )
    table(
        "orders",
        orders,
        "o_orderkey",
        o_orderkey=integer("i"),
        o_custkey=integer(below(customers * 2 // 3, 7)),
        o_totalprice=hundredths(below(999_983, 8)),
        o_orderdate=integer(below(2400, 9)),
        o_shippriority=integer("0"),
        o_comment=text(f"'the ' || {any_of(words, 10)} || ' sleep above the ' || {any_of(words, 11)}"),
    )
    table(
        "lineitem",
        orders * 4,
        "l_orderkey, l_linenumber",
        l_orderkey=integer("i / 4"),
        l_linenumber=integer("i % 4"),
        l_partkey=integer(part_of_line),
        l_suppkey=integer(supplier_of(part_of_line, below(4, 12))),
        l_quantity=hundredths(f"(1 + {below(50, 13)}) * 100"),
        l_extendedprice=hundredths(f"90000 + {below(999_983, 14)} * 10"),
        l_discount=hundredths(below(11, 15)),
        l_tax=hundredths(below(9, 16)),
        l_returnflag=text(any_of("ANR", 17)),
        l_linestatus=text(any_of("FO", 18)),
        l_shipdate=integer(f"{below(2400, 9, of='i / 4')} + 1 + {below(121, 19)}"),
    )


def items(engine):
    columns = "id INTEGER PRIMARY KEY, owner INTEGER, amount INTEGER, name TEXT"
    make_table(engine, "item", columns, ITEMS, f"i, i * 7919 % {ITEMS // 10}, i % 100, 'item ' || i")
    engine.run("CREATE INDEX by_owner ON item (owner)")
    engine.run(f"CREATE TABLE target ({columns})")


def mails(engine):
    """Rows of 2 to 7 KB, of which mostly the short columns are wanted."""
    columns = "id INTEGER PRIMARY KEY, sender TEXT, folder INTEGER, subject TEXT, body TEXT, day INTEGER"
    words = "milk linux house garden budget letter meeting monday paris photo invoice travel music kernel".split()
    subject = f"{any_of(words, 1)} || ' and ' || {any_of(words, 2)}"
    body = f"REPLACE(SUBSTR('{300 * '.'}', 1, 85 + {below(215, 3)}), '.', 'some words about ' || {any_of(words, 4)} || ' ')"
    values = f"i, 'person' || {below(300, 5)} || '@example.org', {below(12, 6)}, {subject}, {body}, i / 30"
    make_table(engine, "mail", columns, 20_000, values)


def texts(engine):
    """Of their words few are frequent and most are rare."""
    uniform = random.Random(1).random
    if engine.name == "SQLite":
        create, insert = "CREATE VIRTUAL TABLE doc USING fts5 (body)", "INSERT INTO doc (rowid, body) VALUES ($1, $2)"
        index = "INSERT INTO doc (doc) VALUES ('optimize')"
    else:
        create, insert = "CREATE TABLE doc (id INTEGER PRIMARY KEY, body TEXT)", "INSERT INTO doc VALUES ($1, $2)"
        index = "CREATE INDEX words ON doc USING fts (body)"
    engine.run(create)
    engine.run("BEGIN")
    for key in range(100_000):
        engine.call(insert, [key, " ".join(f"w{int(min((1 - uniform()) ** -2, 30_000))}" for _ in range(40))])
    engine.run("COMMIT")
    engine.run(index)


def shop(engine):
    make_table(engine, "c", "id INTEGER PRIMARY KEY, grp INTEGER, name TEXT", 5000, "i, i % 50, 'Name ' || i")
    values = f"i, {below(5000, 1)}, {below(365, 2)}, {below(10_000, 3)}"
    make_table(engine, "o", "id INTEGER PRIMARY KEY, cid INTEGER, day INTEGER, amt INTEGER", 50_000, values)
    values = f"i, {below(1000, 4)}, 'message ' || i"
    make_table(engine, "msg", "id INTEGER PRIMARY KEY, chat INTEGER, body TEXT", MILLION, values)
    # One customer has a third of all bills.
    values = f"i, CASE WHEN i % 3 = 0 THEN 7 ELSE {below(5000, 5)} END, {below(50_000, 6)}"
    make_table(engine, "bill", "id INTEGER PRIMARY KEY, cid INTEGER, corrects INTEGER", 50_000, values)
    engine.run("CREATE INDEX by_customer ON o (cid)")
    engine.run("CREATE INDEX by_chat ON msg (chat)")
    engine.run("CREATE INDEX by_text ON msg (LOWER(body))")
    engine.run("CREATE VIEW per AS SELECT cid, count(*) AS n FROM o GROUP BY cid")


def pairs(engine):
    make_table(engine, "p", "id INTEGER PRIMARY KEY, x INTEGER", 5000, "i, i % 100")
