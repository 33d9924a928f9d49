"""The command `vorlanedb` beside the command `sqlite3`. Times are seconds, the start of the process included."""

import pathlib
import subprocess
import sys
import tempfile
import time

import vorlanedb

ROWS = int(sys.argv[1]) if len(sys.argv) > 1 else 1_000_000
DRAWN = f"SELECT * FROM t LIMIT {ROWS // 10};"


def write_script(path):
    with open(path, "w") as script:
        script.write("BEGIN;\nCREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, score REAL, note TEXT);\n")
        for n in range(ROWS):
            script.write(f"INSERT INTO t VALUES ({n}, 'name {n}', {n * 0.37}, 'the first line\nand line {n}');\n")
        script.write("COMMIT;\n")


def vorlane_command(path):
    if not path.exists():  # with a key derivation that takes next to no time
        vorlanedb.connect(str(path), key="pass", options=vorlanedb.DatabaseOptions(argon2_profile="iot")).close()
    return [sys.executable, "-m", "vorlanedb.shell", path, "--passphrase", "pass"]


def sqlite_command(path):
    return ["sqlite3", path]


def measure(command, text, output="/dev/null"):
    with open(output, "w") as file:
        begin = time.perf_counter()
        subprocess.run(command, input=text, text=True, stdout=file, check=True)
        return time.perf_counter() - begin


def run(command_for, folder, script):
    """Each measurement by its name."""
    folder.mkdir()
    command, dump = command_for(folder / "first.db"), folder / "dump.sql"
    measure(command, f".read {script}")
    yield "SELECT 1", measure(command, "SELECT 1;")
    yield ".dump", measure(command, ".dump", dump)
    yield ".read of the dump", measure(command_for(folder / "second.db"), f".read {dump}")
    yield "CSV", measure(command, ".mode csv\nSELECT * FROM t;")
    yield "JSON", measure(command, ".mode json\nSELECT * FROM t;")
    yield "a tenth, drawn", measure(command, f".mode box\n{DRAWN}")


with tempfile.TemporaryDirectory() as name:
    top = pathlib.Path(name)
    write_script(top / "script.sql")
    ours, theirs = (run(system, top / system.__name__, top / "script.sql") for system in (vorlane_command, sqlite_command))
    print(f"{f'{ROWS} rows':20} {'vorlanedb':>10} {'sqlite3':>10}")
    for (task, our_time), (_, their_time) in zip(ours, theirs):
        print(f"{task:20} {our_time:10.2f} {their_time:10.2f}")
