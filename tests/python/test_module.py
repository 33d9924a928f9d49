"""What a program finds in the module, as `help` and `dir` show it."""

import inspect

import pytest

import vorlanedb
from vorlanedb import CancelToken, Database, DatabaseOptions, QueryResult, VorlaneError

EXCEPTIONS = [
    "EncryptionError",
    "IntegrityError",
    "OperationalError",
    "ProgrammingError",
    "DataError",
    "NotSupportedError",
]

CLASSES = {
    CancelToken: ("()", "A one-shot cancellation flag", ["cancel", "check", "is_cancelled"]),
    Database: (
        None,
        "An open encrypted database",
        "execute query execute_script set_cancel tables in_transaction stats integrity_check backup compact "
        "verify_passphrase change_passphrase export_key_backup restore_key_from_backup verify_audit_log "
        "audit_log_path close __enter__ __exit__ is_closed".split(),
    ),
    QueryResult: (None, "Column names + rows from a query.", ["to_dicts", "columns", "rows"]),
    DatabaseOptions: (
        "(*, secure_delete=False, cache_size=None, sync_mode=None, kdf=None, pbkdf2_iterations=None, "
        "argon2_profile=None)",
        "Create-time security/durability knobs",
        [],
    ),
}


def test_names():
    classes = [c.__name__ for c in CLASSES]
    assert vorlanedb.__all__ == ["__version__", "VorlaneError", *EXCEPTIONS, "connect", *classes]
    assert vorlanedb.__version__ == "2.7.0"
    for name in EXCEPTIONS:
        exception = getattr(vorlanedb, name)
        assert exception.__bases__ == (VorlaneError,)
        assert (exception.__module__, exception.__name__) == ("vorlanedb", name)


@pytest.mark.parametrize("cls", CLASSES, ids=lambda cls: cls.__name__)
def test_class(cls):
    signature, doc, members = CLASSES[cls]
    assert cls.__text_signature__ == signature
    assert cls.__doc__.startswith(doc)
    slots = {"__doc__", "__module__", "__new__", "__repr__", "__len__"}
    assert [name for name in vars(cls) if name not in slots] == members
    if signature is None:
        for make in (cls, lambda: object.__new__(cls)):
            with pytest.raises(TypeError):
                make()
    else:
        assert isinstance(cls(), cls)
    with pytest.raises(TypeError):
        cls(1, 2)


def test_signatures():
    assert str(inspect.signature(vorlanedb.connect)) == (
        "(path=None, *, key, create=None, region_keys=False, options=None)"
    )
    assert str(inspect.signature(Database.query)) == "(self, /, sql, params=None)"
    assert vorlanedb.connect.__doc__.startswith("Open or create an encrypted database.")


# How calls are refused, and the parameter that the exception names.
REFUSED = [
    (lambda db: db.query(), TypeError, "query() missing required argument: 'sql'", None),
    (lambda db: db.query("", None, 3), TypeError, "query() takes at most 2 positional arguments (3 given)", None),
    (lambda db: db.query("", sql=""), TypeError, "query() got multiple values for argument 'sql'", None),
    (lambda db: db.query("", par=1), TypeError, "query() got an unexpected keyword argument 'par'", None),
    (lambda db: db.query(1), TypeError, "'int' object is not an instance of 'str'", "sql"),
    (lambda db: db.query(None), TypeError, "'None' is not an instance of 'str'", "sql"),
    (lambda db: db.query("\ud800"), UnicodeEncodeError, "surrogates not allowed", "sql"),
    (lambda db: db.query("", "ab"), TypeError, "Can't extract `str` to `Vec`", "params"),
    (lambda db: db.query("", {}), TypeError, "'dict' object is not an instance of 'Sequence'", "params"),
    (lambda db: db.integrity_check(1), TypeError, "'int' object is not an instance of 'bool'", "quiet"),
    (lambda db: db.set_cancel(1), TypeError, "'int' object is not an instance of 'CancelToken'", "token"),
    (lambda db: DatabaseOptions(cache_size="1"), TypeError, "cannot be interpreted as an integer", "cache_size"),
    (lambda db: DatabaseOptions(cache_size=-1), OverflowError, "negative", "cache_size"),
    (
        lambda db: DatabaseOptions(pbkdf2_iterations=2**32),
        OverflowError,
        "out of range integral type conversion attempted",
        "pbkdf2_iterations",
    ),
    (lambda db: DatabaseOptions(secure_delete=None), TypeError, "'None' is not an", "secure_delete"),
    (
        lambda db: DatabaseOptions(kdf="x", sync_mode="Fast"),
        ValueError,
        "unknown sync_mode 'fast' (full|normal|off)",
        None,
    ),
    (
        lambda db: DatabaseOptions(kdf="pbkdf2-hmac-sha256"),
        ValueError,
        "unknown kdf 'pbkdf2-hmac-sha256' (argon2id|pbkdf2)",
        None,
    ),
]


@pytest.mark.parametrize("call, exception, text, parameter", REFUSED)
def test_refused_arguments(db, call, exception, text, parameter):
    with pytest.raises(exception) as refusal:
        call(db)
    assert text in str(refusal.value)
    notes = [] if parameter is None else [f"while processing '{parameter}'"]
    assert getattr(refusal.value, "__notes__", []) == notes


def test_cancel_token():
    token = CancelToken()
    assert (token.is_cancelled, token.check(), repr(token)) == (False, None, "CancelToken(cancelled=false)")
    token.cancel()
    token.cancel()
    assert (token.is_cancelled, repr(token)) == (True, "CancelToken(cancelled=true)")
    with pytest.raises(InterruptedError, match="^operation interrupted$"):
        token.check()
