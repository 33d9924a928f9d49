"""What a program does with its memory, and what it is told."""

import math
import os
import re
import shutil
import subprocess
import sys
from pathlib import Path

import numpy as np
import pytest

from conftest import open_database
from vorlanedb import (
    CancelToken,
    DataError,
    EncryptionError,
    EvictionPolicy,
    IntegrityError,
    Memory,
    MockEmbedder,
    MockReranker,
    OperationalError,
    ProgrammingError,
    RecallOptions,
)

ROOT = Path(__file__).parents[2]
MODEL = MockEmbedder(64)


def fact(text, **more):
    return {"kind": "fact", "text": text, **more}


def ids(hits):
    return [hit and hit.id for hit in hits]


def attributes(record):
    return {name: getattr(record, name) for name in vars(type(record)) if not name.startswith("_")}


@pytest.fixture
def memory(db):
    memory = db.memory()
    memory.create_region("notes", MODEL)
    return memory


def write_notes(memory):
    """Leaves the atoms 1 to 4, 6, 7, 9 and 10."""
    own_vector = np.array(MODEL.embed(["tea"])[0])
    cats = fact("cats purr", payload={"pet": True}, importance=0.5, confidence=0.25, created_at=7, expires_at=2**62)
    assert memory.remember("NOTES", cats | {"immutable": np.True_, "score": object()}) == 1
    batch = [fact("dogs bark", embedding=None), fact("green", embedding=own_vector), fact("cats sleep")]
    assert memory.remember_batch("notes", batch + [fact("gone", expires_at=1)]) == [2, 3, 4, 5]

    plan = {"kind": "plan", "text": "walk"}
    outcomes = [memory.remember_if_absent_keyed("notes", plan, "today")]
    outcomes += memory.remember_if_absent_keyed_batch("notes", [(plan, "today"), (plan, "tomorrow")])
    assert [(outcome.id, outcome.inserted) for outcome in outcomes] == [(6, True), (6, False), (7, True)]
    assert repr(outcomes[1]) == "RememberOutcome(id=6, inserted=false)"
    assert memory.remember_replacing_keyed("notes", fact("rain"), "sky") == 8
    assert memory.remember_replacing_keyed_batch("notes", [(fact("sun"), "sky"), (fact("soil"), "earth")]) == [9, 10]

    assert [memory.update_atom_payload("notes", 2, {"pet": True, "n": 2}) for _ in "12"] == [True, False]
    assert memory.evict("notes", EvictionPolicy.expired()) == 1


def read_notes(reader):
    """With a model or without."""
    cats = reader.fetch_by_ids("notes", [1])[0]
    assert attributes(cats) == fact("cats purr", id=1, payload={"pet": True}, importance=0.5, confidence=0.25) | {
        "created_at": 7,
        "expires_at": 2**62,
        "immutable": True,
        "relevance": None,
        "distance": None,
        "graph_depth": None,
    }
    assert cats.payload is not cats.payload
    assert repr(cats) == 'AtomHit(id=1, kind="fact", importance=0.5000, relevance=None)'
    assert ids(reader.fetch_by_ids("notes", (3, 8, 2))) == [3, None, 2]
    for how, expected in [
        ({"limit": 2, "after_id": 1}, [2, 3]),
        ({"limit": 2, "newest": True}, [9, 10]),
        ({"payload_filter": {"pet": True}}, [1, 2]),
    ]:
        assert ids(reader.fetch("notes", "fact", **how)) == expected


def link_and_recall(memory):
    memory.link("notes", 4, 1, "Supersedes")
    memory.link("notes", 2, 6, "causes", 0.5)
    memory.link("notes", 2, 7, "refines")
    assert [memory.unlink("notes", 2, 7, "refines") for _ in "12"] == [True, False]
    edge = {"src": 2, "dst": 6, "kind": "causes", "weight": 0.5, "evidence": None}
    for how in {"src": 2}, {"dst": 6}, {"kind": "CAUSES"}, {"limit": 1}:
        assert memory.fetch_edges("notes", **how) == [edge]

    def by_meaning(**options):
        return RecallOptions(weights=(1, 0, 0, 0), **options)

    for how, expected in [
        ({"text": "cats purr"}, [4]),
        ({"text": "cats purr", "options": by_meaning(include_superseded=True)}, [1]),
        ({"text": "cats purr", "options": by_meaning(payload_filter={"n": 2})}, [2]),
        ({"text": "cats purr", "kinds": ["plan"], "options": by_meaning()}, [6]),
        ({"embedding": MODEL.embed(["tea"])[0]}, [3]),
        ({"text": "dogs bark", "options": by_meaning(graph_expand=(1, ["Causes"]))}, [2, 6]),
    ]:
        assert ids(memory.recall("notes", k=1, **how)) == expected

    found = memory.profile("notes", text="dogs bark", k=1, options=by_meaning(graph_expand=(1, [])))
    assert (found["edges"], found["edges_truncated"]) == ([edge], False)
    ranked, reached = found["atoms"]
    assert ranked.distance < 1e-6 and (ranked.graph_depth, reached.graph_depth) == (None, 1)
    assert memory.profile("notes", text="dogs", edge_limit=0)["edges_truncated"]

    memory.preflight_mmr("notes")
    assert ids(memory.recall_mmr("notes", text="walk", k=2, lambda_mult=1)) in ([6, 7], [7, 6])
    assert [hit.text for hit in memory.recall_mmr("notes", text="walk", k=2, lambda_mult=0.1)].count("walk") == 1


@pytest.mark.parametrize("encrypted", [False, True])
def test_story(tmp_path, encrypted):
    with open_database(tmp_path) as db:
        (db.memory().create_encrypted_region if encrypted else db.memory().create_region)("Notes", MODEL)
        memory = db.memory()
    write_notes(memory)
    read_notes(memory)
    link_and_recall(memory)
    assert (memory.count("notes", "plan"), memory.fetch_last("notes", "plan").id) == (2, 7)
    assert (memory.fetch_one("notes", 9).text, memory.fetch_one("notes", 8)) == ("sun", None)
    page = memory.summarize("notes", 7, limit=1)
    assert (page["total"], page["next_after_kind"]) == (7, "fact")
    (plans,) = memory.summarize("notes", 0, after_kind="fact")["kinds"]
    assert plans.pop("earliest") <= plans.pop("latest")
    assert plans == {"kind": "plan", "count": 2, "avg_importance": 0, "avg_confidence": 1}
    assert memory.evolve("notes", 6, 3, 0.1)["links_added"] == 1

    memory.link("notes", 7, 6, "derived_from")
    receipt = memory.forget("notes", [6], cascade_dependents=True)
    erased = 2 if encrypted else 0
    told = attributes(receipt)
    slots = told.pop("slots_erased")
    assert sorted((slot.atom_id, slot.new_gen > slot.old_gen) for slot in slots) == [(6, True), (7, True)][:erased]
    assert told.pop("scope_caveat").startswith("Cryptographic erasure destroys")
    assert told == dict.fromkeys(["cryptographic_erasure", "readback_confirmed", "fsync"], encrypted) | {
        "rows_deleted": 2,
        "erased_count": erased,
        "immutable_skipped": [],
        "algorithm": "AES-256-KW(RFC3394)" if encrypted else "",
        "wrapped_key_size": 40 if encrypted else 0,
    }
    flag = str(encrypted).lower()
    assert repr(receipt) == f"ErasureReceipt(cryptographic_erasure={flag}, erased_count={erased}, rows_deleted=2)"
    verdicts = ["authentic" if encrypted else "plaintext_unattested", "missing"]
    assert [attestation.verdict for attestation in memory.verify("notes", [1, 6])] == verdicts
    del memory

    with open_database(tmp_path) as db:
        maintenance, memory = db.memory_maintenance(), db.memory()
    identity = f'(name="notes", dim=64, metric="cosine", encrypted={flag}, model_id="mock-fnv1a-bow-v1")'
    assert repr([*memory.regions(), memory.region("NOTES"), memory.region("other")]) == (
        f"[RegionIdentity{identity}, RegionIdentity{identity}, None]"
    )
    with pytest.raises(ProgrammingError, match="exists but is not attached"):
        memory.count("notes", "fact")

    (entry,) = maintenance.inventory()
    assert repr(entry) == 'MemoryRegionInventory(region="notes", live_atoms=Some(6), unavailable=None)'
    assert repr([entry.region]) == repr(maintenance.regions()) == f"[MemoryRegionInfo{identity}]"
    read_notes(maintenance)
    assert [attestation.verdict for attestation in maintenance.verify("notes", [1, 6])] == verdicts

    memory.attach_existing_region("notes", MODEL)
    assert ids(memory.recall("notes", text="dogs", k=1)) == [2]

    assert maintenance.forget("notes", [1, 2]).immutable_skipped == [1]
    assert maintenance.forget("notes", [1], force=True).erased_count == encrypted
    assert (maintenance.count("notes"), ids(maintenance.fetch("notes"))) == (4, [3, 4, 9, 10])
    memory.drop_region("notes")
    assert maintenance.regions() == []


@pytest.mark.parametrize("create", [Memory.create_region, Memory.create_encrypted_region])
def test_a_stored_index_serves_the_next_opening(tmp_path, create):
    def open_memory():
        memory = open_database(tmp_path).memory()
        create(memory, "notes", MODEL)
        assert memory.ann_cache_status("notes") is None
        return memory

    def status_after_recall(memory):
        memory.recall("notes", text="a")
        return memory.ann_cache_status("notes")

    memory = open_memory()
    memory.remember_batch("notes", [fact("a"), fact("b")])
    assert status_after_recall(memory) == {"source": "built", "refusal": None}
    manifest = memory.persist_ann_index("notes")
    assert (manifest["n"], manifest["dim"], manifest["metric_tag"], manifest["chunk_count"]) == (2, 64, 2, 1)
    del memory
    assert status_after_recall(open_memory()) == {"source": "loaded", "segment_b3": manifest["segment_b3"]}


@pytest.mark.parametrize(
    "policy, kept",
    [
        (EvictionPolicy.stale(10**9), [2, 3, 4]),
        (EvictionPolicy.lru(1), [1, 2, 3, 4]),
        (EvictionPolicy.low_importance(0.5, 0.25), [1, 3, 4]),
        (EvictionPolicy.predicate_match({"a": 1}), [1, 2, 4]),
        (EvictionPolicy.predicate_match(None), [3, 4]),
        (EvictionPolicy.purge_region(), []),
    ],
)
def test_policies(memory, policy, kept):
    more = {"created_at": 1}, {"importance": 0.4, "confidence": 0.1}, {"payload": {"a": 1}}, {"immutable": True}
    memory.remember_batch("notes", [fact("", **members) for members in more])
    assert memory.evict("notes", policy) == 4 - len(kept)
    assert ids(memory.fetch("notes", "fact")) == kept


@pytest.mark.parametrize(
    "score, shown",
    [(0, "0.0"), (0.1, "0.1"), (1e-4, "0.0001"), (1e-5, "1e-5"), (1e15, "1000000000000000.0"), (-1.5e16, "-1.5e16")],
)
def test_relevance_is_shown_with_the_digits_it_has(memory, score, shown):
    class Scores:
        model_id = "scores"

        def rerank_with_cancel(self, query, passages, cancel_token):
            return [score]

    memory.remember("notes", {"kind": 'a"\n', "text": "a"})
    memory.set_reranker(Scores(), strategy="Replace")
    assert repr(memory.recall("notes", text="a")) == (
        f'[AtomHit(id=1, kind="a\\"\\n", importance=0.0000, relevance=Some({shown}))]'
    )


FOR_NUL = RecallOptions(payload_filter="\0")

# Where two things are wrong, the order of the checks decides.
REFUSED = [
    (lambda m: m.remember("notes", {"text": 1}), ValueError, "atom dict missing 'kind'"),
    (lambda m: m.remember("notes", {"kind": None}), TypeError, "'None' is not an instance of 'str'"),
    (lambda m: m.remember("notes", fact("", immutable=1, embedding="")), TypeError, "instance of 'bool'"),
    (lambda m: m.remember("notes", fact("", payload=math.nan)), DataError, "at line 1 column 1"),
    (lambda m: m.remember("notes", fact("", confidence=1.5)), DataError, "confidence must be between 0 and 1"),
    (lambda m: m.remember("notes", fact("", embedding=[1])), DataError, "with dim 64, embedder has dim 1"),
    (lambda m: m.remember("Missing", fact("")), ProgrammingError, "region 'missing' not found"),
    (lambda m: m.remember_batch("notes", [fact(""), {"kind": ""}]), ValueError, "atom dict missing 'text'"),
    (lambda m: m.remember_batch("notes", [{}, ()]), TypeError, "'tuple' object is not an instance of 'dict'"),
    (lambda m: m.remember_if_absent_keyed("notes", {}, 1), TypeError, "'int' object is not an instance of 'str'"),
    (lambda m: m.remember_replacing_keyed_batch("notes", [({}, ""), ({}, "", 3)]), ValueError, "tuple of length 2,"),
    (lambda m: m.fetch("notes", "", payload_filter=m, limit=-1), OverflowError, "negative"),
    (lambda m: m.link("notes", 1, 1, "Cause"), ValueError, "unknown edge kind 'cause' (causes|contradicts|"),
    (lambda m: m.link("notes", 1, 1, "causes"), IntegrityError, "link 1->1 would create a cycle"),
    (lambda m: m.evict("notes", {}), TypeError, "'dict' object is not an instance of 'EvictionPolicy'"),
    (lambda m: m.evict("missing", EvictionPolicy.lru(0)), DataError, "LRU keep fraction must be finite"),
    (lambda m: m.recall("missing"), ValueError, "text= or embedding= is required"),
    (lambda m: m.recall("missing", text="", embedding=[1e39]), ValueError, "embedding contains non-finite values"),
    (lambda m: m.recall_mmr("missing", text="", fetch_k=4097), DataError, "MMR candidate count exceeds"),
    (lambda m: m.preflight_mmr("missing", k=0, lambda_mult=2), DataError, "MMR lambda must be finite"),
    (lambda m: RecallOptions(payload_filter=m, weights=[1] * 4), TypeError, "not an instance of 'tuple'"),
    (lambda m: RecallOptions(payload_filter=m, graph_expand=(1, ["x"])), TypeError, "not JSON serializable"),
    (lambda m: m.set_reranker(MockReranker(), strategy="Rank"), ValueError, "rerank strategy 'rank' (replace|rrf)"),
    (lambda m: m.set_reranker(MockReranker(), rrf_k=1e39), ValueError, "rrf_k must be finite and greater than"),
    (lambda m: m.reclassify_region("missing", " Default"), DataError, "model id 'Default' is a placeholder"),
    (lambda m: m.update_atom_payload("notes", 1, "\0"), DataError, "unsupported Unicode escape sequence"),
    (lambda m: m.fetch("notes", "fact", payload_filter="\0"), DataError, "unsupported Unicode escape sequence"),
    (lambda m: m.recall("notes", text="", options=FOR_NUL), DataError, "unsupported Unicode escape sequence"),
]


@pytest.mark.parametrize("call, exception, text", REFUSED)
def test_refused(memory, call, exception, text):
    memory.remember("notes", fact("one"))
    with pytest.raises(exception, match=re.escape(text)):
        call(memory)
    assert memory.count("notes", "fact") == 1


def test_a_wrong_value_in_an_atom_is_named(memory):
    with pytest.raises(TypeError) as refusal:
        memory.remember("notes", fact("", confidence="high"))
    assert refusal.value.__notes__ == ["while processing 'confidence'"]


def test_the_argument_for_encrypted_regions_is_named(memory):
    with pytest.raises(ProgrammingError, match="is not enabled for this database") as refusal:
        memory.create_encrypted_region("notes", MODEL)
    assert refusal.value.__notes__ == ["encrypted regions need connect(..., region_keys=True)"]


def test_a_lost_file_of_region_keys_is_named(tmp_path):
    with open_database(tmp_path) as db:
        db.memory().create_encrypted_region("notes", MODEL)
    (tmp_path / "ada.db.vorlane-regions").unlink()
    with open_database(tmp_path) as db, pytest.raises(EncryptionError, match="has been forgotten") as refusal:
        db.memory().create_encrypted_region("notes", MODEL)
    [note] = refusal.value.__notes__
    assert "a missing or older .vorlane-regions file" in note and "aside" in note


def test_memory_beside_sql(db):
    with pytest.raises(DataError, match="^memory schema is not present$"):
        db.memory_maintenance()
    memory = db.memory()
    memory.create_region("notes", MODEL)
    assert "memory_regions" in db.tables()
    memory.create_region("others", MockEmbedder(8))
    assert db.ann_cache_status("memory_atoms_d8_cosine", "embedding") is None

    db.execute("BEGIN")
    assert memory.recall("notes", text="a") == []
    with pytest.raises(ProgrammingError, match="a write transaction is already active") as refusal:
        memory.remember("notes", fact("a"))
    assert "do it again when that has ended" in refusal.value.__notes__[0]
    db.execute("COMMIT")

    token = CancelToken()
    token.cancel()
    maintenance = db.memory_maintenance()
    db.set_cancel(token)
    for call in memory.regions, maintenance.inventory, db.memory_maintenance:
        with pytest.raises(OperationalError, match="^the operation was cancelled$"):
            call()

    db.close()
    for call in db.memory, db.memory_maintenance:
        with pytest.raises(ProgrammingError, match="closed Database"):
            call()


def test_a_refused_memory_takes_back_no_key_of_a_restored_one(tmp_path):
    live, backup = tmp_path / "live", tmp_path / "backup"

    def in_notes(folder, use):
        with open_database(folder) as db:
            memory = db.memory()
            (memory.attach_existing_region if memory.region("notes") else memory.create_encrypted_region)("notes", MODEL)
            return use(memory)

    def refuse(memory):
        os.replace(backup / "ada.db", live / "ada.db")  # its keys follow in a moment
        with pytest.raises(OperationalError, match="moved or replaced while it was open"):
            memory.remember("notes", fact("refused"))

    live.mkdir()
    in_notes(live, lambda memory: memory.remember("notes", fact("old")))
    shutil.copytree(live, backup)
    in_notes(backup, lambda memory: memory.remember("notes", fact("new")))
    in_notes(live, refuse)
    assert in_notes(live, lambda memory: memory.count("notes", "fact")) == 1
    os.replace(backup / "ada.db.vorlane-atomkeys", live / "ada.db.vorlane-atomkeys")
    assert in_notes(live, lambda memory: memory.count("notes", "fact")) == 2


def run_program(source, folder):
    return subprocess.run(
        [sys.executable, "-c", f"import os, vorlanedb; os.chdir({str(folder)!r})\n{source}"],
        check=True,
        stdout=subprocess.PIPE,
        text=True,
    ).stdout


def test_the_example_and_the_documents(tmp_path):
    example = (ROOT / "examples" / "memory.py").read_text()
    readme = (ROOT / "README.md").read_text()
    assert example in readme
    assert f"```\n{run_program(example, tmp_path)}```" in readme
    blocks = re.findall(r"```python\n(.*?)```", (ROOT / "docs" / "memory.md").read_text(), re.DOTALL)
    lose = """
os.mkdir("lost")
db.backup("lost/ada.db")
memory.forget("ada", [atom.id for atom in memory.fetch("ada", "fact")])
"""
    [restore] = [number for number, block in enumerate(blocks) if "lost/ada.db" in block]
    blocks.insert(restore, lose)
    printed = run_program("".join(blocks) + "print([atom.text for atom in memory.fetch('ada', 'fact')])", tmp_path)
    assert printed.endswith("['Ada lives in Lyon']\n")
