"""The methods of a database handle."""

import pytest

import vorlanedb
from vorlanedb import DataError, IntegrityError, NotSupportedError, OperationalError, ProgrammingError, connect


def test_what_statements_give_back(db):
    create = "CREATE TABLE {} (id INTEGER PRIMARY KEY)"
    assert db.execute(create.format("a")) is None
    assert (lambda r: (r.columns, r.rows))(db.query(create.format("b"))) == ([], [])
    assert db.execute("INSERT INTO a VALUES (1), (2)") == 2
    assert db.query("INSERT INTO a VALUES (3)").to_dicts() == [{"rows_affected": 1}]
    assert db.execute("SELECT id FROM a WHERE id = $1", [2]).rows == [(2,)]
    assert sorted(db.tables()) == ["a", "b"]


def test_scripts_stop_at_the_first_error(db):
    create = "CREATE TABLE t (id INTEGER PRIMARY KEY)"
    with pytest.raises(ProgrammingError):
        db.execute_script(f"{create}; SELEC 1")
    assert db.tables() == []
    with pytest.raises(IntegrityError):
        db.execute_script(f"{create}; INSERT INTO t VALUES (1); INSERT INTO t VALUES (1); DROP TABLE t")
    created, count, rows = db.execute_script("BEGIN; DELETE FROM t; SELECT * FROM t")
    assert (created, count, rows.rows, db.in_transaction()) == (None, 1, [], True)


@pytest.mark.parametrize(
    "sql, exception, text",
    [
        ("SELECT * FROM missing", ProgrammingError, "table 'missing' not found"),
        ("SELECT 1 / 0", DataError, "division by zero"),
        ("INSERT INTO t VALUES (2, 'one')", IntegrityError, "unique constraint violated on index 't_name'"),
        ("CREATE TABLE u (id POINT PRIMARY KEY)", NotSupportedError, "unsupported: data type: POINT"),
        ("COMMIT", ProgrammingError, "no active transaction"),
    ],
)
def test_errors(db, sql, exception, text):
    db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT)")
    db.execute("CREATE UNIQUE INDEX t_name ON t (name)")
    db.execute("INSERT INTO t VALUES (1, 'one')")
    with pytest.raises(exception) as error:
        db.execute(sql)
    assert error.value.args == (str(error.value),)
    assert str(error.value) == text


@pytest.mark.parametrize("sql", ["SELECT ?, ?", "SELECT :id", "SELECT $id", "SELECT 1 WHERE 1 IN %s"])
def test_placeholders_of_other_drivers_are_told_what_to_write(db, sql):
    with pytest.raises(ProgrammingError) as error:
        db.query(sql)
    assert "parameters are written $1, $2" in error.value.__notes__[0]


# What is refused, a piece of the note, and what somebody writes who follows it, with its rows.
HABITS = [
    ('SELECT "milk"', "a text stands in single quotes",
     "SELECT 'milk'", [("milk",)]),
    ("INSERT INTO t (name) VALUES ('rice')", "no key is made for you",
     "INSERT INTO t VALUES (9, 'rice') RETURNING id", [(9,)]),
    ("INSERT INTO t VALUES (9, DEFAULT)", "an INSERT without the column",
     "INSERT INTO t (id) VALUES (9) RETURNING name", [(None,)]),
    ("UPDATE t SET name = DEFAULT", "an UPDATE needs the value",
     "UPDATE t SET name = NULL WHERE id = 1 RETURNING id", [(1,)]),
    ("SELECT '[1, 2]'::JSONB @> '[1]'", "x::JSONB",
     "SELECT '[1, 2]'::JSONB @> '[1]'::JSONB", [(True,)]),
    ("INSERT INTO t VALUES (1, 'rice') ON CONFLICT DO UPDATE SET name = 'rice'", "ON CONFLICT (id) DO UPDATE",
     "INSERT INTO t VALUES (1, 'rice') ON CONFLICT (id) DO UPDATE SET name = 'rice' RETURNING *", [(1, "rice")]),
    ("INSERT INTO t VALUES (4, 'milk') ON CONFLICT (name) WHERE id > 1 DO UPDATE SET name = 'soy'", "by its name",
     "INSERT INTO t VALUES (4, 'milk') ON CONFLICT ON CONSTRAINT by_name DO UPDATE SET name = 'soy' RETURNING *",
     [(2, "soy")]),
    ("INSERT OR REPLACE INTO t VALUES (1, 'rice')", "ON CONFLICT (id)",
     "INSERT INTO t VALUES (1, 'rice') ON CONFLICT (id) DO UPDATE SET name = excluded.name RETURNING *", [(1, "rice")]),
    ("REPLACE INTO t SELECT id, name FROM s", "DO NOTHING",
     "INSERT INTO t SELECT id, name FROM s ON CONFLICT DO NOTHING RETURNING *", [(4, "oats")]),
    ("UPDATE t SET name = s.name FROM s WHERE s.id = t.id AND t.name <> 'milk'", "nothing else called a",
     "UPDATE t SET name = (SELECT s.name FROM s WHERE s.id = t.id AND t.name <> 'milk') WHERE EXISTS (SELECT 1 FROM s "
     "WHERE s.id = t.id AND t.name <> 'milk') RETURNING *", [(1, "rye")]),
    ("UPDATE s SET (name, n) = (SELECT name, id FROM t WHERE t.id = s.id) WHERE id < 3", "a value of its own",
     "UPDATE s SET name = (SELECT name FROM t WHERE t.id = s.id), n = (SELECT id FROM t WHERE t.id = s.id) "
     "WHERE id < 3 RETURNING name, n", [("bread", 1), ("milk", 2)]),
    ("DELETE FROM s USING s old WHERE old.name = s.name AND old.id < s.id", "nothing else called a",
     "DELETE FROM s WHERE EXISTS (SELECT 1 FROM s old WHERE old.name = s.name AND old.id < s.id) RETURNING id", [(4,)]),
    ("CREATE TABLE u (id INTEGER GENERATED ALWAYS AS IDENTITY PRIMARY KEY)", "DEFAULT (RANDOM())",
     "CREATE TABLE u (id INTEGER PRIMARY KEY DEFAULT (RANDOM()))", []),
    ("CREATE TABLE u (id serial PRIMARY KEY)", "DEFAULT (RANDOM())",
     "CREATE TABLE u (id INTEGER PRIMARY KEY DEFAULT (RANDOM()))", []),
    ("CREATE TABLE u (at DATETIME PRIMARY KEY)", "TIMESTAMP",
     "CREATE TABLE u (at TIMESTAMP PRIMARY KEY)", []),
    ("CREATE TABLE u (id INTEGER PRIMARY KEY, tags TEXT[])", "JSONB",
     "CREATE TABLE u (id INTEGER PRIMARY KEY, tags JSONB)", []),
    (f"CREATE INDEX long ON t (name || '{'x' * 2048}')", "with an index",
     "CREATE INDEX long ON t (SUBSTR(name, 1, 99))", []),
    ("SELECT 1::DECIMAL(9, 2)", "REAL",
     "SELECT 1::REAL", [(1.0,)]),
    ("SELECT 1 WHERE CURRENT_DATE LIKE '1999%'", "CAST(x AS TEXT)",
     "SELECT 1 WHERE CAST(CURRENT_DATE AS TEXT) LIKE '1999%'", []),
    ("SELECT STRFTIME('%Y', '2024-02-29')", "DATETIME(x)",
     "SELECT STRFTIME('%Y', DATETIME('2024-02-29'))", [("2024",)]),
    ("SELECT JULIANDAY('2000-01-01 12:00')", "DATETIME(x)",
     "SELECT JULIANDAY(DATETIME('2000-01-01 12:00'))", [(2451545.0,)]),
    ("SELECT YEAR(day) FROM s", "EXTRACT(YEAR FROM d)",
     "SELECT EXTRACT(YEAR FROM day) FROM s", [(2024,), (None,), (2024,)]),
    ("SELECT NOW() - day FROM s", "CAST(day AS TIMESTAMP)",
     "SELECT NOW() - CAST(day AS TIMESTAMP) > INTERVAL '1 day' FROM s", [(True,), (None,), (True,)]),
    ("SELECT TO_CHAR(day, 'YYYY-MM') FROM s", "STRFTIME('%Y-%m', day)",
     "SELECT STRFTIME('%Y-%m', day) FROM s", [("2024-02",), (None,), ("2024-03",)]),
    ("INSERT INTO s (id, day) VALUES (9, '2023-02-29')", "has to exist",
     "INSERT INTO s (id, day) VALUES (9, '2023-02-28') RETURNING id", [(9,)]),
    ("UPDATE s SET day = CAST('2023-02-28 9:30' AS DATE)", "SUBSTR(x, 1, 10)",
     "UPDATE s SET day = CAST(SUBSTR('2023-02-28 9:30', 1, 10) AS DATE) WHERE id = 1 RETURNING id", [(1,)]),
    ("SELECT CAST('28.02.2023 9:30' AS TIMESTAMP) < NOW()", "'2024-12-31 13:30:00'",
     "SELECT CAST('2023-02-28 9:30:00' AS TIMESTAMP) < NOW()", [(True,)]),
    ("SELECT SUM(name = 'milk') FROM t", "CAST(x AS INTEGER)",
     "SELECT SUM(CAST(name = 'milk' AS INTEGER)) FROM t", [(1,)]),
    ("SELECT '[\"a\"]'::JSONB -> 0 LIKE 'a%'", "->>",
     "SELECT '[\"a\"]'::JSONB ->> 0 LIKE 'a%'", [(True,)]),
    ("DELETE FROM t WHERE '{\"done\": false}'::JSONB -> 'done'", "->> 'done' = 'true'",
     "DELETE FROM t WHERE '{\"done\": false}'::JSONB ->> 'done' = 'true' RETURNING id", []),
    ("DELETE FROM t WHERE name = 'milk' OR 'rice'", "each side of OR",
     "DELETE FROM t WHERE name = 'milk' OR name = 'rice' RETURNING id", [(2,)]),
    ("SELECT ifnull(n, 0) FROM s", "COALESCE",
     "SELECT COALESCE(n, 0) FROM s", [(5,), (0,), (7,)]),
    ("SELECT LEFT(name, -1) FROM s", "LENGTH(a) - 3",
     "SELECT SUBSTR(name, 1, LENGTH(name) - 1) FROM s", [("ry",), ("oat",), ("oat",)]),
    ("SELECT id FROM s WHERE name !~ '^r\\w'", "for !~ a NOT",
     """SELECT id FROM s WHERE NOT TO_JSONB(name) @? '$ ? (@ like_regex "^r\\\\w" flag "s")'""", [(2,), (4,)]),
    ("SELECT id FROM s WHERE (n > 5) IS NOT TRUE", "IS DISTINCT FROM TRUE",
     "SELECT id FROM s WHERE CAST((n > 5) AS BOOLEAN) IS DISTINCT FROM TRUE", [(1,), (2,)]),
    ("SELECT id FROM s WHERE n IS TRUE", "CAST(a AS BOOLEAN)",
     "SELECT id FROM s WHERE CAST(n AS BOOLEAN) IS NOT DISTINCT FROM TRUE", [(1,), (4,)]),
    ("SELECT id FROM t WHERE NOT name ~~ 'M%'", "INSTR(a, 'b') = 1",
     "SELECT id FROM t WHERE NOT INSTR(name, 'M') = 1", [(1,), (2,)]),
    ("SELECT id FROM s WHERE (name, id) >= ('oats', 4)", "(a < 1 OR a = 1 AND b <= 2)",
     "SELECT id FROM s WHERE (name > 'oats' OR name = 'oats' AND id >= 4)", [(1,), (4,)]),
    ("SELECT GROUP_CONCAT(n) FROM s", "JSON_AGG(a) FILTER",
     "SELECT JSON_AGG(n) FILTER (WHERE n IS NOT NULL) FROM s", [([5, 7],)]),
    ("SELECT STRING_AGG(DISTINCT name, ', ') FROM s", "JSON_AGG(DISTINCT a)",
     "SELECT JSON_AGG(DISTINCT name) FILTER (WHERE name IS NOT NULL) FROM s", [(["rye", "oats"],)]),
    ("SELECT STRING_AGG(name, ', ' ORDER BY id DESC) FROM s", "ORDER BY b) t",
     "SELECT JSON_AGG(name) FROM (SELECT name FROM s ORDER BY id DESC) t", [(["oats", "oats", "rye"],)]),
    ("SELECT PERCENTILE_CONT(0.5) WITHIN GROUP (ORDER BY n) FROM s", "a median is",
     "SELECT AVG(n) FROM (SELECT n, ROW_NUMBER() OVER (ORDER BY n) AS nth, COUNT(*) OVER () AS c FROM s "
     "WHERE n IS NOT NULL) u WHERE nth IN ((c + 1) / 2, (c + 2) / 2)", [(6.0,)]),
    ("SELECT name, COUNT(*) FROM s GROUP BY name ORDER BY count DESC", "COUNT(*) AS count",
     "SELECT name, COUNT(*) AS count FROM s GROUP BY name ORDER BY count DESC", [("oats", 2), ("rye", 1)]),
    ("SELECT DISTINCT ON (name) id FROM s ORDER BY name, n", "NULLS LAST",
     "SELECT id FROM (SELECT *, ROW_NUMBER() OVER (PARTITION BY name ORDER BY n NULLS LAST) AS nth FROM s) u "
     "WHERE nth = 1 ORDER BY name", [(4,), (1,)]),
    ("SELECT SUM(n) OVER w FROM s WINDOW w AS (ORDER BY id)", "in each OVER",
     "SELECT SUM(n) OVER (ORDER BY id) FROM s", [(5,), (5,), (12,)]),
    ("SELECT id FROM s ORDER BY id FETCH FIRST 2 ROWS ONLY", "LIMIT",
     "SELECT id FROM s ORDER BY id LIMIT 2", [(1,), (2,)]),
    ("WITH RECURSIVE c (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n < 9 LIMIT 5) SELECT SUM(n) FROM c",
     "FROM (SELECT * FROM s",
     "WITH RECURSIVE c (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n < 9) SELECT SUM(n) FROM "
     "(SELECT * FROM c LIMIT 5) c", [(15,)]),
    ("WITH RECURSIVE tree (id, level) AS (SELECT 1, 0 UNION ALL SELECT tree.id * 2 + t.id - 1, level + 1 FROM tree, t "
     "WHERE tree.id < 8 AND t.id < 3 ORDER BY 2 DESC) SELECT id FROM tree", "depth first",
     "WITH RECURSIVE tree (id, path) AS (SELECT 1, '' || 1 UNION ALL SELECT tree.id * 2 + t.id - 1, "
     "path || '/' || (tree.id * 2 + t.id - 1) FROM tree, t WHERE tree.id < 8 AND t.id < 3) SELECT id FROM tree "
     "ORDER BY path", [(id,) for id in [1, 2, 4, 8, 9, 5, 10, 11, 3, 6, 12, 13, 7, 14, 15]]),
    ("SELECT s.*, t.name FROM s JOIN t ON t.id = s.id", "write the columns out",
     "SELECT s.id, s.n, t.name FROM s JOIN t ON t.id = s.id", [(1, 5, "bread"), (2, None, "milk")]),
    ("SELECT s.id FROM t OUTER JOIN s ON t.id = s.id", "LEFT, RIGHT or FULL",
     "SELECT s.id FROM t RIGHT OUTER JOIN s ON t.id = s.id", [(1,), (2,), (4,)]),
    ("SELECT id FROM t RIGHT JOIN s USING (id)", "COALESCE(a.id, b.id)",
     "SELECT COALESCE(t.id, s.id) FROM t RIGHT JOIN s ON t.id = s.id", [(1,), (2,), (4,)]),
    ("SELECT t.id, b.id FROM t LEFT JOIN s b ON b.id = (SELECT MAX(id) FROM s WHERE s.id <= t.id AND n > 0)", "LATERAL",
     "SELECT t.id, b.id FROM t LEFT JOIN LATERAL (SELECT * FROM s b WHERE b.id = (SELECT MAX(id) FROM s "
     "WHERE s.id <= t.id AND n > 0)) b ON TRUE", [(1, 1), (2, 1), (3, 1)]),
    ("SELECT 1 FROM t a JOIN t b ON a.id = c.id JOIN t c ON c.id = b.id", "no table that comes later",
     "SELECT COUNT(*) FROM t a JOIN t b ON TRUE JOIN t c ON c.id = b.id AND a.id = c.id", [(3,)]),
    ("UPDATE s SET s.n = 6 WHERE s.id = 1", "SET takes a column without its table",
     "UPDATE s SET n = 6 WHERE s.id = 1 RETURNING n", [(6,)]),
    ("SELECT id, ROW_NUMBER() OVER (ORDER BY id DESC) AS nth FROM s WHERE nth < 3", "(SELECT ...) q WHERE",
     "SELECT * FROM (SELECT id, ROW_NUMBER() OVER (ORDER BY id DESC) AS nth FROM s) q WHERE nth < 3", [(2, 2), (4, 1)]),
    ("SELECT j.id FROM (SELECT * FROM t JOIN s ON t.id = s.id) j", "rename them with AS",
     "SELECT j.id FROM (SELECT t.id AS id FROM t JOIN s ON t.id = s.id) j", [(1,), (2,)]),
    ("SELECT id FROM t WHERE id IN (SELECT id FROM s UNION SELECT 3)", "may stand in FROM",
     "SELECT id FROM t WHERE id IN (SELECT * FROM (SELECT id FROM s UNION SELECT 3) u)", [(1,), (2,), (3,)]),
    ("SELECT id FROM t WHERE id IN (WITH w AS (SELECT id FROM s) SELECT id FROM w)", "may stand in FROM",
     "SELECT id FROM t WHERE id IN (SELECT * FROM (WITH w AS (SELECT id FROM s) SELECT id FROM w) u)", [(1,), (2,)]),
    ("SELECT 0 UNION ALL (SELECT id FROM s ORDER BY id DESC LIMIT 1)", "may stand in FROM",
     "SELECT 0 UNION ALL SELECT * FROM (SELECT id FROM s ORDER BY id DESC LIMIT 1) u", [(0,), (4,)]),
    ("SELECT * FROM (VALUES (1, 'a'), (2, 'b')) v", "UNION ALL",
     "SELECT * FROM (SELECT 1 AS a, 'a' AS b UNION ALL SELECT 2, 'b') v", [(1, "a"), (2, "b")]),
    ("SELECT id FROM t WHERE id = (SELECT id FROM s)", "IN compares",
     "SELECT id FROM t WHERE id IN (SELECT id FROM s)", [(1,), (2,)]),
    ("ALTER TABLE bill DROP COLUMN t", "goes only with its table",
     "CREATE TABLE b (id INTEGER PRIMARY KEY, cents INTEGER); INSERT INTO b SELECT id, cents FROM bill; "
     "DROP TABLE bill; ALTER TABLE b RENAME TO bill; SELECT * FROM bill", [(7, 99)]),
    ("SELECT RAISE(ABORT, 'out of milk') FROM t", "CHECK (FALSE)",
     "CREATE TABLE u (id INTEGER PRIMARY KEY, CONSTRAINT out_of_milk CHECK (FALSE)); "
     "INSERT INTO u SELECT 1 FROM t WHERE id = 9 RETURNING id", []),
]


@pytest.mark.parametrize("refused, note, instead, rows", HABITS)
def test_habits_from_other_databases_are_told_what_to_write(db, refused, note, instead, rows):
    db.execute_script("""
        CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT);
        INSERT INTO t VALUES (1, 'bread'), (2, 'milk'), (3, NULL);
        CREATE UNIQUE INDEX by_name ON t (name) WHERE id > 1;
        CREATE TABLE s (id INTEGER PRIMARY KEY, name TEXT, n INTEGER, day DATE);
        INSERT INTO s VALUES (1, 'rye', 5, '2024-02-29'), (2, 'oats', NULL, NULL), (4, 'oats', 7, '2024-03-01');
        CREATE TABLE bill (id INTEGER PRIMARY KEY, t INTEGER REFERENCES t, cents INTEGER);
        INSERT INTO bill VALUES (7, 1, 99)
    """)
    with pytest.raises(vorlanedb.VorlaneError) as error:
        db.execute(refused)
    assert note in "\n".join(error.value.__notes__)
    *first, last = instead.split("; ")
    for statement in first:
        db.execute(statement)
    assert db.query(last).rows == rows


def test_another_cause_of_the_same_message_gets_no_note(db):
    db.execute_script("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT); CREATE INDEX by_name ON t (name)")
    for refused in ["ALTER TABLE t DROP COLUMN name", "INSERT INTO t (id (name)) VALUES (1)"]:
        with pytest.raises(vorlanedb.VorlaneError) as error:
            db.execute(refused)
        assert not hasattr(error.value, "__notes__")


def test_a_block_closes_and_lets_exceptions_through(path):
    with pytest.raises(KeyError):
        with connect(path, key="pass") as db:
            db.execute("BEGIN")
            raise KeyError
    assert db.is_closed
    connect(path, key="pass").close()


def test_stats_show_the_last_commit(path):
    with connect(path, key="pass") as db:
        before = db.stats()
        assert list(before) == ["tree_depth", "entry_count", "total_pages", "high_water_mark", "merkle_root"]
        assert len(before["merkle_root"]) == 28
        db.execute("BEGIN")
        db.execute("CREATE TABLE u (id INTEGER PRIMARY KEY)")
        assert db.stats() == before
        db.execute("COMMIT")
        assert db.stats()["total_pages"] > before["total_pages"]


def test_integrity_and_audit_log(path):
    with connect(path, key="pass") as db:
        entries = db.verify_audit_log()["entries_verified"]
        report = db.integrity_check(quiet=True)
        assert list(report) == ["ok", "pages_checked", "error_count", "tampered_count", "errors"]
        assert report.pop("pages_checked") > 0
        assert report == {"ok": True, "error_count": 0, "tampered_count": 0, "errors": []}
        assert db.verify_audit_log()["entries_verified"] == entries
        db.integrity_check()
        assert db.verify_audit_log() == {
            "entries_verified": entries + 1,
            "chain_valid": True,
            "chain_break_at": None,
        }
        assert db.audit_log_path() == path + ".vorlane-audit"

        # Somebody writes over the pages behind the back of the database.
        with open(path, "r+b") as file:
            file.seek(10_000)
            file.write(b"x" * 100_000)
        report = db.integrity_check()
        assert not report["ok"] and report["error_count"] == len(report["errors"])
        assert {"kind", "message", "tampered"} == set(report["errors"][0])
        assert report["tampered_count"] == sum(error["tampered"] for error in report["errors"]) > 0


def test_copies(path):
    with connect(path, key="pass") as db:
        db.backup(path + ".backup")
        db.compact(path + ".compact")
    for copy in (".backup", ".compact"):
        with connect(path + copy, key="pass") as db:
            assert db.query("SELECT * FROM t").rows == [(1, "one")]


def test_passphrase_and_its_escrow(path):
    escrow = path + ".escrow"
    with connect(path, key="pass") as db:
        assert (db.verify_passphrase("pass"), db.verify_passphrase("wrong")) == (True, False)
        db.export_key_backup("pass", "escrow", escrow)
        db.change_passphrase("pass", "forgotten")
        with pytest.raises(OperationalError):  # nobody may have it open
            vorlanedb.Database.restore_key_from_backup(escrow, "escrow", "new", path)
    with pytest.raises(vorlanedb.EncryptionError) as refusal:
        vorlanedb.Database.restore_key_from_backup(escrow, "wrong", "new", path)
    assert refusal.value.__notes__ == ["a wrong passphrase can look like this, too"]
    vorlanedb.Database.restore_key_from_backup(escrow, "escrow", "new", path)
    with pytest.raises(vorlanedb.EncryptionError):
        connect(path, key="forgotten")
    with connect(path, key="new") as db:
        assert db.query("SELECT * FROM t").rows == [(1, "one")]


def test_a_database_in_memory_has_no_files(db):
    for call in (db.verify_audit_log, lambda: db.verify_passphrase("pass")):
        with pytest.raises(OperationalError):
            call()
    with pytest.raises(ProgrammingError):
        vorlanedb.connect(key="pass", region_keys=True)
    with pytest.raises(OperationalError, match="cache_size must be at least 1 page"):
        vorlanedb.connect(key="pass", options=vorlanedb.DatabaseOptions(cache_size=0))
