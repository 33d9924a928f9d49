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
        # NaNs all hash alike, and none equals another.
        ("SELECT COUNT(*) FROM p WHERE x NOT IN (SELECT 'NaN'::REAL FROM p a, p b WHERE b.id < 5)", 1, 3000),
        ("SELECT COUNT(*) FROM p WHERE x NOT IN (SELECT ARRAY[a.x + 'NaN'::REAL] FROM p a, p b WHERE b.id < 5)", 1, 3000),
        ("SELECT SUM(c.x) FROM p c JOIN (SELECT b.x AS y FROM p a, p b) q ON c.id = y", 1, 445_500_000),
        ("WITH q(y) AS (SELECT b.x FROM p a, p b) SELECT COUNT(id + 1) FROM q LEFT JOIN p ON id = y", 1, 9_000_000),
        ("SELECT DISTINCT y + c.id FROM (SELECT b.x AS y FROM p a, p b) q JOIN p c ON c.id = y WHERE y < 7", 7, 12),
    ],
)
def test_a_query_holds_no_more_than_it_needs(sql, count, last):
    output = subprocess.run([sys.executable, "-c", PROGRAM, sql], capture_output=True, check=True).stdout
    *answer, peak_kb = map(int, output.split())
    assert answer == [count, last]
    assert peak_kb < 50 * 1024
