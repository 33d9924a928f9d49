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


@pytest.mark.parametrize(
    "sql, note",
    [
        ("SELECT ?, ?", "parameters are written $1, $2"),
        ("SELECT :id", "parameters are written $1, $2"),
        ("SELECT $id", "parameters are written $1, $2"),
        ("SELECT 1 WHERE 1 IN %s", "parameters are written $1, $2"),
        ('SELECT "milk" FROM t', "it stands in single quotes"),
        ("INSERT INTO t (name) VALUES ('milk')", "no key is made for you"),
        ("INSERT INTO t VALUES (2, DEFAULT)", "an INSERT without the column"),
        ("UPDATE t SET name = DEFAULT", "an UPDATE needs the value"),
        ("SELECT '[1, 2]'::JSONB @> '[1]'", "x::JSONB"),
        ("INSERT INTO t VALUES (1, 'milk') ON CONFLICT DO UPDATE SET name = 'milk'", "ON CONFLICT (id) DO UPDATE"),
        ("CREATE TABLE u (id INTEGER GENERATED ALWAYS AS IDENTITY PRIMARY KEY)", "makes no keys, either"),
        ("SELECT (SELECT id FROM t UNION ALL SELECT 2)", "may stand in FROM"),
        ("SELECT (SELECT 1 FROM pg_timezone_names)", "IN compares"),
        ("SELECT 1 WHERE CURRENT_DATE LIKE '2024%'", "CAST(x AS TEXT)"),
        ("SELECT STRFTIME('%Y', 'now')", "DATETIME(x)"),
        ("SELECT JULIANDAY('now')", "DATETIME(x)"),
        ("SELECT SUM(name = 'bread') FROM t", "CAST(x AS INTEGER)"),
        ("SELECT '[\"a\"]'::JSONB -> 0 LIKE 'a%'", "->>"),
        ("DELETE FROM t WHERE name::JSONB -> 'done'", "->> 'done' = 'true'"),
        ("DELETE FROM t WHERE name = 'milk' OR 'bread'", "each side of OR"),
        ("INSERT OR REPLACE INTO t VALUES (1, 'milk')", "ON CONFLICT (id)"),
        ("REPLACE INTO t VALUES (1, 'milk')", "ON CONFLICT (id)"),
        (f"CREATE INDEX long ON t (name || '{'x' * 2048}')", "with an index"),
        ("CREATE TABLE u (at DATETIME PRIMARY KEY)", "TIMESTAMP"),
        ("SELECT 1::DECIMAL(9, 2)", "REAL"),
        ("SELECT YEAR(CURRENT_DATE)", "EXTRACT(YEAR FROM d)"),
        ("SELECT j.id FROM (SELECT * FROM t a JOIN t b ON a.id = b.id) j", "rename them with AS"),
        ("SELECT 1 FROM t a JOIN t b ON a.id = c.id JOIN t c ON c.id = b.id", "no table that comes later"),
    ],
)
def test_habits_from_other_databases_are_told_what_to_write(db, sql, note):
    db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT)")
    db.execute("INSERT INTO t VALUES (1, 'bread')")
    with pytest.raises(vorlanedb.VorlaneError) as error:
        db.execute(sql)
    assert note in "\n".join(error.value.__notes__)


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
