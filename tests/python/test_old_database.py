"""A database that an earlier build wrote must go on working: whoever changes a format meets it here first.

`write_database` made the files in tests/data, once. They are never written anew to make these tests pass.
"""

import pathlib
import shutil

import pytest
from conftest import OPTIONS
from scripted import Model
from shell_command import PASSPHRASE, run

import vorlanedb

DATA = pathlib.Path(__file__).parents[1] / "data"
EMBEDDER = vorlanedb.MockEmbedder(8)
FACTS = ["Ada lives in Paris", "Ada drinks black coffee", "Ada keeps a cat"]

SCHEMA = """
CREATE TABLE note (id INTEGER PRIMARY KEY, author TEXT, body TEXT, meta JSONB, look VECTOR(2));
CREATE UNIQUE INDEX by_author ON note (LOWER(author));
CREATE INDEX by_words ON note USING fts (body);
CREATE INDEX by_meta ON note USING gin (meta);
CREATE INDEX by_look ON note USING ann (look);
CREATE TABLE gone (id INTEGER PRIMARY KEY);
CREATE TRIGGER keep_track AFTER DELETE ON note FOR EACH ROW BEGIN INSERT INTO gone VALUES (OLD.id); END;
INSERT INTO note VALUES
    (1, 'Ada', 'buying milk', '{"tag": "shop"}'::JSONB, '[1, 0]'::VECTOR(2)),
    (2, 'Bob', 'feeding cats', '{"tag": "home"}'::JSONB, '[0, 1]'::VECTOR(2));
ALTER TABLE note ADD COLUMN stars INTEGER DEFAULT 3;
CREATE MATERIALIZED VIEW authors AS SELECT id, author FROM note;
"""


def connect(path):
    return vorlanedb.connect(str(path), key=PASSPHRASE, region_keys=True, options=OPTIONS)


def write_database(path):
    with connect(path) as db:
        for statement in SCHEMA.split(";\n")[:-1]:
            db.execute(statement)
        db.persist_ann_index("note", "look")
        memory = db.memory()
        memory.create_region("plain", EMBEDDER)
        memory.create_encrypted_region("sealed", EMBEDDER)
        for region in ("plain", "sealed"):
            for text in FACTS:
                memory.remember_if_absent_keyed(region, {"kind": "fact", "text": text}, text)
        memory.persist_ann_index("sealed")
        memory.create_encrypted_region("run", EMBEDDER)
        vorlanedb.Agent(memory, "run", Model("done")).run("Do nothing")


@pytest.fixture
def old(tmp_path):
    shutil.copytree(DATA, tmp_path, dirs_exist_ok=True)
    with connect(tmp_path / "first.db") as db:
        yield db


def test_tables_indexes_and_triggers(old):
    assert old.integrity_check()["ok"] and old.verify_audit_log()["chain_valid"]
    for way in (
        "WHERE LOWER(author) = 'bob'",
        "WHERE body @@ to_tsquery('cat')",
        """WHERE meta @> '{"tag": "home"}'::JSONB""",
        "ORDER BY look <-> '[0, 2]'::VECTOR(2) LIMIT 1",
    ):
        assert old.query(f"SELECT id, stars FROM note {way}").rows == [(2, 3)], way
    assert old.ann_cache_status("note", "look")["source"] == "loaded"

    old.execute("DELETE FROM note WHERE id = 1")
    assert old.query("SELECT a.id, author FROM gone JOIN authors a ON a.id = gone.id").rows == [(1, "Ada")]


@pytest.mark.parametrize("region", ["plain", "sealed"])
def test_memories(old, region):
    memory = old.memory()
    memory.attach_existing_region(region, EMBEDDER)
    [hit] = memory.recall(region, text=FACTS[1], k=1)
    assert hit.text == FACTS[1]
    if region == "sealed":
        assert memory.ann_cache_status(region)["source"] == "loaded"
    assert not memory.remember_if_absent_keyed(region, {"kind": "fact", "text": hit.text}, hit.text).inserted

    memory.forget(region, [hit.id])
    assert [atom.text for atom in memory.fetch(region, "fact")] == [FACTS[0], FACTS[2]]


def test_chain_of_an_agent(old):
    memory = old.memory()
    memory.attach_existing_region("run", EMBEDDER)
    graph = vorlanedb.BeliefGraph(memory, "run")
    assert graph.verify_chain().valid and len(graph.export_audit_trail()) == 2


def test_backup_opens_in_the_shell(old, tmp_path):
    old.backup(str(tmp_path / "copy.db"))
    arguments = ["copy.db", "--passphrase", PASSPHRASE, "--mode", "csv", "SELECT author FROM note"]
    assert run(tmp_path, arguments) == ("author\nAda\nBob\n", "", 0)
