"""ALTER TABLE on a file that is opened anew after each action. Rows and refusals are those of PostgreSQL."""

import pytest
from conftest import OPTIONS

import vorlanedb

TABLES = """
CREATE TABLE owner (id INTEGER PRIMARY KEY);
CREATE TABLE item (
  spare TEXT, id INTEGER PRIMARY KEY, qty INTEGER CHECK (qty >= 0), tag TEXT,
  code TEXT UNIQUE, owner INTEGER REFERENCES owner, doc JSONB, words TEXT,
  twice INTEGER GENERATED ALWAYS AS (qty * 2) STORED, CHECK (qty < 100));
CREATE TABLE part (id INTEGER PRIMARY KEY, code TEXT REFERENCES item (code) ON UPDATE CASCADE ON DELETE CASCADE);
CREATE TABLE log (qty INTEGER PRIMARY KEY);
CREATE INDEX by_tag ON item (LOWER(tag));
CREATE INDEX few ON item (code) WHERE qty < 3;
CREATE INDEX by_doc ON item USING gin (doc);
INSERT INTO owner VALUES (1), (2);
INSERT INTO item (spare, id, qty, tag, code, owner, doc, words)
  VALUES ('x', 1, 0, 'A', 'one', 1, '[1]', 'cats'), (NULL, 2, 5, 'b', 'two', NULL, '[2]', 'dogs');
INSERT INTO part VALUES (1, 'one')
"""
OURS_ONLY = """
CREATE INDEX by_words ON item USING fts (words);
CREATE TRIGGER logged AFTER UPDATE OF qty ON item WHEN NEW.qty > OLD.qty
  BEGIN INSERT INTO log (qty) VALUES (NEW.qty); END
"""

# An action, and either why it is refused or what a column holds afterwards.
ACTIONS = [
    ("ADD COLUMN plain INTEGER", {"plain": [None, None]}),
    ("ADD COLUMN seven INTEGER NOT NULL DEFAULT 3 + 4 CHECK (seven > 0)", {"seven": [7, 7]}),
    ("ADD COLUMN x INTEGER NOT NULL", "without DEFAULT"),
    ("ADD COLUMN x INTEGER NOT NULL DEFAULT NULL", "NOT NULL constraint"),
    ("ADD COLUMN x INTEGER DEFAULT 'abc'", "type mismatch"),
    ("ADD COLUMN x INTEGER DEFAULT 1 / 0", "division by zero"),
    ("ADD COLUMN x INTEGER DEFAULT 1 CHECK (x > 0) CHECK (x > qty)", "CHECK constraint"),
    ("ADD COLUMN x INTEGER DEFAULT 9 REFERENCES owner", "FOREIGN KEY"),
    ("ADD COLUMN heir INTEGER DEFAULT 2 REFERENCES owner", {"heir": [2, 2]}),
    ("ADD COLUMN first INTEGER DEFAULT 1 REFERENCES item", {"first": [1, 1]}),
    ("DROP COLUMN spare", {"id": [1, 2], "tag": ["A", "b"]}),
    ("RENAME COLUMN qty TO amount", {"amount": [0, 5], "twice": [0, 10]}),
    ("RENAME COLUMN code TO label", {"label": ["one", "two"]}),
    ("RENAME COLUMN tag TO kind", {"kind": ["A", "b"]}),
    ("DROP COLUMN kind", {"owner": [1, None], "seven": [7, 7]}),
    ("ADD COLUMN kind TEXT DEFAULT 'new'", {"kind": ["new", "new"]}),
    ("RENAME TO thing", {"heir": [2, 2]}),
    ("DROP COLUMN plain", {"first": [1, 1]}),
]


def column(db, sql):
    return [value for (value,) in db.query(sql).rows]


def find_through_indexes(db, table, qty, code):
    conditions = [f"{code} = 'one' AND {qty} < 3", "owner = 1", "doc @> '[2]'::JSONB", "words @@ TO_TSQUERY('cat')"]
    return [column(db, f"SELECT id FROM {table} WHERE {condition}") for condition in conditions]


def use_table(db, table, qty, code):
    """Adds, changes and removes a row; constraints, foreign keys and the trigger must all be at work."""
    db.execute(f"INSERT INTO {table} (id, {qty}, {code}) VALUES (3, 1, 'three')")
    db.execute("INSERT INTO part VALUES (2, 'three')")
    for change in [f"{qty} = -1", f"{qty} = 100", f"{code} = 'one'", "owner = 9"]:
        with pytest.raises(vorlanedb.IntegrityError):
            db.execute(f"UPDATE {table} SET {change} WHERE id = 3")
    assert column(db, f"UPDATE {table} SET {qty} = 8, {code} = 'tres' WHERE id = 3 RETURNING twice") == [16]
    assert column(db, "DELETE FROM log RETURNING qty") == [8]
    assert column(db, "SELECT code FROM part") == ["one", "tres"]
    db.execute(f"DELETE FROM {table} WHERE id = 3")
    assert column(db, "SELECT code FROM part") == ["one"]


def test_a_table_in_use_stays_whole_through_every_action(path):
    def connect():
        return vorlanedb.connect(path, key="pass", options=OPTIONS)

    with connect() as db:
        db.execute_script(f"{TABLES}; {OURS_ONLY}")
    names = {"item": "item", "qty": "qty", "code": "code"}
    for action, outcome in ACTIONS:
        with connect() as db:
            sql = f"ALTER TABLE {names['item']} {action}"
            if isinstance(outcome, str):
                with pytest.raises(vorlanedb.VorlaneError, match=outcome):
                    db.execute(sql)
                continue
            db.execute(sql)
        if action.startswith("RENAME"):
            *_, old, _, new = action.replace("RENAME TO", "item TO").split()
            names = {role: new if name == old else name for role, name in names.items()}
        with connect() as db:
            for name, values in outcome.items():
                assert column(db, f"SELECT {name} FROM {names['item']} ORDER BY id") == values, action
            use_table(db, *names.values())
            assert find_through_indexes(db, *names.values()) == [[1], [1], [2], [1]], action
            db.execute("REINDEX")
            assert find_through_indexes(db, *names.values()) == [[1], [1], [2], [1]], action
