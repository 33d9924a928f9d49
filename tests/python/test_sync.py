"""Two shells on the loopback interface."""

import base64
import random
import re
import signal
import socket
import struct
import subprocess
import sys
import time
from pathlib import Path

import pytest
import shell_command

sys.path.insert(0, str(Path(__file__).parents[1] / "support"))
from sync_peer import Line, Peer, connect, counted  # noqa: E402

SECRET = bytes(range(32))
KEY = base64.b64encode(SECRET).decode()
DIGESTS, ENTRIES, PATCH, ACK, DONE, ERROR, ASK_FOR_TABLES, TABLES, BEGIN, END = 3, 5, 6, 7, 8, 9, 18, 19, 20, 21


class Shell:
    """A running command, which gets its lines one at a time."""

    def __init__(self, path):
        arguments = [path.name, "--passphrase", shell_command.PASSPHRASE, "--mode=csv", "--header=off"]
        self.process = shell_command.start(
            path.parent, arguments, stderr=subprocess.STDOUT, encoding="utf-8", bufsize=1
        )

    def type(self, line):
        self.process.stdin.write(f"{line}\n.mode\n")

    def answer(self):
        """All that the line has printed: the command behind it marks the end."""
        lines = []
        while (line := self.process.stdout.readline()) not in ("Current mode: csv\n", ""):
            lines.append(line)
        return "".join(lines)

    def run(self, line):
        self.type(line)
        return self.answer()

    def listen(self):
        self.type(f".listen 0 {KEY}")
        return int(re.fullmatch(r"Listening on 0\.0\.0\.0:(\d+)\.\.\.\n", self.process.stdout.readline())[1])

    def outcome(self):
        """Of .listen."""
        return re.fullmatch(r"Connection from 127\.0\.0\.1:\d+\n(.*)", self.answer(), re.DOTALL)[1]

    def sync(self, port, key=KEY):
        return self.run(f".sync 127.0.0.1:{port} {key}").removeprefix(f"Syncing to 127.0.0.1:{port}...\n")

    def peak_megabytes(self):
        return int(re.search(r"VmHWM:\s*(\d+) kB", Path(f"/proc/{self.process.pid}/status").read_text())[1]) / 1000

    def close(self):
        self.process.communicate(timeout=shell_command.PATIENCE)
        return self.process.returncode


@pytest.fixture
def shell(tmp_path):
    """Starts a shell on the database of that name, after the statements have run in it."""
    started = []

    def start(name, *statements):
        with shell_command.connect(tmp_path / name) as database:
            for statement in statements:
                database.execute(statement)
        started.append(Shell(tmp_path / name))
        return started[-1]

    yield start
    for each in started:
        each.process.kill()
        each.process.wait()


def table(name, rows):
    values = ", ".join(f"({id}, '{text}')" for id, text in rows.items())
    return [f"CREATE TABLE {name} (id INTEGER PRIMARY KEY, v TEXT)", f"INSERT INTO {name} VALUES {values}"]


def test_the_target_gets_every_row_and_keeps_its_others(shell):
    chance = random.Random(1)

    def random_tables(names):
        ids = {name: chance.sample(range(3000), chance.choice([1, 40, 2000])) for name in names}
        return {name: {id: "x" * chance.choice([1, 50, 3000]) + names for id in ids[name]} for name in names}

    theirs, ours = random_tables("abcde"), random_tables("cdefg")
    source = shell("source", *(sql for name in theirs for sql in table(name, theirs[name])))
    target = shell("target", *(sql for name in ours for sql in table(name, ours[name])))
    summary = source.sync(target.listen())
    assert summary == target.outcome() and "Synced 6 table(s)" in summary
    assert source.close() == target.close() == 0

    target = shell("target", *(f"INSERT INTO {name} VALUES (3000, 'new')" for name in "abcdefg"))
    assert "No errors found." in target.run(".verify")
    for name in "abcdefg":
        rows = ours.get(name, {}) | theirs.get(name, {}) | {3000: "new"}
        assert target.run(f"SELECT * FROM {name};").split() == [f"{id},{rows[id]}" for id in sorted(rows)]


def test_notes_of_two_machines_live_together(shell, tmp_path):
    """When their keys are made as docs/sync.md says."""
    document = (Path(__file__).parents[2] / "docs" / "sync.md").read_text()
    [write_note] = re.findall(r"```python\n(.*?)```", document, re.DOTALL)
    [move_aside] = re.findall(r"`(UPDATE .*?)`", document)
    names = ["source", "target"]
    for name in names:
        with shell_command.connect(tmp_path / name) as db:
            db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY, body TEXT)")
            db.execute("INSERT INTO note VALUES (1, 'the first'), (2, 'the second')")
            if name == "target":
                db.execute(move_aside)
            exec(write_note, {"db": db, "time": time})
    source, target = map(shell, names)
    for pusher, other in [(source, target), (target, source)]:
        assert pusher.sync(other.listen()) == other.outcome()
        assert other.run("SELECT COUNT(*) FROM note;") == "6\n"


def test_both_go_on_after_a_cut_and_the_next_run_completes_it(shell):
    source, target = shell("source", *table("t", dict.fromkeys(range(500), "row"))), shell("target")
    assert source.sync(Line(target.listen(), limit=3000).port).startswith("Error: I/O error: ")
    assert target.outcome() == "Error: I/O error: failed to fill whole buffer\n"
    assert target.run(".tables") == "t\n"
    assert target.run("SELECT COUNT(*) FROM t;").split() == ["0"]
    for summary in ["  t: 500 entries\nSynced 1 table(s), 500 total entries.\n", "No tables synced.\n"]:
        assert source.sync(target.listen()) == target.outcome() == summary
    assert source.close() == target.close() == 1


def test_a_slow_line_costs_a_few_round_trips(shell):
    fill = "INSERT INTO t SELECT id + {0}, v FROM t WHERE id + {0} < 1000000 ORDER BY id"
    source = shell("source", *table("t", {0: "some text"}), *(fill.format(1 << step) for step in range(20)))
    target = shell("target")
    assert source.sync(target.listen()) == target.outcome()
    source.run("UPDATE t SET v = 'some news' WHERE id = 654321;")

    line = Line(target.listen(), delay=0.025)
    start = time.monotonic()
    summary = source.sync(line.port)
    assert time.monotonic() - start < 3  # seven round trips are 0.35 s; page by page there would be hundreds
    assert summary == target.outcome() and re.match(r"  t: \d{1,3} entries\n", summary)
    assert target.run("SELECT id FROM t WHERE v = 'some news';").split() == ["654321"]


def test_commands_say_what_is_wrong(shell):
    first, second = shell("first"), shell("second")
    port = second.listen()
    for line, answer in [
        (".sync 127.0.0.1:1", "Usage: .sync HOST:PORT KEY"),
        (".sync 127.0.0.1:1 AAAA", "Error: invalid sync key: expected 32 bytes, got 3"),
        (f".sync localhost:1 {KEY}", "Syncing to localhost:1...\nError: I/O error: invalid socket address syntax"),
        (f".sync 127.0.0.1:1 {KEY}", "Syncing to 127.0.0.1:1...\nError: I/O error: Connection refused (os error 111)"),
        (f".sync {KEY} {KEY}", "Syncing to KEY...\nError: I/O error: invalid socket address syntax"),
        (".listen", "Usage: .listen [PORT] KEY"),
        (".listen 4248", "Error: invalid sync key: expected 32 bytes, got 3"),
        (f".listen 70000 {KEY}", "Error: invalid port '70000'"),
        (f".listen {KEY[:-1]} 4248", "Error: invalid port 'KEY'"),
        (f".listen +{port} {KEY}", f"Error binding port {port}: Address already in use (os error 98)"),
    ]:
        assert first.run(line) == answer + "\n"

    failed = "Error: sync error: handshake failed: {} (wrong sync key?)\n"
    assert first.sync(port, first.run(".keygen").strip()) == failed.format("connection lost")
    assert second.outcome() == failed.format("decryption failed")
    assert re.fullmatch(r"[0-9a-f]{16}\n", first.run(".nodeid"))
    assert first.run(".nodeid") == first.run(".nodeid") != second.run(".nodeid")

    second.listen()
    second.process.send_signal(signal.SIGINT)
    assert second.answer().startswith("Error: the operation was cancelled\n")


def test_strangers_get_nowhere(shell):
    target = shell("target")
    honest = Peer(target.listen(), SECRET)
    honest.send(DONE)
    assert target.outcome() == "No tables synced.\n"

    noise = random.Random(1).randbytes(100)
    for sent, reason in [
        (b"", "connection lost (wrong sync key?)"),
        (counted("H", noise), "decryption failed (wrong sync key?)"),
        (honest.greeting + struct.pack("<I", 64 << 20) + counted("H", noise), "decrypt error"),
    ]:
        with connect(target.listen()) as stranger:
            stranger.sendall(sent)
            stranger.shutdown(socket.SHUT_WR)
            assert target.outcome() == f"Error: sync error: handshake failed: {reason}\n"


def test_the_largest_messages_of_a_liar_fit_into_little_memory(shell):
    million = struct.pack("<I", 1_000_000)
    rows = b"".join(struct.pack("<HIB", 4, 56, 0) + struct.pack(">I56x", id) for id in range(1_000_000))
    target = shell("target")
    liar = Peer(target.listen(), SECRET)
    liar.send(ASK_FOR_TABLES, b"\0")
    assert liar.receive() == (TABLES, bytes(4))
    liar.send(BEGIN, counted("H", b"t") + bytes(32))
    for kind, records in [
        (DIGESTS, struct.pack("<IH28xI28x", 1, 1, 7) * 1_000_000),
        (ENTRIES, rows),
        (TABLES, (counted("H", b"n" * 33) + bytes(32)) * 1_000_000),
    ]:
        liar.send(kind, million + records)
        assert liar.receive() == (ERROR, counted("I", b"unexpected message in table sync"))
    liar.send(PATCH, b"CNYS\2" + bytes(9) + million + rows)
    assert liar.receive() == (ACK, struct.pack("<Q16x", 1_000_000))
    liar.send(ERROR, counted("I", b"\xff" * 60_000_000))
    assert target.outcome().startswith("Error: sync error: remote error: \ufffd")

    assert target.peak_megabytes() < 250
    assert "No errors found." in target.run(".verify")


def test_patches_without_end_are_refused(shell):
    target = shell("target")
    liar = Peer(target.listen(), SECRET)
    liar.send(ASK_FOR_TABLES, b"\0")
    liar.receive()
    liar.send(BEGIN, counted("H", b"n" * 2048) + bytes(32))
    for _ in range(2000):  # the summary would keep the name for each
        liar.send(PATCH, b"CNYS\2" + bytes(13))
        if (answer := liar.receive())[0] != ACK:
            break
    assert answer == (ERROR, counted("I", b"too many patches in one session"))
    assert target.outcome() == "Error: sync error: too many patches in one session\n"


def test_the_pages_that_patches_fill_do_not_stay_in_memory(shell):
    target = shell("target")
    liar = Peer(target.listen(), SECRET)
    liar.send(ASK_FOR_TABLES, b"\0")
    liar.receive()

    def push(name, keys, value):
        entries = b"".join(struct.pack("<HIB", 4, len(value), 0) + struct.pack(">I", key) + value for key in keys)
        liar.send(BEGIN, counted("H", name) + bytes(32))
        liar.send(PATCH, b"CNYS\2" + bytes(9) + struct.pack("<I", len(keys)) + entries)
        answer = liar.receive()
        if answer[0] == ACK:
            liar.send(END, counted("H", name))
        return answer

    for name, keys, value in [
        (b"t", range(34_000), bytes(1921)),  # a page for each
        (b"t", range(34_000), b""),  # each reads one and frees it
        (b"u", [0], b"a" * 67_000_000),
        (b"u", [0], b"b" * 67_000_000),
    ]:
        assert push(name, keys, value)[0] == ACK
    refusal = b"sync error: definitions are 60000000 bytes, sync limit is 1048576"
    assert push(b"_schema", range(1_000_000), bytes(56)) == (ERROR, counted("I", refusal))
    target.outcome()
    assert target.peak_megabytes() < 250
    assert "No errors found." in target.run(".verify")
