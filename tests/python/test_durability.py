"""What a program has committed outlives its sudden end."""

import os
import random
import subprocess
import sys
import time

from conftest import OPTIONS
from vorlanedb import connect

KILLS = 8

# Each commit adds a group of three rows, reports it, and drops an old one with the rows that refer to it.
WRITER = """
import sys, vorlanedb
db = vorlanedb.connect(sys.argv[1], key="pass")
last = db.query("SELECT coalesce(max(id), 0) FROM section").rows[0][0]
while True:
    last += 1
    db.execute("BEGIN")
    db.execute("INSERT INTO section VALUES ($1)", [last])
    for line in range(3):
        db.execute("INSERT INTO line VALUES ($1, $2, $3)", [last * 3 + line, last, str(last) * 5000])
    db.execute("DELETE FROM section WHERE id = $1", [last - 10])
    db.execute("COMMIT")
    print(last, flush=True)
"""


def run_and_kill(path, seconds):
    """Gives the last commit that the writer reported."""
    writer = subprocess.Popen([sys.executable, "-c", WRITER, path], stdout=subprocess.PIPE, text=True)
    first = writer.stdout.readline()
    time.sleep(seconds)
    writer.kill()
    reports = [first, *writer.stdout]
    writer.wait()
    return int([line for line in reports if line.endswith("\n")][-1])


def test_a_killed_writer_loses_nothing(tmp_path):
    path = str(tmp_path / "file.db")
    with connect(path, key="pass", options=OPTIONS) as db:
        db.execute("CREATE TABLE section (id INTEGER PRIMARY KEY)")
        db.execute(
            "CREATE TABLE line (id INTEGER PRIMARY KEY, "
            "section INTEGER REFERENCES section(id) ON DELETE CASCADE, text TEXT)"
        )
    files = sorted(os.listdir(tmp_path))

    chance = random.Random(1)
    for _ in range(KILLS):
        reported = run_and_kill(path, seconds=chance.random() / 20)
        with connect(path, key="pass") as db:
            last = db.query("SELECT max(id) FROM section").rows[0][0]
            assert last in (reported, reported + 1)  # the kill may come before the report
            sections = range(max(1, last - 9), last + 1)
            assert db.query("SELECT id FROM section ORDER BY id").rows == [(id,) for id in sections]
            lines = [(id * 3 + line, id, str(id) * 5000) for id in sections for line in range(3)]
            assert db.query("SELECT * FROM line ORDER BY id").rows == lines
            assert db.integrity_check()["ok"] and db.verify_audit_log()["chain_valid"]
        assert sorted(os.listdir(tmp_path)) == files
    assert os.path.getsize(path) <= 4 << 20  # ten sections take less than 1 MB
