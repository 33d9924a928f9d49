"""What is measured, and the goals: how many times as long as we a peer should take."""

import contextlib
import itertools
import time

from queries import data

run_numbers = itertools.count()


class Line:
    """Statements whose rows stay inside the engine. `spellings` has those of the peers that need others."""

    def __init__(self, name, sql, sqlite=None, duckdb=None, spellings=None):
        self.name = name
        self.sql = sql
        self.goals = {"SQLite": sqlite, "DuckDB": duckdb}
        self.spellings = spellings or {}

    def statements(self, engine):
        sql = self.spellings.get(engine.name, self.sql)
        return [sql] if isinstance(sql, str) else sql

    def surroundings(self, engine):
        """What is done before and after each run, and not measured."""
        return contextlib.nullcontext()

    def time(self, engine):
        """Seconds for each statement."""
        # No engine has seen these texts, so none has kept a result for them.
        statements = [f"{sql} -- {next(run_numbers)}" for sql in self.statements(engine)]
        begin = time.perf_counter()
        for sql in statements:
            engine.run(sql)
        return (time.perf_counter() - begin) / len(statements)

    def answer(self, engine):
        """What must be the same in all engines."""
        rows = []
        for sql in self.statements(engine):
            found = engine.rows(sql)
            is_ordered = "ORDER BY" in sql.rpartition(")")[2]
            rows += found if is_ordered else sorted(found, key=lambda row: [(v is not None, v) for v in row])
        return rows


@contextlib.contextmanager
def rolled_back(engine):
    engine.run("BEGIN")
    try:
        yield
    finally:
        engine.run("ROLLBACK")


class Change(Line):
    """It is measured without its commit."""

    def __init__(self, name, sql, table, sqlite, duckdb=None, sums="sum(many), sum(score)"):
        super().__init__(name, sql, sqlite, duckdb)
        self.table = table
        self.sums = sums

    surroundings = staticmethod(rolled_back)

    def answer(self, engine):
        engine.run(self.sql)
        return engine.rows(f"SELECT count(*), {self.sums} FROM {self.table}")


class Ranking(Line):
    """Each engine has its own measure of rank, so only the numbers of rows can be compared."""

    def answer(self, engine):
        return [(len(engine.rows(sql)),) for sql in self.statements(engine)]


class Calls(Line):
    """One statement with changing parameters, as a Python program runs it: its rows become tuples."""

    def __init__(self, name, sql, count, parameters, sqlite):
        super().__init__(name, sql, sqlite)
        self.count = count
        self.parameters = parameters

    def time(self, engine):
        lists, call, sql = [self.parameters(i) for i in range(self.count)], engine.call, self.sql
        begin = time.perf_counter()
        for parameters in lists:
            call(sql, parameters)
        return (time.perf_counter() - begin) / self.count

    def answer(self, engine):
        return [row for i in range(self.count) for row in engine.call(self.sql, self.parameters(i))]


class CallsInTransaction(Calls):
    surroundings = staticmethod(rolled_back)


class ChangingCalls(CallsInTransaction):
    def answer(self, engine):
        super().answer(engine)
        return [engine.rows(f"SELECT count(*), sum(amount) FROM {table}")[0] for table in ("item", "target")]


def count_groups(key):
    return f"SELECT count(*), max(c) FROM (SELECT {key}, count(*) AS c, sum(score) AS s FROM t GROUP BY {key}) g"


ANALYTICS = [
    Line("count(*)", "SELECT count(*) FROM t", 1, 1),
    Line("filter", "SELECT count(*), sum(score) FROM t WHERE score > 0.5 AND few <> 3", 4, 0.3),
    Line("filter by expression", "SELECT count(*) FROM t WHERE few * 3 + many % 7 > 20", 3, 0.3),
    Line("filter by LIKE", "SELECT count(*) FROM t WHERE name LIKE '%77%'", 1.5, 0.3),
    Line("group few", "SELECT few, count(*), sum(many), avg(score) FROM t GROUP BY few", 10, 0.4),
    Line("group many", count_groups("many"), 5, 0.3),
    Line("group text", count_groups("name"), 3, 0.25),
    Line("group expression", "SELECT many % 100, sum(score * 2) FROM t GROUP BY many % 100", 8, 0.3),
    Line("join small", "SELECT s.kind, count(*), sum(t.score) FROM t JOIN s ON t.many = s.id GROUP BY s.kind", 4, 0.4),
    Line("join half", "SELECT count(*), sum(u.amount * t.score) FROM u JOIN t ON u.ref = t.id", 4, 0.3),
    Line(
        "join no key",
        "SELECT count(*), sum(u.amount) FROM u JOIN t ON u.amount = t.many AND u.id % 100 = t.few",
        11,
        0.3,
    ),
    Line("join left", "SELECT count(*), count(u.id) FROM t LEFT JOIN u ON u.id = t.many", 4, 0.3),
    Line("order limit", "SELECT id, name FROM t ORDER BY score DESC LIMIT 10", 3, 0.3),
    Line("order integer", "SELECT id FROM t ORDER BY many, id", 3, 0.3),
    Line("order text", "SELECT id FROM t ORDER BY name, id", 1.5, 0.3),
    Line("distinct", "SELECT DISTINCT many FROM t", 3, 0.3),
    Line("count distinct", "SELECT count(DISTINCT many) FROM t", 3, 0.3),
    Line(
        "subquery exists",
        "SELECT count(*) FROM t WHERE many < 1000 AND EXISTS (SELECT 1 FROM u WHERE u.id = t.many AND u.amount > 50)",
        2,
        0.2,
    ),
    Line(
        "subquery aggregate",
        "SELECT count(*) FROM u WHERE id < 50000 AND amount > (SELECT avg(t.few) * 10 FROM t WHERE t.id = u.ref)",
        1,
        0.2,
    ),
    Line("subquery in", "SELECT count(*) FROM t WHERE many IN (SELECT ref FROM u WHERE amount < 10)", 3, 0.2),
    Line(
        "recursion",
        "WITH RECURSIVE r(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM r WHERE i < 9000) SELECT sum(i) FROM r",
        1,
        7,
    ),
    Change("insert select", "INSERT INTO target SELECT * FROM t", "target", 1, 2),
    Change("update a tenth", "UPDATE t SET score = score + 1 WHERE few = 3", "t", 1, 0.7),
    Change("delete a tenth", "DELETE FROM t WHERE few = 4", "t", 1, 0.7),
]

REVENUE = "l_extendedprice * (1 - l_discount)"

TPCH = [
    Line(
        "TPC-H 1",
        f"""SELECT l_returnflag, l_linestatus, sum(l_quantity), sum(l_extendedprice), sum({REVENUE}),
              sum({REVENUE} * (1 + l_tax)), avg(l_quantity), avg(l_extendedprice), avg(l_discount), count(*)
            FROM lineitem WHERE l_shipdate <= 2436
            GROUP BY l_returnflag, l_linestatus ORDER BY l_returnflag, l_linestatus""",
        5,
        0.2,
    ),
    Line(
        "TPC-H 3",
        f"""SELECT l_orderkey, sum({REVENUE}) AS revenue, o_orderdate, o_shippriority
            FROM customer, orders, lineitem
            WHERE c_mktsegment = 'BUILDING' AND c_custkey = o_custkey AND l_orderkey = o_orderkey
              AND o_orderdate < 1169 AND l_shipdate > 1169
            GROUP BY l_orderkey, o_orderdate, o_shippriority ORDER BY revenue DESC, o_orderdate LIMIT 10""",
        2,
        0.2,
    ),
    Line(
        "TPC-H 5",
        f"""SELECT n_name, sum({REVENUE}) AS revenue
            FROM customer, orders, lineitem, supplier, nation, region
            WHERE c_custkey = o_custkey AND l_orderkey = o_orderkey AND l_suppkey = s_suppkey
              AND c_nationkey = s_nationkey AND s_nationkey = n_nationkey AND n_regionkey = r_regionkey
              AND r_name = 'ASIA' AND o_orderdate >= 730 AND o_orderdate < 1095
            GROUP BY n_name ORDER BY revenue DESC""",
        2,
        0.2,
    ),
    Line(
        "TPC-H 6",
        """SELECT sum(l_extendedprice * l_discount) FROM lineitem
           WHERE l_shipdate >= 730 AND l_shipdate < 1095 AND l_discount BETWEEN 0.05 AND 0.07 AND l_quantity < 24""",
        3,
        0.2,
    ),
    Line(
        "TPC-H 9",
        f"""SELECT nation, o_year, sum(amount) FROM (
              SELECT n_name AS nation, 1992 + o_orderdate / 365 AS o_year,
                {REVENUE} - ps_supplycost * l_quantity AS amount
              FROM part, supplier, lineitem, partsupp, orders, nation
              WHERE s_suppkey = l_suppkey AND ps_suppkey = l_suppkey AND ps_partkey = l_partkey
                AND p_partkey = l_partkey AND o_orderkey = l_orderkey AND s_nationkey = n_nationkey
                AND p_name LIKE '%green%') profit
            GROUP BY nation, o_year ORDER BY nation, o_year DESC""",
        1.5,
        0.2,
    ),
    Line(
        "TPC-H 13",
        """SELECT c_count, count(*) AS custdist FROM (
             SELECT c_custkey, count(o_orderkey) AS c_count
             FROM customer LEFT JOIN orders ON c_custkey = o_custkey AND o_comment NOT LIKE '%special%requests%'
             GROUP BY c_custkey) c_orders
           GROUP BY c_count ORDER BY custdist DESC, c_count DESC""",
        2,
        0.2,
    ),
    Line(
        "TPC-H 18",
        """SELECT c_name, c_custkey, o_orderkey, o_orderdate, o_totalprice, sum(l_quantity)
           FROM customer, orders, lineitem
           WHERE o_orderkey IN (SELECT l_orderkey FROM lineitem GROUP BY l_orderkey HAVING sum(l_quantity) > 185)
             AND c_custkey = o_custkey AND o_orderkey = l_orderkey
           GROUP BY c_name, c_custkey, o_orderkey, o_orderdate, o_totalprice
           ORDER BY o_totalprice DESC, o_orderdate LIMIT 100""",
        1.5,
        0.2,
    ),
]


MAILS = [
    Line("mails by sender", "SELECT sender, count(*) FROM mail GROUP BY sender", 2),
    Line("mails by folder and day", "SELECT folder, max(day), count(*) FROM mail GROUP BY folder", 3),
    Line("mails by subject", "SELECT count(*) FROM mail WHERE subject LIKE '%linux%'", 1.5),
    Line("long mails", "SELECT count(*), max(length(body)) FROM mail WHERE length(body) > 5000", 0.5),
    Line("words in mails", "SELECT id, subject FROM mail WHERE body LIKE '%about kernel%' AND day > 600", 0.5),
    Change("move mails", "UPDATE mail SET folder = 12 WHERE day < 30", "mail", 0.4, sums="sum(folder)"),
]


def scattered(i):
    return i * 7919 % data.ITEMS


def hundred_rows(call):
    return [value for key in range(call * 100, call * 100 + 100) for value in (key, 7, 17, "something")]


LOOKUP = "SELECT * FROM item WHERE id = $1"
UPSERT = "INSERT INTO item VALUES ($1, 7, 17, 'something') ON CONFLICT (id) DO UPDATE SET amount = excluded.amount"
INSERT_HUNDRED = "INSERT INTO target VALUES " + ", ".join(
    f"(${n}, ${n + 1}, ${n + 2}, ${n + 3})" for n in range(1, 400, 4)
)

CALLS = [
    Calls("lookup", LOOKUP, 50_000, lambda i: [scattered(i)], 1),
    CallsInTransaction("lookup in a transaction", LOOKUP, 50_000, lambda i: [scattered(i)], 0.8),
    Calls("10 rows by index", "SELECT * FROM item WHERE owner = $1", 10_000, lambda i: [scattered(i) // 10], 1),
    ChangingCalls("upsert", UPSERT, 50_000, lambda i: [scattered(i)], 1),
    ChangingCalls("100 rows a call", INSERT_HUNDRED, 1000, hundred_rows, 1),
]


def for_each_word(sql):
    return [sql.replace("WORD", f"w{number}") for number in range(3, 53)]


def search(name, ours, fts5):
    theirs = for_each_word(f"SELECT rowid FROM doc WHERE doc MATCH '{fts5}'")
    sql = for_each_word(f"SELECT id FROM doc WHERE to_tsvector(body) @@ to_tsquery('{ours}')")
    return Line(name, sql, 1, spellings={"SQLite": theirs})


TEXT_SEARCH = [
    search("text: word", "WORD", "WORD"),
    search("text: two words", "WORD & w10", "WORD AND w10"),
    search("text: phrase", "WORD <-> w2", "WORD + w2"),
    Ranking(
        "text: best 10",
        for_each_word(
            "SELECT id, ts_rank(to_tsvector(body), to_tsquery('WORD')) AS score FROM doc "
            "WHERE to_tsvector(body) @@ to_tsquery('WORD') ORDER BY score DESC LIMIT 10"
        ),
        1,
        spellings={"SQLite": for_each_word("SELECT rowid FROM doc WHERE doc MATCH 'WORD' ORDER BY rank LIMIT 10")},
    ),
]

LATEST = "SELECT amt FROM o WHERE o.day > c.grp ORDER BY id DESC LIMIT 1"
NEWEST = "SELECT x.id FROM o x WHERE x.cid = c.id ORDER BY x.id DESC LIMIT 1"
NEWER = "SELECT 1 FROM o n WHERE n.cid = o.cid AND n.id > o.id"

# Forms of query that are slower by orders of magnitude unless the planner sees through them.
CLIFFS = [
    Line(
        "lateral",
        f"SELECT l.amt FROM c JOIN LATERAL ({LATEST}) l ON TRUE WHERE c.id = 5",
        spellings={"SQLite": f"SELECT ({LATEST}) FROM c WHERE c.id = 5"},
    ),
    Line("page of a chat", "SELECT * FROM msg WHERE chat = 77 AND id < 900000 ORDER BY id DESC LIMIT 20"),
    Line("previous order", "SELECT id, (SELECT MAX(u.id) FROM o u WHERE u.cid = o.cid AND u.id < o.id) FROM o"),
    Line("on id + 1", "SELECT count(*), sum(b.amt) FROM o a JOIN o b ON b.id = a.id + 1"),
    Line("on lower", "SELECT count(*) FROM c a JOIN c b ON LOWER(a.name) = LOWER(b.name)"),
    Line("on or", "SELECT count(*) FROM c a JOIN o b ON a.id = b.cid OR a.id = b.amt"),
    Line(
        "= any",
        "SELECT count(*) FROM o WHERE amt = ANY (SELECT amt FROM o)",
        spellings={"SQLite": "SELECT count(*) FROM o WHERE amt IN (SELECT amt FROM o)"},
    ),
    Line(
        ">= all",
        "SELECT count(*) FROM o WHERE amt >= ALL (SELECT amt FROM o)",
        spellings={"SQLite": "SELECT count(*) FROM o WHERE amt >= (SELECT max(amt) FROM o)"},
    ),
    Line("view in a subquery", "SELECT id, (SELECT COUNT(*) FROM per WHERE per.n > c.id) FROM c"),
    Line("id or id", "SELECT * FROM msg WHERE id = 5 OR id = 50000"),
    Line("key of a derived table", "SELECT * FROM (SELECT * FROM o) q WHERE id = 5"),
    Line("key in two columns", "SELECT count(*), sum(o.amt) FROM o JOIN c ON c.id IN (o.cid, o.amt)"),
    Line("newest of each", f"SELECT count(*), sum(o.amt) FROM c, o WHERE c.id < 50 AND o.id = ({NEWEST})"),
    Line("no newer one", f"SELECT count(*), sum(amt) FROM o WHERE NOT EXISTS ({NEWER})"),
    Line(
        "one has a third",
        "SELECT count(*), sum(b.id) FROM c, bill a, bill b WHERE a.cid = c.id AND b.cid = c.id AND b.corrects = a.id",
    ),
    Line("computed index", "SELECT * FROM msg WHERE LOWER(body) IN ('message 777', 'message 7777')"),
    Line("last 20", "SELECT * FROM msg ORDER BY id DESC LIMIT 20"),
    Line("max(id)", "SELECT MAX(id) FROM msg"),
]

# 25 million pairs, which nobody needs to hold.
PAIRS = [
    Line("pairs: distinct", "SELECT DISTINCT a.x FROM p a, p b"),
    Line("pairs: count distinct", "SELECT COUNT(DISTINCT b.x) FROM p a, p b"),
    Line("pairs: derived table", "SELECT COUNT(*) FROM (SELECT a.x, b.x AS y FROM p a, p b) q"),
    Line("pairs: limit over with", "WITH q AS (SELECT a.x, b.x AS y FROM p a, p b) SELECT * FROM q LIMIT 1"),
]

LINES = {line.name: line for line in ANALYTICS + TPCH + MAILS + CALLS + TEXT_SEARCH + CLIFFS + PAIRS}
