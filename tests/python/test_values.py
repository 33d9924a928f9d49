"""Values on their way from Python to SQL and back."""

import datetime
import decimal
import json
import math
from datetime import date, time, timedelta, timezone

import numpy
import pytest

import vorlanedb

# A column's type, a value of it in SQL and as a parameter, and what comes back.
TYPES = [
    ("INTEGER", "-5", -5, -5),
    ("REAL", "0.5", 0.5, 0.5),
    ("TEXT", "'Grüße 😀'", "Grüße 😀", "Grüße 😀"),
    ("BLOB", "CAST('ab' AS BLOB)", b"ab", b"ab"),
    ("BOOLEAN", "TRUE", True, True),
    ("TIME", "'23:59:59.999999'", time(23, 59, 59, 999999), time(23, 59, 59, 999999)),
    ("DATE", "'0001-01-01'", date(1, 1, 1), date(1, 1, 1)),
    (
        "TIMESTAMP",
        "'1969-12-31 23:59:59.999999'",
        datetime.datetime(1969, 12, 31, 23, 59, 59, 999999),
        datetime.datetime(1969, 12, 31, 23, 59, 59, 999999),
    ),
    ("INTERVAL", "'1 month 2 days 3 microseconds'", None, {"months": 1, "days": 2, "micros": 3}),
    ("JSON", """'{"b": [1, 2.5], "a": null}'""", {"b": [1, 2.5], "a": None}, {"a": None, "b": [1, 2.5]}),
    ("JSONB", """'{"b": [1, 2.5], "a": null}'""", {"b": [1, 2.5], "a": None}, {"a": None, "b": [1, 2.5]}),
    ("VECTOR(3)", "CAST('[1, 2.5, -3]' AS VECTOR(3))", numpy.array([1, 2.5, -3], "f"), [1.0, 2.5, -3.0]),
]


@pytest.mark.parametrize("column, literal, parameter, expected", TYPES, ids=[row[0] for row in TYPES])
def test_column(db, column, literal, parameter, expected):
    db.execute(f"CREATE TABLE t (id INTEGER PRIMARY KEY, v {column})")
    db.execute(f"INSERT INTO t VALUES (0, NULL), (1, {literal})")
    rows = [(None,), (expected,)]
    if parameter is not None:
        db.execute("INSERT INTO t VALUES (2, $1)", [parameter])
        rows.append((expected,))
    found = db.query("SELECT v FROM t ORDER BY id").rows
    assert found == rows
    assert [type(row[0]) for row in found] == [type(row[0]) for row in rows]
    if isinstance(expected, dict):
        assert list(found[1][0]) == list(expected)


@pytest.mark.parametrize(
    "sql, expected",
    [
        ("TIME '24:00:00'", "24:00:00"),
        ("DATE 'infinity'", "infinity"),
        ("DATE '0001-12-31 BC'", "0001-12-31 BC"),
        ("DATE '9999-12-31'", date(9999, 12, 31)),
        ("DATE '9999-12-31' + 1", "10000-01-01"),
        ("TIMESTAMP '-infinity'", "-infinity"),
        ("CAST('null' AS JSON)", None),
        ("ARRAY[1, ARRAY[2.5, 'x'], NULL]", [1, [2.5, "x"], None]),
        ("to_tsvector('b')", b"\x00\x01\x00\x00\x00\x01\x00b\x01\x00\x01\x00"),
    ],
)
def test_expressions(db, sql, expected):
    assert db.query(f"SELECT {sql}").rows == [(expected,)]


class Index:
    def __index__(self):
        return 7


class Broken:
    def __index__(self):
        raise RuntimeError

    def __float__(self):
        return 0.25


class Text(str):
    pass


AWARE = datetime.datetime(2024, 5, 1, 12, tzinfo=timezone(timedelta(hours=2)))


@pytest.mark.parametrize(
    "parameter, expected",
    [
        (2**63 - 1, 2**63 - 1),
        (Index(), 7),
        (Broken(), 0.25),
        (Text("x"), "x"),
        (b"\x00\xff", b"\x00\xff"),
        ([1, [2.5, "x"], None], [1, [2.5, "x"], None]),
        (numpy.int64(-3), -3),
        (numpy.float32(0.5), 0.5),
        (numpy.bool_(True), True),
        (numpy.array([1.5]), 1.5),
        (numpy.array([], "f"), []),
        (numpy.arange(4, dtype="f")[::4], [0.0]),
        (AWARE, datetime.datetime(2024, 5, 1, 10)),
        (AWARE.astimezone(timezone(timedelta(hours=-5))), datetime.datetime(2024, 5, 1, 10)),
        (time(12, tzinfo=timezone.utc), time(12)),
    ],
    ids=repr,
)
def test_other_objects(db, parameter, expected):
    ((found,),) = db.query("SELECT $1", [parameter]).rows
    assert (found, type(found)) == (expected, type(expected))


def test_nan(db):
    assert math.isnan(db.query("SELECT $1", [math.nan]).rows[0][0])


UNSUPPORTED = (
    "unsupported SQL parameter type (use None/bool/int/float/str/bytes/datetime/date/time/list/dict)"
)
nested = []
nested.append(nested)


@pytest.mark.parametrize(
    "parameter, exception, text",
    [
        (2**63, OverflowError, "integer parameter out of range for a 64-bit INTEGER column"),
        ([1, [2**63]], OverflowError, "integer parameter out of range for a 64-bit INTEGER column"),
        ("\ud800", ValueError, r"'utf-8' codec can't encode character '\ud800' in position 0: surrogates not allowed"),
        ((1, 2), ValueError, UNSUPPORTED),
        (numpy.array([1.5, 2.5]), ValueError, UNSUPPORTED + "; from Python, a vector is np.asarray(x, np.float32)"),
        (numpy.arange(4, dtype="f")[::2], ValueError, "vector parameter must be C-contiguous"),
        (numpy.array([math.inf], "f"), ValueError, "vector parameter contains non-finite values (NaN or inf)"),
        ({"x": {1}}, TypeError, "Object of type set is not JSON serializable"),
        ({"x": math.nan}, vorlanedb.DataError, "expected value at line 1 column 7"),
        (nested, RecursionError, " while converting a list parameter"),
    ],
    ids=lambda value: type(value).__name__,
)
def test_refused_parameters(db, parameter, exception, text):
    with pytest.raises(exception) as refusal:
        db.query("SELECT $1", [parameter])
    assert str(refusal.value).endswith(text)


def test_a_list_is_no_document(db):
    db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY, tags JSONB)")
    insert = "INSERT INTO note VALUES (1, $1) RETURNING tags"
    with pytest.raises(vorlanedb.DataError, match=r"for column 'tags'; from Python, a list is json.dumps\(x\)$"):
        db.execute(insert, [["shop"]])
    assert db.query(insert, [json.dumps(["shop"])]).rows == [(["shop"],)]


def test_numbers_in_documents(db):
    text = f"[-0, -0.0, 1E2, 1e400, {2**64}, {'9' * 5000}]"
    ((found,),) = db.query("SELECT CAST($1 AS JSON)", [text]).rows
    assert repr(found) == repr([0, -0.0, 100.0, math.inf, 2**64, decimal.Decimal("9" * 5000)])


def test_json_keeps_its_text(db):
    sql = "SELECT CAST($1 AS TEXT)"
    assert db.query(sql, [{"b": True, "a": 1}]).rows == [('{"b": true, "a": 1}',)]


def test_parameters_from_any_sequence(db):
    for sequence in ([97, 98], (97, 98), range(97, 99), b"ab", numpy.array([97, 98])):
        assert db.query("SELECT $1, $2", sequence).rows == [(97, 98)]


def test_result(db):
    result = db.query("SELECT 1 AS a, 2 AS a, 'x' AS \"say \"\"hi\"\"\"")
    assert result.columns == ["a", "a", 'say "hi"']
    assert result.rows == [(1, 2, "x")]
    assert result.to_dicts() == [{"a": 2, 'say "hi"': "x"}]
    assert repr(result) == r'QueryResult(columns=["a", "a", "say \"hi\""], rows=1)'
    assert len(result) == 1
    assert not db.query("SELECT 1 WHERE FALSE")
