"""What `queries` and `stars` share: SQLite as a peer, which is asked the same."""

import collections, datetime, random, re, sqlite3, threading, time

from rounds import connect, plain, seeds, shorten, vorlanedb

sqlite3.register_adapter(datetime.date, str)  # its own is deprecated

# Of its rows we know the "order", which they are ("rows"), or only their "count". Some queries may fail instead.
Query = collections.namedtuple("Query", "sql values known", defaults=([], "rows"))


def for_sqlite(sql):
    """The same without LATERAL, ANY and ALL. Some cannot be said, and so are refused."""
    sql = re.sub(r"LATERAL \(SELECT \* FROM (\w+ \w+) WHERE (.*?)\) \w+ ON TRUE", r"\1 ON \2", sql)
    for word, decided in ("ANY", "WHEN MAX({0}) THEN TRUE"), ("ALL", "WHEN NOT MIN({0}) THEN FALSE"):
        answer = f"CASE {decided} WHEN COUNT({{0}}) = COUNT(*) THEN {word == 'ALL'} END".format(r"\1\2 \3")
        # What is compared moves into the subquery, where nothing else may be called like its source.
        compared = rf"\b(\w+)(\.\w+ [<=>]+) {word} \(SELECT (\S+) FROM(?!.* \1\b[^.])"
        sql = re.sub(compared, f"(SELECT {answer} FROM", sql)
    return sql


def ask(database, query, token):
    """Gives the rows, or the error. None: it took too long."""
    database.set_cancel(token)
    try:
        return [tuple(map(plain, row)) for row in getattr(database.execute(query.sql, query.values), "rows", [])]
    except vorlanedb.VorlaneError as error:
        return None if token.is_cancelled else error


def find_differences(queries):
    """Gives what both gave wherever one errs. What SQLite refuses, or one of them takes long for, does not count. After
    half a minute, it leaves out the rest: then the views of this round are slow."""
    ours, without_indexes, theirs = connect(), connect(), sqlite3.connect(":memory:", isolation_level=None)
    different, end, leave = {}, 0, time.monotonic() + 30
    theirs.set_progress_handler(lambda: time.monotonic() > end, 10_000)
    for number, query in enumerate(queries):
        if time.monotonic() > leave:
            break
        # SQLite rolls back the whole transaction when it is stopped within a change.
        is_read = query.sql.startswith(("SELECT", "WITH"))
        end = time.monotonic() + (0.1 if is_read else 60)
        try:
            values = {str(i): value for i, value in enumerate(query.values, 1)}
            expected = theirs.execute(for_sqlite(query.sql), values).fetchall()
        except sqlite3.Error:
            continue
        expected, token = [tuple(map(plain, row)) for row in expected], vorlanedb.CancelToken()
        timer = threading.Timer(1 if is_read else 60, token.cancel)
        timer.start()
        if query.known == "rows or failure" if is_read else " INDEX x" not in query.sql:
            first = ask(without_indexes, query._replace(sql=f"{query.sql} -- {number}"), token)
            expected = expected if isinstance(first, list) else first
        both = ask(ours, query, token), expected
        timer.cancel()
        # Whether rows collide while they change hangs on their order, which SQLite has otherwise. Then the tables differ.
        if isinstance(both[0], vorlanedb.IntegrityError):
            break
        compared = {"order": list, "count": len}.get(query.known, collections.Counter)
        if None not in both:
            one, other = (compared(given) if isinstance(given, list) else "an error" for given in both)
            if one != other:
                different[number] = both
    return different


def compare_rounds(options, write_round):
    """Writes a round for each seed, until one has a difference or the time is over. Gives the exit code."""
    total = 0
    for seed in seeds(options):
        queries = list(write_round(random.Random(seed)))
        if different := find_differences(queries):
            number = min(different, key=lambda i: len(queries[i].sql))
            last = queries[number]
            before = shorten(queries[:number], lambda fewer: len(fewer) in find_differences([*fewer, last]))
            ours, theirs = find_differences([*before, last]).get(len(before), different[number])
            print("import datetime, vorlanedb\nrun = vorlanedb.connect(key='k').execute")
            print(*(f"run({query.sql!r}, {query.values})" for query in before), sep="\n")
            print(f"print(run({last.sql!r}, {last.values}).rows)")
            print(f"# {str(ours)[:500]}\n# should be: {str(theirs)[:500]}\n# seed {seed}")
            return 1
        total += len(queries)
    print(f"{total:,} statements, 0 differ")
