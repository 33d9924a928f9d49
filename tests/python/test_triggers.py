"""Row triggers fire as SQLite's do, beside upserts and the actions of foreign keys."""

import random
import sqlite3

import pytest

import vorlanedb

TABLES = {
    "a": "",
    "b": "REFERENCES a (id) ON DELETE CASCADE ON UPDATE CASCADE",
    "c": "REFERENCES b (id) ON DELETE SET NULL ON UPDATE SET NULL",
}
SEEN = {"INSERT": ["NEW"], "UPDATE": ["OLD", "NEW"], "DELETE": ["OLD"]}


def schema(rng):
    yield "CREATE TABLE log (n INTEGER PRIMARY KEY, what TEXT)"
    yield "CREATE TABLE total (id INTEGER PRIMARY KEY, v INTEGER)"
    for table, parent in TABLES.items():
        yield f"CREATE TABLE {table} (id INTEGER PRIMARY KEY, p INTEGER {parent}, v INTEGER)"
        for timing in ("BEFORE", "AFTER"):
            for event, rows in SEEN.items():
                name, row = f"{table}_{timing}_{event}", rows[-1]
                columns = rng.choice(["", "", " OF v", " OF id, p"]) if event == "UPDATE" else ""
                when = rng.choice(["", "", f"WHEN {row}.v % 3 > 0"])
                values = [f"{row}.{column}" for row in rows for column in ("id", "p", "v")]
                values += [f"(SELECT COUNT(*) FROM {other})" for other in TABLES]
                text = " || ' ' || ".join(f"COALESCE({value}, -1)" for value in values)
                yield f"""CREATE TRIGGER {name} {timing} {event}{columns} ON {table} FOR EACH ROW {when} BEGIN
                    INSERT INTO log VALUES ((SELECT COUNT(*) FROM log), '{name} ' || {text});
                    INSERT INTO total VALUES ({row}.id, 1) ON CONFLICT (id) DO UPDATE SET v = v + {row}.v;
                    UPDATE total SET v = v * 2 % 101 WHERE id = {row}.p;
                    DELETE FROM total WHERE id = {row}.v;
                END"""


def change(rng):
    table = rng.choice(list(TABLES))
    rows = ", ".join(f"({rng.randrange(8)}, {rng.randrange(8)}, {rng.randrange(20)})" for _ in range(rng.randint(1, 2)))
    where = f"WHERE (id + v) % 4 = {rng.randrange(4)}"
    return rng.choice(
        [
            f"INSERT INTO {table} VALUES {rows}",
            f"INSERT INTO {table} VALUES {rows} ON CONFLICT (id) DO UPDATE SET v = v + excluded.v",
            f"INSERT INTO {table} VALUES {rows} ON CONFLICT (id) DO UPDATE SET v = 1 WHERE v > excluded.v",
            f"UPDATE {table} SET v = v + 1 {where}",
            f"UPDATE {table} SET p = {rng.randrange(8)} {where}",
            f"UPDATE {table} SET id = {rng.randrange(8)} WHERE id = {rng.randrange(8)}",
            f"DELETE FROM {table} {where}",
        ]
    )


@pytest.mark.parametrize("seed", range(3))
def test_rows_and_log_are_those_of_sqlite(db, seed):
    rng = random.Random(seed)
    sqlite = sqlite3.connect(":memory:", isolation_level=None)
    sqlite.executescript("PRAGMA foreign_keys = ON; PRAGMA recursive_triggers = ON")
    for sql in schema(rng):
        db.execute(sql)
        sqlite.execute(sql)
    for _ in range(300):
        sql = change(rng)
        try:
            db.execute(sql)
        except vorlanedb.IntegrityError as error:
            # A row that ON CONFLICT keeps out needs a parent here, but not there.
            if "ON CONFLICT" in sql and "FOREIGN KEY" in str(error):
                continue
            with pytest.raises(sqlite3.IntegrityError):
                sqlite.execute(sql)
        else:
            sqlite.execute(sql)
        for table in ("log", "total", *TABLES):
            query = f"SELECT * FROM {table} ORDER BY 1"
            assert [tuple(row) for row in db.query(query).rows] == sqlite.execute(query).fetchall(), sql
        db.execute("DELETE FROM log")
        sqlite.execute("DELETE FROM log")


def test_definitions_outlast_the_file_being_closed(path):
    with vorlanedb.connect(path, key="pass") as db:
        db.execute_script("""
            CREATE VIEW v AS SELECT * FROM t;
            CREATE TRIGGER of_view INSTEAD OF DELETE ON v SELECT 1;
            CREATE TRIGGER dropped AFTER INSERT ON t DELETE FROM t;
            CREATE TRIGGER disabled AFTER INSERT ON t DELETE FROM t;
            CREATE TRIGGER shout AFTER INSERT ON t UPDATE t SET name = UPPER(name) WHERE id = NEW.id;
            DROP VIEW v;
            DROP TRIGGER dropped;
            ALTER TABLE t DISABLE TRIGGER disabled""")
    with vorlanedb.connect(path, key="pass") as db:
        db.execute("INSERT INTO t VALUES (2, 'two')")
        assert db.query("SELECT name FROM t").rows == [("one",), ("TWO",)]
        assert [row[0] for row in db.query("SHOW TRIGGERS").rows] == ["disabled", "shout"]
