"""Calls from a Python loop, beside the standard module sqlite3 in WAL mode. Times are microseconds a call."""

import sqlite3
import tempfile
import time

import vorlanedb

ROWS = 100_000
LOOKUP = "SELECT * FROM t WHERE id = $1"
INSERT = "INSERT INTO t VALUES ($1, $2, 'something')"


class Vorlane:
    def __init__(self, folder):
        options = vorlanedb.DatabaseOptions(argon2_profile="iot", cache_size=8192)
        self.db = vorlanedb.connect(f"{folder}/vorlane.db", key="pass", options=options)
        self.execute = self.db.execute

    def lookup(self, key):
        return self.db.query(LOOKUP, [key]).rows

    def read_all(self):
        return self.db.query("SELECT * FROM t").rows


class Sqlite:
    def __init__(self, folder):
        self.db = sqlite3.connect(f"{folder}/sqlite.db", isolation_level=None)
        self.db.execute("PRAGMA journal_mode = WAL")
        self.execute = self.db.execute

    def lookup(self, key):
        return self.db.execute(LOOKUP, [key]).fetchall()

    def read_all(self):
        return self.db.execute("SELECT * FROM t").fetchall()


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
    yield "insert in transaction", measure(lambda key: system.execute(INSERT, [key, 17]))
    yield "lookup in transaction", measure(system.lookup)
    system.execute("COMMIT")
    yield "lookup", measure(system.lookup)
    yield "each row of a scan", measure(lambda _: system.read_all(), 10) / ROWS


def main():
    with tempfile.TemporaryDirectory() as folder:
        print(f"{'':24}{'vorlane':>10}{'sqlite3':>10}")
        for (name, ours), (_, theirs) in zip(run(Vorlane(folder)), run(Sqlite(folder))):
            print(f"{name:24}{ours:10.2f}{theirs:10.2f}")


if __name__ == "__main__":
    main()
