"""The engines that are compared. Each opens the database in a folder, with 256 MB of cache, and has

  run(sql)    runs a statement to its end, and makes no Python objects of its rows
  rows(sql)   gives the rows as tuples
  close()

Those that have a Python module also take parameters, in call(sql, parameters).
"""

import csv
import ctypes
import ctypes.util
import glob
import os
import pathlib
import re
import shutil
import sqlite3
import subprocess
import tempfile

CACHE_MB = 256


class TooSlow(Exception):
    """A peer has given a statement up."""


def parse_value(text):
    for kind in (int, float):
        try:
            return kind(text)
        except ValueError:
            pass
    return text or None


def with_wide_integers(sql):
    return re.sub(r"\bINTEGER\b", "BIGINT", sql)


class Ours:
    name = "ours"
    keeps_files = True

    @staticmethod
    def is_there():
        return True

    def __init__(self, folder):
        import vorlanedb  # in no other process, where it would count as memory

        options = vorlanedb.DatabaseOptions(argon2_profile="iot", cache_size=CACHE_MB * 1024 // 8)
        self.db = vorlanedb.connect(f"{folder}/data.db", key="pass", options=options)
        self.run = self.db.execute  # tuples are made when `rows` of the result is read
        self.close = self.db.close

    def call(self, sql, parameters):
        return self.db.query(sql, parameters).rows

    def rows(self, sql):
        return self.db.query(sql).rows

    def finish_loading(self):
        pass


class Sqlite:
    name = "SQLite"
    keeps_files = True

    @staticmethod
    def is_there():
        return True

    def __init__(self, folder):
        self.db = sqlite3.connect(f"{folder}/data.db", isolation_level=None)
        self.db.executescript(f"PRAGMA journal_mode = WAL; PRAGMA cache_size = -{CACHE_MB * 1024}")
        self.close = self.db.close

    def run(self, sql):
        # A script steps over its rows without looking at them, but would first commit.
        (self.db.execute if self.db.in_transaction else self.db.executescript)(sql)

    def call(self, sql, parameters):
        # Since Python 3.14, sqlite3 takes $1 for a name and wants a dict.
        return self.db.execute(sql.replace("$", "?"), parameters).fetchall()

    def rows(self, sql):
        return self.db.execute(sql).fetchall()

    def finish_loading(self):
        self.run("ANALYZE")


class DuckDb:
    name = "DuckDB"
    keeps_files = True

    @staticmethod
    def find_library():
        prefix = os.environ.get("DUCKDB_PREFIX", "/opt/duckdb")
        return next(iter(glob.glob(f"{prefix}/**/libduckdb.so", recursive=True)), None)

    @classmethod
    def is_there(cls):
        return cls.find_library() is not None

    def __init__(self, folder):
        self.library = ctypes.CDLL(self.find_library())
        self.library.duckdb_result_error.restype = ctypes.c_char_p
        self.database, self.connection = ctypes.c_void_p(), ctypes.c_void_p()
        if self.library.duckdb_open(f"{folder}/data.db".encode(), ctypes.byref(self.database)):
            raise RuntimeError(f"DuckDB cannot open its file in {folder}")
        self.library.duckdb_connect(self.database, ctypes.byref(self.connection))
        # Its only limit bounds the work of a query too, so it has none: all tables are smaller than the cache.
        self.run(f"SET integer_division = true; SET threads = {len(os.sched_getaffinity(0))}")

    def run(self, sql):
        result = (ctypes.c_uint64 * 16)()  # room for a duckdb_result
        try:
            if self.library.duckdb_query(self.connection, with_wide_integers(sql).encode(), result):
                raise RuntimeError(self.library.duckdb_result_error(result).decode())
        finally:
            self.library.duckdb_destroy_result(result)

    def rows(self, sql):
        with tempfile.TemporaryDirectory() as folder:
            self.run(f"COPY ({sql}) TO '{folder}/rows.csv' (HEADER false)")
            with open(f"{folder}/rows.csv", newline="") as file:
                return [tuple(map(parse_value, row or [""])) for row in csv.reader(file)]

    def finish_loading(self):
        self.run("CHECKPOINT")

    def close(self):
        self.library.duckdb_disconnect(ctypes.byref(self.connection))
        self.library.duckdb_close(ctypes.byref(self.database))


class Postgres:
    """A server of its own, in a temporary folder that its user can reach, and without a port."""

    name = "PostgreSQL"
    keeps_files = False
    SETTINGS = f"-c listen_addresses= -c shared_buffers={CACHE_MB}MB -c work_mem=64MB -c fsync=off -c jit=off"
    CANCELLED = b"57014"

    @staticmethod
    def find_programs():
        found = shutil.which("initdb") or max(glob.glob("/usr/lib/postgresql/*/bin/initdb"), default=None)
        return found and pathlib.Path(found).parent

    @classmethod
    def is_there(cls):
        return bool(cls.find_programs() and ctypes.util.find_library("pq"))

    def __init__(self, _folder):
        self.library = ctypes.CDLL(ctypes.util.find_library("pq"))
        for function in (self.library.PQconnectdb, self.library.PQexec):
            function.restype = ctypes.c_void_p
        for function in (self.library.PQgetvalue, self.library.PQerrorMessage, self.library.PQresultErrorField):
            function.restype = ctypes.c_char_p
        self.folder = tempfile.mkdtemp()
        self.user = "nobody" if os.geteuid() == 0 else None  # the server refuses root
        if self.user:
            shutil.chown(self.folder, self.user)
        self.control("initdb", "--no-sync", "--locale=C", "--auth=trust", "--username=bench")
        self.control("pg_ctl", "start", "-l", f"{self.folder}/log", "-o", f"-k {self.folder} {self.SETTINGS}")
        address = f"host={self.folder} user=bench dbname=postgres"
        self.connection = ctypes.c_void_p(self.library.PQconnectdb(address.encode()))

    def control(self, program, *arguments):
        command = [self.find_programs() / program, "-D", self.folder, *arguments]
        subprocess.run(command, user=self.user, cwd=self.folder, stdout=subprocess.DEVNULL, check=True)

    def execute(self, sql):
        result = ctypes.c_void_p(self.library.PQexec(self.connection, with_wide_integers(sql).encode()))
        if message := self.library.PQerrorMessage(self.connection):
            state = self.library.PQresultErrorField(result, ord("C"))
            self.library.PQclear(result)
            raise TooSlow() if state == self.CANCELLED else RuntimeError(message.decode())
        return result

    def run(self, sql):
        self.library.PQclear(self.execute(sql))

    def rows(self, sql):
        result = self.execute(sql)
        columns = range(self.library.PQnfields(result))
        rows = [
            tuple(parse_value(self.library.PQgetvalue(result, row, column).decode()) for column in columns)
            for row in range(self.library.PQntuples(result))
        ]
        self.library.PQclear(result)
        return rows

    def finish_loading(self):
        self.run("VACUUM ANALYZE")
        self.run("SET statement_timeout = '10s'")

    def close(self):
        self.library.PQfinish(self.connection)
        self.control("pg_ctl", "stop", "--mode=immediate")
        shutil.rmtree(self.folder)


ENGINES = {engine.name: engine for engine in (Ours, Sqlite, DuckDb, Postgres)}
