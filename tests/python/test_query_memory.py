import subprocess
import sys

import pytest

# In a process of its own, whose peak is that of the query. A column of all pairs would take 72 MB.
PROGRAM = """
import pathlib, re, resource, sys, vorlanedb

resource.setrlimit(resource.RLIMIT_DATA, (4 << 30, 4 << 30))
db = vorlanedb.connect(key="pass", options=vorlanedb.DatabaseOptions(argon2_profile="iot"))
db.execute("CREATE TABLE p (id INTEGER PRIMARY KEY, x INTEGER)")
db.execute("INSERT INTO p VALUES " + ", ".join(f"({i}, {i % 100})" for i in range(3000)))
rows = db.query(sys.argv[1]).rows
print(len(rows), rows[-1][0], re.search(r"VmHWM:\\s*(\\d+)", pathlib.Path("/proc/self/status").read_text())[1])
"""


def answer_in_little_memory(sql):
    run = subprocess.run([sys.executable, "-c", PROGRAM, sql], capture_output=True, check=True, timeout=30)
    *answer, peak_kb = map(int, run.stdout.split())
    assert peak_kb < 50 * 1024
    return answer


@pytest.mark.parametrize(
    "sql, count, last",
    [
        ("SELECT DISTINCT a.x FROM p a, p b", 100, 99),
        ("SELECT COUNT(DISTINCT b.x) FROM p a, p b", 1, 100),
        ("SELECT COUNT(*) FROM (SELECT a.x, b.x AS y FROM p a, p b) q", 1, 9_000_000),
        ("WITH q AS (SELECT a.x, b.x AS y FROM p a, p b) SELECT * FROM q LIMIT 1", 1, 0),
        ("INSERT INTO p SELECT a.x + 3000, b.x FROM p a, p b ON CONFLICT DO NOTHING RETURNING x", 100, 0),
        ("WITH q(y) AS (SELECT b.x FROM p a, p b), n AS (SELECT SUM(y) FROM q) SELECT * FROM n", 1, 445_500_000),
        ("SELECT COUNT(x) FROM (SELECT a.x FROM p a, p b UNION ALL SELECT x FROM p) q", 1, 9_003_000),
        ("SELECT SUM(c.x) FROM p c JOIN (SELECT b.x AS y FROM p a, p b) q ON c.id = y", 1, 445_500_000),
        ("WITH q(y) AS (SELECT b.x FROM p a, p b) SELECT COUNT(id + 1) FROM q LEFT JOIN p ON id = y", 1, 9_000_000),
        ("SELECT DISTINCT y + c.id FROM (SELECT b.x AS y FROM p a, p b) q JOIN p c ON c.id = y WHERE y < 7", 7, 12),
        (
            "SELECT SUM((SELECT COUNT(*) FROM (SELECT a.id, b.x FROM p a, p b) q WHERE q.id = c.id)) "
            "FROM p c WHERE c.id < 100",
            1,
            300_000,
        ),
    ],
)
def test_a_query_does_not_hold_the_pairs_of_a_join(sql, count, last):
    assert answer_in_little_memory(sql) == [count, last]


# Comparing each of these values with every other one would take minutes. NaNs all hash alike.
@pytest.mark.parametrize(
    "wanted, member, found",
    [
        ("n * 1.0", "CAST('NaN' AS REAL)", 0),
        ("ARRAY[n * 1.0]", "ARRAY[n * CAST('NaN' AS REAL)]", 0),
        ("('K' || n) COLLATE NOCASE", "'k' || (n * 2)", 60_000),
        ("(n || '  ') COLLATE RTRIM", "(n * 3) || ' '", 40_000),
        ("MAKE_INTERVAL(0, 0, 0, n * 30)", "MAKE_INTERVAL(0, n * 4)", 30_000),
    ],
)
def test_in_looks_its_values_up(wanted, member, found):
    sql = f"""WITH q AS (SELECT a.id * 40 + b.id AS n FROM p a, p b WHERE b.id < 40)
              SELECT COUNT(*) FROM q WHERE {wanted} IN (SELECT {member} FROM q)"""
    assert answer_in_little_memory(sql) == [1, found]


# One core, since each thread of a query reserves a stack.
def test_a_small_process_makes_a_large_change_and_outlives_a_query_that_is_too_large(tmp_path):
    program = """
import os, resource, sys, vorlanedb

os.sched_setaffinity(0, [min(os.sched_getaffinity(0))])
resource.setrlimit(resource.RLIMIT_DATA, (200 << 20, 200 << 20))
db = vorlanedb.connect(sys.argv[1], key="pass", options=vorlanedb.DatabaseOptions(argon2_profile="iot"))
db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, s TEXT)")
db.execute("INSERT INTO t VALUES " + ", ".join(f"({i}, '{i:01000}')" for i in range(500)))
print(db.execute("INSERT INTO t SELECT a.id + b.id * 500 + 500, a.s FROM t a, t b"))
try:
    db.query("SELECT * FROM t")
except MemoryError:
    print(db.query("SELECT count(*) FROM t").rows[0][0])
"""
    run = subprocess.run([sys.executable, "-c", program, tmp_path / "db"], capture_output=True, check=True, timeout=60)
    assert run.stdout.split() == [b"250000", b"250500"]


def test_a_change_that_fits_into_a_gigabyte_is_written_once(tmp_path):
    program = """
import os, resource, sys, vorlanedb

resource.setrlimit(resource.RLIMIT_DATA, (1 << 30, 1 << 30))
db = vorlanedb.connect(sys.argv[1], key="pass", options=vorlanedb.DatabaseOptions(argon2_profile="iot"))
db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, s TEXT)")
db.execute("BEGIN")
for first in range(0, 160_000, 1000):
    db.execute("INSERT INTO t VALUES " + ", ".join(f"({first + i}, '{i:01000}')" for i in range(1000)))
print(os.path.getsize(sys.argv[1]) >> 20)
db.execute("COMMIT")
print(os.path.getsize(sys.argv[1]) >> 20)
"""
    run = subprocess.run([sys.executable, "-c", program, tmp_path / "db"], capture_output=True, check=True, timeout=60)
    before, after = map(int, run.stdout.split())
    assert before <= 1 and after > 150
