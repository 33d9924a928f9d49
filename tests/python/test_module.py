"""What a program finds in the module: everything that the stub for type checkers promises, and no more."""

import ast
import inspect
import pathlib
import runpy
import subprocess
import sys

import pytest

import vorlanedb
from vorlanedb import CancelToken, DatabaseOptions

STUB = ast.parse(pathlib.Path(vorlanedb.__file__).with_name("_core.pyi").read_text())
CLASSES = [node for node in STUB.body if isinstance(node, ast.ClassDef) and not node.name.startswith("_")]
SLOTS = {"__doc__", "__module__", "__new__", "__repr__", "__init__", "__len__", "__weakref__"}


def signature(function):
    """The signature of a function in the stub, without types."""
    arguments = function.args
    for argument in arguments.args + arguments.kwonlyargs:
        argument.annotation = None
    return f"({ast.unparse(arguments)})".replace("(self", "($self")


def functions(node):
    return {member.name: member for member in node.body if isinstance(member, ast.FunctionDef)}


def test_names():
    assert vorlanedb.__version__ == "2.7.0"
    promised = ["__version__", *functions(STUB), *(node.name for node in CLASSES)]
    listed = next(ast.literal_eval(node.value) for node in STUB.body if isinstance(node, ast.Assign))
    assert sorted(vorlanedb.__all__) == sorted(promised) == sorted(listed)
    assert vorlanedb.connect.__text_signature__ == signature(functions(STUB)["connect"])
    assert vorlanedb.connect.__doc__.startswith("Open or create an encrypted database.")


@pytest.mark.parametrize("node", CLASSES, ids=lambda node: node.name)
def test_class(node):
    cls = getattr(vorlanedb, node.name)
    members = functions(node)
    assert cls.__doc__ and inspect.getdoc(cls) == ast.get_docstring(node)
    assert [name for name in vars(cls) if name not in SLOTS] == [name for name in members if name not in SLOTS]
    for name, member in members.items():
        if callable(getattr(cls, name)) and name not in SLOTS:
            method = getattr(cls, name)
            assert method.__text_signature__ == signature(member)
            assert name.startswith("_") or method.__doc__ and inspect.getdoc(method) == ast.get_docstring(member)

    if issubclass(cls, Exception):
        assert [base.__name__ for base in cls.__bases__] == [ast.unparse(base) for base in node.bases]
        assert cls.__module__ == "vorlanedb"
    elif "__init__" in members:
        assert cls.__text_signature__ == signature(members["__init__"]).replace("$self, ", "").replace("$self", "")
        parameters = members["__init__"].args
        if len(parameters.args) == 1 + len(parameters.defaults):
            assert isinstance(cls(), cls)
    else:
        for make in (cls, lambda: object.__new__(cls)):
            with pytest.raises(TypeError):
                make()


def test_types(tmp_path):
    """A program with annotations runs, and mypy finds the mistakes that are marked in it, and no others."""
    program = pathlib.Path(__file__).with_name("typed_program.py")
    runpy.run_path(str(program))
    command = [sys.executable, "-m", "mypy", "--strict", "--cache-dir", tmp_path, program]
    checked = subprocess.run(command, capture_output=True, text=True)
    assert checked.returncode == 0, checked.stdout + checked.stderr


# How calls are refused, and the parameter that the exception names.
REFUSED = [
    (lambda db: db.query(), TypeError, "query() missing required argument: 'sql'", None),
    (lambda db: db.query("", None, 3), TypeError, "query() takes at most 2 positional arguments (3 given)", None),
    (lambda db: db.query("", sql=""), TypeError, "query() got multiple values for argument 'sql'", None),
    (lambda db: db.query("", par=1), TypeError, "query() got an unexpected keyword argument 'par'", None),
    (lambda db: db.query(1), TypeError, "'int' object is not an instance of 'str'", "sql"),
    (lambda db: db.query(None), TypeError, "'None' is not an instance of 'str'", "sql"),
    (lambda db: db.query("\ud800"), UnicodeEncodeError, "surrogates not allowed", "sql"),
    (lambda db: db.query("", "ab"), TypeError, "parameters are a list, as in ['x']", "params"),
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


def test_two_interpreters():
    """Web servers make one for each application, and serve several of them with one thread."""
    application = """
import sys, types, vorlanedb

def embed(texts, token):
    import sys as found
    assert found is sys  # each interpreter has its own modules
    return [[1]] * len(texts)

with vorlanedb.connect(key="pass", options=vorlanedb.DatabaseOptions(argon2_profile="iot")) as db:
    memory = db.memory()  # stays open until the interpreter ends
    memory.create_region("notes", types.SimpleNamespace(dim=1, metric="l2", model_id="m", embed_with_cancel=embed))
    memory.remember("notes", {"kind": "fact", "payload": {}, "text": "cats purr"})
print(db)
"""
    program = f"""
try:
    import _interpreters as interpreters
    second = interpreters.create("legacy")
except ImportError:  # before Python 3.13
    import _xxsubinterpreters as interpreters
    second = interpreters.create(isolated=False)
exec({application!r}, dict())
interpreters.run_string(second, {application!r})
interpreters.destroy(second)
"""
    ended = subprocess.run([sys.executable, "-c", program], capture_output=True, text=True, timeout=60)
    assert (ended.stdout, ended.stderr, ended.returncode) == ("Database(closed)\n" * 2, "", 0)
