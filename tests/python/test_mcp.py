"""The MCP server as its clients meet it: a process with a file of its own."""

import json
import pathlib
import random
import re
import signal
import sys
import threading
import time

import pytest

import vorlanedb

TESTS = pathlib.Path(__file__).parents[1]
sys.path.insert(0, str(TESTS / "support"))
from mcp_client import UNLIMITED, Client, Refused, server_command

PLAINTEXT = ("--region-mode", "plaintext")


@pytest.fixture
def file(tmp_path):
    return tmp_path / "memory.db"


def connect(file, *options):
    return Client(server_command(file, *options)).initialize()


@pytest.fixture(params=[(), PLAINTEXT], ids=["encrypted", "plaintext"])
def notes(request, file):
    """A client whose region has five atoms: 2 is derived from 1, 3 supersedes 2, and 5 has expired."""
    with connect(file, *UNLIMITED, "--allow-protected-memory-erasure", *request.param) as client:
        client.encrypted = not request.param
        client.call("mem_remember", text="Ada drinks tea", created_at=100, importance=0.1, payload={"who": "Ada"})
        client.call("mem_remember", text="Ada wants green tea", created_at=200, sources=[1], evidence="she said so")
        client.call("mem_remember", text="Ada wants black tea", created_at=300, confidence=0.5, immutable=True)
        client.call("mem_remember", text="buy tea", created_at=400, kind="task")
        client.call("mem_remember", text="tea is ready", expires_at=1)
        client.call("mem_link", src=3, dst=2, kind="supersedes", weight=0.25)
        yield client


def ids(atoms):
    return [atom["id"] for atom in atoms]


@pytest.mark.parametrize("generation", ["legacy", "modern"])
def test_transcript(file, generation):
    with Client(server_command(file)) as client:
        for line in (TESTS / "mcp" / f"{generation}.transcript").read_bytes().splitlines():
            if line.startswith(b"> "):
                client.write(line[2:])
            elif line.startswith(b"< "):
                assert client.read() == line[2:]


def test_tools_are_listed_as_stored(file):
    with connect(file) as client:
        assert client.ask("tools/list")["result"] == json.loads((TESTS / "mcp" / "tools.json").read_text())


def test_recall(notes):
    def recalled(**arguments):
        return sorted(ids(notes.call("mem_recall", query="Ada drinks tea", **arguments)["hits"]))

    assert recalled() == [1, 3]
    assert recalled(k=1) == recalled(payload_filter={"who": "Ada"}) == [1]
    assert recalled(kinds=["task"]) == [4]
    assert recalled(include_superseded=True) == recalled(graph_depth=1) == [1, 2, 3]
    assert recalled(graph_depth=1, graph_edge_kinds=["causes"]) == [1, 3]
    assert recalled(k=1, weights={"semantic": -1, "keyword": 0, "recency": 0, "importance": 0}) == [3]

    hits = notes.call("mem_recall", query="tea", include_superseded=True, provenance=True, attest=True)["hits"]
    assert {hit["id"]: hit["derived_from"] for hit in hits} == {1: [], 2: [1], 3: []}
    verdict = "authentic" if notes.encrypted else "plaintext_unattested"
    assert all((hit["attestation"]["atomId"], hit["attestation"]["verdict"]) == (hit["id"], verdict) for hit in hits)

    profile = notes.call("mem_profile", query="black", k=1, depth=2)
    assert [(atom["id"], atom["graph_depth"]) for atom in profile["atoms"]] == [(3, None), (2, 1), (1, 2)]
    assert profile["edges"] == notes.call("mem_edges")["edges"]


def test_pages(notes):
    def fetched(**arguments):
        page = notes.call("mem_fetch", **arguments)
        return ids(page["atoms"]), page["next_after_id"]

    assert fetched(limit=2) == ([1, 2], 2)
    assert fetched(limit=2, after_id=2) == fetched(limit=2, newest=True) == ([3, 4], None)
    assert fetched(created_from=200, created_before=400) == ([2, 3], None)
    assert fetched(kind="task") == ([4], None)
    assert fetched(payload_filter={"who": "Ada"}) == ([1], None)

    derived = {"src": 2, "dst": 1, "kind": "derived_from"}
    first = notes.call("mem_edges", limit=1)
    assert first == {"edges": [{**derived, "weight": 1, "evidence": "she said so"}], "next_after": derived}
    rest = {"edges": [{"src": 3, "dst": 2, "kind": "supersedes", "weight": 0.25, "evidence": None}], "next_after": None}
    for selection in {"after": derived}, {"src": 3}, {"dst": 2}, {"kind": "supersedes"}:
        assert notes.call("mem_edges", **selection) == rest

    facts = {"kind": "fact", "count": 2, "earliest": 200, "latest": 300, "avg_importance": 0, "avg_confidence": 0.75}
    summary = notes.call("mem_summarize", since_micros=100, limit=1)
    assert summary == {"total": 3, "kinds": [facts], "next_after_kind": "fact"}
    assert [kind["kind"] for kind in notes.call("mem_summarize", after_kind="fact")["kinds"]] == ["task"]


def test_changes(notes):
    keyed = {"text": "once", "idempotency_key": "a"}
    assert notes.call("mem_remember", **keyed) == {"id": 6, "inserted": True, "status": "stored"}
    batch = notes.call("mem_remember_batch", atoms=[keyed, {**keyed, "idempotency_key": "b"}])
    assert batch["results"] == [{"id": 6, "inserted": False}, {"id": 7, "inserted": True}]
    with pytest.raises(Refused, match="already bound to atom 6"):
        notes.call("mem_remember", text="twice", idempotency_key="a")
    assert [notes.call("mem_update", id=1, payload=[7])["changed"] for _ in range(2)] == [True, False]
    assert [notes.call("mem_unlink", src=3, dst=2, kind="supersedes")["removed"] for _ in range(2)] == [True, False]
    assert notes.call("mem_evolve", atom_id=6, max_distance=0.01)["links_added"] == 1
    assert [edge["dst"] for edge in notes.call("mem_edges", kind="similar_to")["edges"]] == [7]


def test_a_caller_hears_what_cannot_be_stored(notes):
    kind = {"text": "a", "kind": "k" * 2040}
    for tool, arguments, reason in [
        ("mem_link", {"src": 1, "dst": 4, "kind": "causes", "evidence": "\0"}, "unsupported Unicode escape sequence"),
        ("mem_remember", {**kind, "kind": "k" * 3000}, "kind is too long"),
        ("mem_remember_batch", {"atoms": [{**kind, "idempotency_key": "a"}]}, "kind is too long"),
    ]:
        with pytest.raises(Refused, match=reason):
            notes.call(tool, **arguments)


@pytest.mark.parametrize(
    "tool, arguments, left",
    [
        ("mem_forget", {"ids": [1, 3]}, [2, 3, 4]),
        ("mem_forget", {"ids": [1], "cascade_dependents": True}, [3, 4]),
        ("mem_forget", {"ids": [3], "force": True, "confirm_region": "default"}, [1, 2, 4]),
        ("mem_evict", {"policy": "low_importance", "importance_threshold": 1, "confidence_threshold": 0}, [1, 2, 3, 4]),
        ("mem_evict", {"policy": "predicate_match", "predicate": {"who": "Ada"}}, [2, 3, 4]),
        ("mem_evict", {"policy": "purge_region", "confirm_region": "default"}, []),
    ],
)
def test_erasure(notes, tool, arguments, left):
    result = notes.call(tool, **arguments)
    assert ids(notes.call("mem_fetch")["atoms"]) == left
    if tool == "mem_forget":
        gone = sorted({1, 2, 3, 4} - set(left))
        assert (result["rowsDeleted"], result["cryptographicErasure"]) == (len(gone), notes.encrypted)
        assert sorted(slot["atomId"] for slot in result["slotsErased"]) == (gone if notes.encrypted else [])


def test_an_assistant_finds_and_erases_as_it_is_told(file):
    """Most memories are about Martina, so the other words of a question weigh more than her name."""
    document = (TESTS.parent / "docs" / "mcp.md").read_text(encoding="utf-8")
    question = re.search('"(Martina .* address)"', document)[1]
    arguments = json.loads("{%s, %s}" % re.search(r'("k": 20) and\s+("weights": .*})', document).groups())
    hers = [f"Martina {verb} tea since {year}" for verb in ("likes", "buys", "sells") for year in range(1980, 2026)]
    hers += ["Martina lives in Lyon", "Martina’s sister is a nurse", "She gave up her job"]
    others = [f"Ben {verb} since {year}" for verb in ("lived here", "has an address") for year in range(1960, 2020)]
    with connect(file, *UNLIMITED) as client:
        for text in hers + others:
            client.call("mem_remember", text=text)

        def erase(atoms):
            found = [atom["id"] for atom in atoms if atom["text"] in hers]
            return found and client.call("mem_forget", ids=found)

        answers = client.call("mem_recall", query=question, **arguments)["hits"]
        assert "Martina lives in Lyon" in [hit["text"] for hit in answers]
        while erase(client.call("mem_recall", query="Martina", **{**arguments, "k": 100})["hits"]):
            pass
        last, pages_follow = None, True
        while pages_follow:
            page = client.call("mem_fetch", after_id=last)
            erase(page["atoms"])
            last = page["next_after_id"]
            pages_follow = last is not None
        assert [atom["text"] for atom in client.call("mem_fetch", limit=500)["atoms"]] == others


def test_large_memories(file):
    with connect(file) as client:
        for size in 4_190_000, 3_000_000, 3_000_000:
            client.call("mem_remember", text="x" * size)
        # The atom that only tells of another page is not charged.
        assert client.call("mem_fetch", after_id=1, limit=1)["next_after_id"] == 2
        with pytest.raises(Refused, match="memory read limit exceeded"):
            client.call("mem_fetch", limit=2)
        assert len(client.call("mem_recall", query="x", k=1)["hits"]) == 1

        # What no reply could hold is not stored.
        large = {"text": "x" * 4_200_000}
        for tool, arguments in [
            ("mem_remember", large),
            ("mem_remember_batch", {"atoms": [{**large, "idempotency_key": "a"}]}),
            ("mem_remember", {"text": "derived", "sources": [1], "evidence": large}),
            ("mem_update", {"id": 2, "payload": "x" * 1_200_000}),
            ("mem_link", {"src": 1, "dst": 2, "kind": "causes", "evidence": large}),
        ]:
            with pytest.raises(Refused, match="item is 4200.* bytes, per-item limit is 4194304 bytes"):
                client.call(tool, **arguments)
        assert client.call("mem_summarize")["total"] == 3


def test_what_a_program_has_stored_may_be_too_large(path):
    with vorlanedb.connect(path, key="pass") as db:
        db.memory().create_region("default", vorlanedb.MockEmbedder(256))
        atoms = [{"kind": "fact", "text": "x" * size} for size in (5_215_000, 6_000_000)]
        db.memory().remember_batch("default", atoms)
    with connect(path, *PLAINTEXT) as client:
        assert "memory read limit exceeded" in client.ask("resources/read", uri="memory://atom/2")["error"]["message"]
        # This would fit into a frame, but not into a client together with the next reply.
        error = client.ask("tools/call", name="mem_get", arguments={"ids": [1]})["error"]
        assert (error["message"], error["data"]["maxFrameBytes"]) == ("response exceeds stdio frame limit", 10 << 20)
        # It can still be erased.
        assert client.call("mem_evict", policy="predicate_match", predicate={"a": 1})["removed"] == 0
        assert client.call("mem_forget", ids=[2])["rowsDeleted"] == 1


def test_a_value_that_cannot_be_stored_is_named(file):
    with connect(file, *PLAINTEXT) as client:
        for payload in rb'"\u0000"', b"1e400":
            arguments = b'{"name":"mem_remember","arguments":{"text":"x","payload":%s}}' % payload
            client.write(b'{"jsonrpc":"2.0","id":9,"method":"tools/call","params":%s}' % arguments)
            result = json.loads(client.read())["result"]
            assert result["isError"] and payload.decode().strip('"') in result["content"][0]["text"]


def test_a_client_learns_nothing_of_other_regions(file):
    with connect(file, "--region", "secrets") as client:
        client.call("mem_remember", text="hidden")
    with connect(file) as client:
        assert not client.call("mem_get", ids=[1])["results"][0]["found"]
        reply = client.ask("tools/call", name="mem_forget", arguments={"ids": [1], "cascade_dependents": True})
        assert reply["error"] == {"code": -32603, "message": "internal server error"}
        assert client.close()[1][-1].startswith("vorlanedb-mcp: internal tool failure: cascade root 1 belongs to")


def test_forty_calls_at_once(file):
    with connect(file) as client:
        sent = [client.send("tools/call", name="mem_remember", arguments={"text": "x"}) for _ in range(40)]
        replies = [json.loads(client.read()) for _ in sent]
        assert sorted(reply["id"] for reply in replies) == sent
        assert {reply["error"]["code"] for reply in replies if "error" in reply} <= {-31998, -31999}
        assert client.ask("ping") == {"jsonrpc": "2.0", "id": sent[-1] + 1, "result": {}}
    with connect(file) as client:
        assert client.call("mem_summarize")["total"] == sum("result" in reply for reply in replies) >= 16


def test_only_an_overlong_line_ends_the_server(file):
    dice = random.Random(23)
    lines = [line[2:] for line in (TESTS / "mcp" / "legacy.transcript").read_bytes().splitlines() if line[:1] == b">"]
    with connect(file, *UNLIMITED) as client:
        replies = []
        listener = threading.Thread(target=lambda: replies.extend(map(json.loads, iter(client.read, b""))))
        listener.start()
        for _ in range(3000):
            line = dice.choice(lines)
            at = dice.randrange(len(line))
            damage = dice.choice([b"", b'"', b"-1e999", b"null", b"[", b"\\u0000", dice.randbytes(3)])
            client.write(line[:at] + damage + line[at + dice.randrange(4) :])
        client.process.stdin.write(b" " * ((10 << 20) + 1))
        client.process.stdin.flush()
        listener.join()
        code, errors = client.close()
    assert (code, errors[2:]) == (1, ["vorlanedb-mcp: serve: stdio frame exceeds 10485760 bytes"])
    assert len(replies) > 2000


@pytest.mark.parametrize("sent, code", [(signal.SIGTERM, -signal.SIGTERM), (signal.SIGINT, 130)])
def test_a_signal_while_the_file_is_made(file, sent, code):
    with Client(["env", "--default-signal=INT", *server_command(file)]) as client:
        while not file.exists():
            assert client.process.poll() is None
        client.process.send_signal(sent)
        assert client.process.wait(60) == code
    with connect(file) as client:
        assert client.call("mem_remember", text="first")["id"] == 1


def test_start_and_end(file):
    with connect(file, "--region", "Notes") as first, Client(server_command(file)) as second:
        first.call("mem_remember", text="still there")
        locked = f"vorlanedb-mcp: open database {file}: database file is locked by another process"
        assert second.close() == (1, [locked])
        code, (warning, start) = first.close()
    assert code == 0 and warning.startswith("vorlanedb-mcp: WARNING mock embedder (dim=256, metric=Cosine) - ")
    assert warning.endswith("This build has no other embedder.")
    assert start == f"vorlanedb-mcp: serving region 'Notes' (encrypted, embedder=mock) from {file} (MCP stdio)"

    with Client(server_command(file, "--region", "notes", *PLAINTEXT)) as client:
        hint = "it is encrypted; start the server without --region-mode plaintext"
        assert client.close() == (1, [f"vorlanedb-mcp: inspect region 'notes': {hint}"])

    # A job in the background of a shell inherits that Ctrl-C is ignored.
    with Client(["env", "--default-signal=INT", *server_command(file, "--region", "notes")]).initialize() as client:
        assert client.call("mem_recall", query="there")["hits"][0]["text"] == "still there"
        time.sleep(0.2)  # until the server waits for input again
        client.process.send_signal(signal.SIGINT)
        assert client.process.wait(60) == 130


def test_a_lost_commit_is_told(path):
    content = bytearray(pathlib.Path(path).read_bytes())
    content[32 + 240 * (content[20] & 1)] ^= 1  # in the slot in force
    pathlib.Path(path).write_bytes(content)
    with connect(path, *PLAINTEXT) as client:
        assert client.close()[1][0].startswith("vorlanedb-mcp: WARNING the record of the last commit in ")


def test_failures_of_the_launch(path, monkeypatch, capfd):
    def failure(path=path):
        assert vorlanedb.mcp_main(["--db", path, "--embedder", "mock"]) == 1
        out, errors = capfd.readouterr()
        assert out == ""
        return errors

    monkeypatch.delenv("VORLANE_KEY", raising=False)
    assert failure() == "vorlanedb-mcp: set VORLANE_KEY to the database passphrase\n"
    monkeypatch.setenv("VORLANE_KEY", "")
    assert failure() == "vorlanedb-mcp: VORLANE_KEY must not be empty\n"
    monkeypatch.setenv("VORLANE_KEY", "wrong")
    assert failure().startswith(f"vorlanedb-mcp: open database {path}: ")
    connect(path, *PLAINTEXT).close()
    monkeypatch.setenv("VORLANE_KEY", "pass")
    assert failure().endswith(
        "attach encrypted region 'default': region 'default' exists with encrypted=false, requested encrypted=true\n"
        "start the server with --region-mode plaintext\n"
    )
    vorlanedb.connect(path, key="pass").close()
    region_keys = pathlib.Path(path + ".vorlane-regions")
    region_keys.write_bytes(b"of another database")
    assert f"{region_keys} is damaged, or that of another database: move it aside" in failure()
    connect(path + ".sealed").close()
    pathlib.Path(path + ".sealed.vorlane-regions").unlink()
    assert "\na missing or older .vorlane-regions file can look like this, too" in failure(path + ".sealed")
    with pytest.raises(TypeError):
        vorlanedb.mcp_main("--db")
