"""A materialised view against its query, while the table below it changes at random."""

import random

import pytest

# `mean` is INTEGER, REAL or both, as the rows have it; `mixed` has values of several types before others.
QUERY = """SELECT k, CASE WHEN k % 3 = 0 THEN 'none' ELSE MAX(x) END AS mixed, COALESCE(AVG(x), 0) AS mean,
                  COUNT(*) AS n, MIN(s) AS s FROM t GROUP BY k"""
CONDITIONS = [
    "TRUE", "k = 4", "k = 4.0", "k > 2.5", "mean > 3", "mean = 0", "mean BETWEEN 1 AND 4.5", "n IN (1, 2)",
    "s = 'a'", "s IS NULL", "mixed = 'none'", "mixed = 5", "mixed <> NULL", "mixed IS NULL AND n > 0",
]  # fmt: skip


@pytest.mark.parametrize("indexes", [["n, k"], ["n, k", "mean, k", "s, k"]])
def test_a_refreshed_view_answers_as_its_query(db, indexes):
    chance = random.Random(20)
    db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, k INTEGER, x INTEGER, s TEXT)")
    db.execute(f"CREATE MATERIALIZED VIEW v AS {QUERY}")
    for number, columns in enumerate(indexes):
        db.execute(f"CREATE UNIQUE INDEX i{number} ON v ({columns})")

    for _ in range(100):
        for _ in range(chance.randrange(5)):
            row = [chance.randrange(20), chance.randrange(8), chance.choice([None, None, 2, 5, 7])]
            db.execute("DELETE FROM t WHERE id = $1", row[:1])
            db.execute("INSERT INTO t VALUES ($1, $2, $3, $4)", [*row, chance.choice([None, "a", "b"])])
        if chance.random() < 0.2:
            db.execute("DELETE FROM t WHERE k <> $1", [chance.randrange(8)])
        db.execute(f"REFRESH MATERIALIZED VIEW {chance.choice(['', 'CONCURRENTLY'])} v")
        for condition in CONDITIONS:
            stored, computed = (
                db.query(f"SELECT * FROM {source} WHERE {condition} ORDER BY k").rows for source in ["v", f"({QUERY}) q"]
            )
            assert stored == computed, condition
