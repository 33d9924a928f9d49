"""What `queries` and `stars` share: SQLite as a peer, which is asked the same, and perhaps another build."""

import collections, contextlib, datetime, functools, random, re, sqlite3, threading, time

from rounds import ARGUMENT, OtherBuild, connect, make_parser, plain, seeds, serve, shorten, vorlanedb

sqlite3.register_adapter(datetime.date, str)  # its own is deprecated

# Of its rows we know the "order", which they are ("rows"), or only their "count". Some queries may fail instead ("rows
# or failure"), and not all ways come to the row that fails ("page or failure").
Query = collections.namedtuple("Query", "sql values known", defaults=([], "rows"))


def is_read(query):
    return query.sql.startswith(("SELECT", "WITH"))


def for_sqlite(sql):
    """The same without LATERAL, ANY and ALL, and dates as texts. Some cannot be said, and so are refused."""
    sql = re.sub(rf"CAST\({ARGUMENT} AS DATE\)", r"DATE(\1)", sql)
    sql = re.sub(r"LATERAL \(SELECT \* FROM (\w+ \w+) WHERE (.*?)\) \w+ ON TRUE", r"\1 ON \2", sql)
    for word, decided in ("ANY", "WHEN MAX({0}) THEN TRUE"), ("ALL", "WHEN NOT MIN({0}) THEN FALSE"):
        answer = f"CASE {decided} WHEN COUNT({{0}}) = COUNT(*) THEN {word == 'ALL'} END".format(r"\1\2 \3")
        # What is compared moves into the subquery, where nothing else may be called like its source.
        compared = rf"\b(\w+)(\.\w+ [<=>]+) {word} \(SELECT (\S+) FROM(?!.* \1\b[^.])"
        sql = re.sub(compared, f"(SELECT {answer} FROM", sql)
    return sql


def ask(database, query):
    """Gives the rows, or the error. None: it took too long."""
    token = vorlanedb.CancelToken()
    timer = threading.Timer(1 if is_read(query) else 60, token.cancel)
    timer.start()
    database.set_cancel(token)
    try:
        return [tuple(map(plain, row)) for row in getattr(database.execute(query.sql, query.values), "rows", [])]
    except vorlanedb.VorlaneError as error:
        return None if token.is_cancelled else error
    finally:
        timer.cancel()


def answer(database, query):
    """What the process of an `OtherBuild` answers."""
    given = ask(database, query)
    return str(given) if isinstance(given, vorlanedb.VorlaneError) else given


def differ(query, given, other):
    """Whether both came to an end, and not to the same."""
    compared = {"order": list, "count": len}.get(query.known, collections.Counter)
    one, two = (compared(rows) if isinstance(rows, list) else "an error" for rows in (given, other))
    return one != two and None not in (given, other)


def find_differences(queries, folder=None):
    """Gives what both gave wherever one errs. What SQLite refuses, or one of them takes long for, does not count. After
    half a minute, it leaves out the rest: then the views of this round are slow. What fails in the build of the folder
    need not fail here."""
    ours, without_indexes, theirs = connect(), connect(), sqlite3.connect(":memory:", isolation_level=None)
    other_build = contextlib.closing(OtherBuild(folder, __file__, [])) if folder else contextlib.nullcontext()
    different, end, leave = {}, 0, time.monotonic() + 30
    theirs.set_progress_handler(lambda: time.monotonic() > end, 10_000)
    with other_build as before:
        for number, query in enumerate(queries):
            if time.monotonic() > leave:
                break
            # SQLite rolls back the whole transaction when it is stopped within a change.
            end = time.monotonic() + (0.1 if is_read(query) else 60)
            try:
                values = {str(i): value for i, value in enumerate(query.values, 1)}
                rows = theirs.execute(for_sqlite(query.sql), values).fetchall()
            except sqlite3.Error:
                continue
            expected = [[tuple(map(plain, row)) for row in rows]]
            if query.known == "rows or failure" if is_read(query) else " INDEX x" not in query.sql:
                first = ask(without_indexes, query._replace(sql=f"{query.sql} -- {number}"))
                expected = expected if isinstance(first, list) else [first]
            given = ask(ours, query)
            # Whether rows collide while they change hangs on their order, which SQLite has otherwise. Then the tables
            # differ.
            if isinstance(given, vorlanedb.IntegrityError):
                break
            if query.known == "page or failure" and not isinstance(given, list):
                expected = []
            if before and isinstance(earlier := before.run(query), list):
                expected.append(earlier)
            different |= {number: (given, other) for other in expected if differ(query, given, other)}
    return different


def compare_rounds(parser, write_round):
    """Writes a round for each seed, until one has a difference or the time is over. Gives the exit code."""
    parser.add_argument("--before", metavar="FOLDER", help="the Python package of another build, also asked")
    options, total = parser.parse_args(), 0
    for seed in seeds(options):
        queries = list(write_round(random.Random(seed), options))
        if different := find_differences(queries, options.before):
            number = min(different, key=lambda i: len(queries[i].sql))
            last = queries[number]
            is_needed = lambda fewer: len(fewer) in find_differences([*fewer, last], options.before)
            needed = shorten(queries[:number], is_needed)
            ours, theirs = find_differences([*needed, last], options.before).get(len(needed), different[number])
            print("import datetime, vorlanedb\nrun = vorlanedb.connect(key='k').execute")
            print(*(f"run({query.sql!r}, {query.values})" for query in needed), sep="\n")
            print(f"print(run({last.sql!r}, {last.values}).rows)")
            print(f"# {str(ours)[:500]}\n# should be: {str(theirs)[:500]}\n# seed {seed}")
            return 1
        total += len(queries)
    print(f"{total:,} statements, 0 differ")


if __name__ == "__main__":
    serve(lambda _: functools.partial(answer, connect()))
