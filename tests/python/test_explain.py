"""EXPLAIN ANALYZE, whose times keep it out of the scripts."""

import re


def test_analyze_runs_the_statement_and_measures_it(db):
    db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY)")
    for sql, lines in [
        ("SELECT 1", ["CONSTANT ROW (emitted=1)"]),
        ("INSERT INTO t VALUES (1), (2), (3)", ["INSERT INTO t (3 rows) (emitted=3)"]),
        ("SELECT * FROM t WHERE id % 2 = 1", ["SCAN TABLE t rows=3 (scanned=3 emitted=2)", "FILTER"]),
        ("CREATE VIEW v AS SELECT 1", ["CREATE VIEW v (emitted=0)"]),
    ]:
        plan = db.query(f"EXPLAIN ANALYZE {sql}")
        assert plan.columns == ["plan"]
        assert [re.sub(r"actual time=\d+\.\d{3}ms ", "", line) for (line,) in plan.rows] == lines
