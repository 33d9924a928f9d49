"""Calls from a Python loop, beside the standard module sqlite3 in WAL mode. Times are microseconds a call."""

import contextlib
import json
import sqlite3
import tempfile
import time

import numpy as np

import vorlanedb

ROWS = 100_000
SCAN = "SELECT * FROM t -- {}"  # another text each time, or a kept result might answer
INSERT = "INSERT INTO t VALUES ($1, $2, 'something')"
BATCH, DIM = 1000, 384


class Vorlane:
    def __init__(self, folder):
        options = vorlanedb.DatabaseOptions(argon2_profile="iot", cache_size=8192)
        self.db = vorlanedb.connect(f"{folder}/vorlane.db", key="pass", options=options)
        self.execute, self.insert = self.db.execute, INSERT

    def read_all(self, number):
        return self.db.query(SCAN.format(number)).rows


class Sqlite:
    def __init__(self, folder):
        self.db = sqlite3.connect(f"{folder}/sqlite.db", isolation_level=None)
        self.db.execute("PRAGMA journal_mode = WAL")
        # Since Python 3.14, sqlite3 takes $1 for a name and wants a dict.
        self.execute, self.insert = self.db.execute, INSERT.replace("$", "?")

    def read_all(self, number):
        return self.db.execute(SCAN.format(number)).fetchall()


def measure(call, count=ROWS):
    """The time of one call, the best of some rounds, since others use the machine too."""
    rounds = []
    for first in range(0, count, count // 10):
        begin = time.perf_counter()
        for key in range(first, first + count // 10):
            call(key)
        rounds.append((time.perf_counter() - begin) / (count // 10))
    return min(rounds) * 1e6


def run(system):
    """Each measurement by its name."""
    system.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, amount INTEGER, name TEXT)")
    system.execute("BEGIN")
    yield "insert in transaction", measure(lambda key: system.execute(system.insert, [key, 17]))
    system.execute("COMMIT")
    yield "each row of a scan", measure(system.read_all, 10) / ROWS


def make_atoms():
    vectors = np.random.default_rng(0).random((BATCH, DIM), dtype=np.float32)
    text = "the customer with the number {} prefers to be called in the morning"
    return [
        {"kind": "fact", "text": text.format(i), "payload": {"customer": i}, "embedding": vector}
        for i, vector in enumerate(vectors)
    ]


def open_memory(folder):
    options = vorlanedb.DatabaseOptions(argon2_profile="iot", cache_size=32768, sync_mode="off")
    memory = vorlanedb.connect(f"{folder}/memory.db", key="pass", region_keys=True, options=options).memory()
    memory.create_region("plain", vorlanedb.MockEmbedder(DIM))
    memory.create_encrypted_region("sealed", vorlanedb.MockEmbedder(DIM))
    return memory


def store_in_sqlite(folder, atoms, indexes):
    """The rows that remember_batch writes, without flushes."""
    db = sqlite3.connect(f"{folder}/atoms{len(indexes)}.db")
    db.executescript(
        "PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF; PRAGMA cache_size = -262144;"
        "CREATE TABLE atoms (id INTEGER PRIMARY KEY, region_id, kind, embedding, payload, text_content, score, "
        "confidence, access_count, immutable, created_at, accessed_at, expires_at)"
    )
    for number, columns in enumerate(indexes):
        db.execute(f"CREATE INDEX index{number} ON atoms ({columns})")

    def store(_):
        now = time.time_ns() // 1000
        rows = ((a["kind"], a["embedding"].tobytes(), json.dumps(a["payload"]), a["text"], now, now) for a in atoms)
        with db:
            db.executemany("INSERT INTO atoms VALUES (NULL, 1, ?, ?, ?, ?, 0.0, 1.0, 0, 0, ?, ?, NULL)", rows)

    return measure(store, 20) / BATCH


def run_memory(folder):
    """Each measurement by its name, beside SQLite's or none."""
    memory, atoms = open_memory(folder), make_atoms()
    stored = measure(lambda _: memory.remember_batch("plain", atoms), 20) / BATCH
    same_indexes = ["region_id, kind", "region_id, id", "payload"]
    yield "each atom of a batch", stored, store_in_sqlite(folder, atoms, same_indexes)
    yield "  SQLite without indexes", stored, store_in_sqlite(folder, atoms, [])

    # The binding alone: calls that leave the engine nothing to do, and ten records made and let go.
    def refused(_):
        with contextlib.suppress(vorlanedb.ProgrammingError):
            memory.remember_batch("missing", atoms)

    yield "  of it the binding", measure(refused, 100) / BATCH, None
    question = measure(lambda _: memory.recall("plain", text="who prefers it", embedding=atoms[0]["embedding"], k=0))
    receipt = memory.forget("sealed", memory.remember_batch("sealed", atoms[:10]))
    yield "binding of a recall", question + measure(lambda _: receipt.slots_erased), None


def main():
    with tempfile.TemporaryDirectory() as folder:
        print(f"{'':24}{'vorlane':>10}{'sqlite3':>10}")
        for (name, ours), (_, theirs) in zip(run(Vorlane(folder)), run(Sqlite(folder))):
            print(f"{name:24}{ours:10.2f}{theirs:10.2f}")
        for name, ours, theirs in run_memory(folder):
            print(f"{name:24}{ours:10.2f}" + (f"{theirs:10.2f}" if theirs else ""))


if __name__ == "__main__":
    main()
