import pytest

import vorlanedb

# Key derivation would be most of the run with any other profile.
OPTIONS = vorlanedb.DatabaseOptions(argon2_profile="iot")


def open_database(folder):
    """A file that can hold encrypted regions."""
    return vorlanedb.connect(f"{folder}/ada.db", key="pass", region_keys=True, options=OPTIONS)


@pytest.fixture
def db():
    """A database in memory."""
    with vorlanedb.connect(key="pass", options=OPTIONS) as database:
        yield database


@pytest.fixture
def path(tmp_path):
    """A database file with one table, that nobody has open."""
    path = str(tmp_path / "file.db")
    with vorlanedb.connect(path, key="pass", options=OPTIONS) as database:
        database.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT)")
        database.execute("INSERT INTO t VALUES (1, 'one')")
    return path
