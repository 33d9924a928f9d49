"""VectorIndex and the vector functions, compared with NumPy, and the stored index of a table."""

import threading

import numpy as np
import pytest

import vorlanedb
from vorlanedb import DataError, Filter, VectorIndex


def f32(values):
    return np.array(values, dtype=np.float32)


def distances(metric, vectors, query):
    vectors, query = vectors.astype(float), query.astype(float)
    if metric == "l2":
        return np.linalg.norm(vectors - query, axis=1)
    if metric == "inner":
        return -vectors @ query
    return 1 - vectors @ query / np.linalg.norm(vectors, axis=1) / np.linalg.norm(query)


@pytest.mark.parametrize("name, metric", [("Euclidean", "l2"), ("DOT", "inner"), ("cos", "cosine")])
def test_filtered_search_in_arrays_with_any_strides(name, metric):
    random = np.random.default_rng(1)
    vectors = f32(random.normal(size=(9, 200))).T
    ids = np.arange(-100, 100)[::-1]
    attrs = random.integers(4, size=(200, 4), dtype=np.uint32)[:, ::2]
    index = VectorIndex(vectors, ids, name, attrs=attrs)
    assert repr(index) == f"VectorIndex(len=200, dim=9, metric={metric})"
    assert (len(index), index.dim, index.metric) == (200, 9, metric)

    query = f32(random.normal(size=9))
    expected = distances(metric, vectors, query)
    for filter, strength, passes in [
        (Filter(), 0, ids == ids),
        (Filter.eq(1, 2), 1, attrs[:, 1] == 2),
        (Filter([(1, [1, 2]), (0, [3, 0]), (1, [2, 3])]), 2, (attrs[:, 1] == 2) & (attrs[:, 0] % 3 == 0)),
        (Filter([(0, [1]), (0, [2])]), 1, ids != ids),
    ]:
        assert filter.strength() == strength
        rows = [row for row in expected.argsort() if passes[row]]
        for k in (0, 10, 2**64 - 1):
            found, how_far = index.search(query, k, filter=filter)
            assert (found.dtype, how_far.dtype) == (np.uint64, np.float32)
            assert found.tolist() == ids[rows[:k]].astype(np.uint64).tolist()
            assert how_far == pytest.approx(expected[rows[:k]], abs=1e-5)


def test_other_threads_go_on_while_a_graph_is_built():
    random = np.random.default_rng(2)
    vectors = f32(random.normal(size=(21_000, 4)))
    built = []
    builder = threading.Thread(target=lambda: built.append(VectorIndex(vectors, np.arange(21_000))))
    builder.start()
    turns = 0
    while builder.is_alive():
        builder.join(0.001)
        turns += 1
    assert turns > 10
    for query in f32(random.normal(size=(20, 4))):
        assert built[0].search(query)[0].tolist() == distances("l2", vectors, query).argsort()[:10].tolist()


def test_functions():
    a, b, zero = f32([1, 2]), f32([3, 4]), f32([0, 0])
    assert vorlanedb.vector_l2_squared(zero, b) == vorlanedb.vector_distance(b, zero) == 25
    assert vorlanedb.vector_inner_product(a, b) == -vorlanedb.vector_distance(a, b, "IP") == 11
    assert [vorlanedb.vector_cosine(b, other) for other in (b, zero, -b)] == [0, 1, 2]
    assert vorlanedb.vector_cosine(f32([]), f32([])) == 1
    assert vorlanedb.vector_normalize(b).tolist() == f32([0.6, 0.8]).tolist() != b.tolist()
    assert vorlanedb.vector_normalize(b[::2]).tolist() == [1]


TWO, IDS = f32([[1, 2], [3, 4]]), np.array([5, 6])
REFUSED = [
    (lambda: VectorIndex(TWO.astype(float), IDS), TypeError, "2-D NumPy array of float32"),
    (lambda: VectorIndex(TWO, IDS.astype(np.int32)), TypeError, "1-D NumPy array of int64"),
    (lambda: VectorIndex(TWO, IDS, attrs=[[1], [2]]), TypeError, "2-D NumPy array of uint32"),
    (lambda: VectorIndex(TWO[:0], IDS, "Taxi"), ValueError, "unknown metric 'taxi' (l2|inner|cosine)"),
    (lambda: VectorIndex(TWO[:0], IDS), ValueError, "vectors must have at least one row"),
    (lambda: VectorIndex(TWO[:, :0], IDS), ValueError, "dim 0 out of range (1..=65535)"),
    (lambda: VectorIndex(TWO, IDS[:1]), ValueError, "ids length 1 != 2 vector rows"),
    (lambda: VectorIndex(TWO * np.inf, IDS), ValueError, "vectors contains non-finite values (NaN or inf)"),
    (lambda: VectorIndex(TWO, IDS, attrs=np.zeros((3, 1), np.uint32)), ValueError, "attrs rows must match"),
    (lambda: VectorIndex(TWO, IDS[[0, 0]]), DataError, "ANN build contains duplicate row_id 5"),
    (lambda: VectorIndex(f32([[1], [1e19]]), IDS), DataError, "FENNOX rejected the index: invalid input: vector"),
    (lambda: VectorIndex(TWO, IDS).search(f32([1])), ValueError, "query dim 1 != index dim 2"),
    (lambda: VectorIndex(TWO, IDS).search(TWO[0, ::-1]), ValueError, "query must be C-contiguous"),
    (lambda: VectorIndex(TWO, IDS).search(f32([0, 1e19])), ValueError, "invalid input: query value at flat index 1"),
    (lambda: VectorIndex(TWO, IDS).search(TWO[0], filter=Filter.eq(0, 0)), ValueError, "range for 0 attributes"),
    (lambda: Filter([[0, [1]]]), TypeError, "tuple"),
    (lambda: Filter([(0, [2**32])]), OverflowError, "out of range"),
    (lambda: vorlanedb.vector_cosine(TWO[0], f32([1])), ValueError, "length mismatch: 2 vs 1"),
    (lambda: vorlanedb.vector_cosine(TWO[0], f32([np.nan])), ValueError, "b contains non-finite values"),
]


@pytest.mark.parametrize("call, exception, text", REFUSED)
def test_refusals(call, exception, text):
    with pytest.raises(exception) as refusal:
        call()
    assert text in str(refusal.value)


def test_stored_index_of_a_table(path):
    nearest = "SELECT id FROM v ORDER BY e <=> $1 LIMIT 1"
    with vorlanedb.connect(path, key="pass") as db:
        db.execute("CREATE TABLE v (id INTEGER PRIMARY KEY, e VECTOR(2))")
        db.execute("CREATE INDEX near ON v USING ann (e) WITH (metric = 'cosine')")
        db.execute("INSERT INTO v VALUES (1, $1), (2, $2), (3, NULL)", [f32([1, 0]), f32([0, 1])])
        assert db.ann_cache_status("v", "e") is None
        manifest = db.persist_ann_index(table="v", column="e")
        assert db.ann_cache_status("v", "e") == {"source": "built", "refusal": None, "generation": 4}
    digest = manifest.pop("segment_b3")
    assert len(digest) == 32
    assert manifest.pop("content_fingerprint").hex().startswith("16213b5ef9a5ee5a")  # files hold it, so it never changes
    assert manifest == {"n": 2, "dim": 2, "metric_tag": 2, "chunk_count": 1}

    with vorlanedb.connect(path, key="pass") as db:
        assert db.query(nearest, [f32([1, 5])]).rows == [(2,)]
        assert db.ann_cache_status("v", "e") == {"source": "loaded", "segment_b3": digest, "generation": 0}
