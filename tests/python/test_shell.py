"""The shell without a terminal: arguments, pipes, scripts and dumps."""

import os
import pathlib
import re
import signal
import subprocess
import time
from typing import NamedTuple

import pytest
from shell_command import OPEN, PASSPHRASE, PATIENCE, connect, run, start

import vorlanedb

CSV = [*OPEN, "--mode", "csv", "--header", "off"]
NO_FILE = "No such file or directory (os error 2)"


@pytest.fixture
def folder(tmp_path):
    with connect(tmp_path / "n.db") as db:
        db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT)")
        db.execute("INSERT INTO t VALUES (1, '日本'), (2, 'a, \"b\"\nc'), (3, NULL)")
    return tmp_path


class Case(NamedTuple):
    """In what is expected, "…" stands for any text within a line."""

    arguments: list
    stdin: str = ""
    output: str = ""
    errors: str = ""
    code: int = 0
    files: dict = {}
    files_after: dict = {}


def refused(arguments, reason):
    return Case(arguments, errors=f"error: {reason}\nRun with --help for more information.\n", code=2)


CASES = {
    # Arguments.
    "version": Case(["-V"], output="vorlane 2.7.0\n"),
    "no database": Case(
        [], errors="Error: database path is required\nUsage: vorlanedb [OPTIONS] <DATABASE> [SQL]\n", code=1
    ),
    "no passphrase": Case(
        ["n.db", "SELECT 1"], errors="Error: passphrase required (use --passphrase in non-interactive mode)\n", code=1
    ),
    "wrong passphrase": Case(["n.db", "--passphrase=--x"], errors="Error opening database: …\n", code=1),
    "no file": Case(
        ["new.db", "--passphrase", PASSPHRASE],
        errors="Error opening database: …\na new database is made with --create\n",
        code=1,
    ),
    "damaged audit log": Case(
        [*OPEN, "SELECT 1"],
        errors="Error opening database: …\nthe audit log is damaged, … move all files aside …/n.db.vorlane-audit\n",
        code=1,
        files={"n.db.vorlane-audit": b""},
    ),
    "create": Case(["new.db", "--create", "--passphrase", "", "--mode=line", "SELECT 1 AS a"], output="a = 1\n"),
    "create twice": Case([*OPEN, "--create"], errors="Error creating database: …\n", code=1),
    "unknown mode": Case(
        [*OPEN, "--mode", "CSV"], errors="Error: unknown output mode 'CSV'. Use: box, table, csv, json, line\n", code=1
    ),
    "option for a passphrase": refused(["n.db", "--passphrase", "--create"], "--passphrase needs a value"),
    "missing value": refused(["n.db", "--passphrase"], "--passphrase needs a value"),
    "empty value": refused([*OPEN, "--null-value=", "SELECT 1"], "--null-value needs a value"),
    "misspelt option": refused(["n.db", f"--pasphrase={PASSPHRASE}"], "unexpected argument --pasphrase"),
    "unquoted passphrase": refused(["n.db", "SELECT 1", "--passphrase", "my", PASSPHRASE], "unexpected argument"),
    "no UTF-8": Case([b"\xff"], errors="error: an argument is not valid UTF-8\n", code=2),
    "empty null": Case([*CSV, "--null-value", "", "SELECT NULL, 1"], output=",1\n"),
    "start-up needs a terminal": Case([*CSV, "--cmd", "SELECT 1", "--init", "i"], files={"i": b"SELECT 2;"}),
    "another kind of file": Case(
        ["t.db", "--passphrase", "x"],
        errors="Error opening database: …\nthe file is no database of VorlaneDB, or its beginning is damaged\n",
        code=1,
        files={"t.db": b"SQLite format 3\0" * 100},
    ),
    "command as an argument": Case(
        [*OPEN, ".backup b.db"],
        errors="Error: parse error: …\ncommands are read from a pipe, as in: echo .tables | vorlanedb notes.db\n",
        code=1,
    ),
    "failing argument": Case([*OPEN, "SELECT * FROM u"], errors="Error: table 'u' not found\n", code=1),
    # Layouts.
    "box": Case(
        [*OPEN, "SELECT * FROM t"],
        output="""\
┌────┬────────┐
│ id ┆ name   │
╞════╪════════╡
│ 1  ┆ 日本   │
├╌╌╌╌┼╌╌╌╌╌╌╌╌┤
│ 2  ┆ a, "b" │
│    ┆ c      │
├╌╌╌╌┼╌╌╌╌╌╌╌╌┤
│ 3  ┆ NULL   │
└────┴────────┘
(3 rows)
""",
    ),
    "table": Case(
        [*OPEN, "--mode", "table", "--header", "no"],
        ".width 0 +5 9\n.width 1 x\nSELECT 1 AS a, 'one two 日本語です' AS b;\n.width\nSELECT id FROM t LIMIT 0;",
        """\
Error: 'x' is not a valid width
+---+-------+
| a | b     |
+===========+
| 1 | one   |
|   | two   |
|   | 日本  |
|   | 語で  |
|   | す    |
+---+-------+
(1 row)
Column widths reset.
+----+
| id |
+====+
+----+
(0 rows)
""",
        code=1,
    ),
    "csv": Case(
        CSV,
        ".headers on\n.nullvalue a,b\nSELECT * FROM t;\n.headers off\n"
        "SELECT 3.0, 1e21, -0.0, TRUE, x'00ab', '\x1b[2J', '[1, 2]'::json, ARRAY[1.0, 2.5];",
        'id,name\n1,日本\n2,"a, ""b""\nc"\n3,"a,b"\n'
        "3,1000000000000000000000,-0,true,X'00AB',\x1b[2J,\"[1, 2]\",\"{1.0,2.5}\"\n",
    ),
    "json": Case(
        [*OPEN, "--mode", "json"],
        "SELECT 1 AS x, X'0A' AS b, 1e16 AS x, '{\"z\":[],\"y\":1.50}'::json AS j, 'NaN'::real AS n;\n"
        "SELECT name FROM t WHERE id > 1;\nSELECT 1 WHERE FALSE;",
        """\
[
  {
    "b": {
      "$blob": "0A"
    },
    "j": {
      "y": 1.50,
      "z": []
    },
    "n": null,
    "x": 1e+16
  }
]
[
  {
    "name": "a, \\"b\\"\\nc"
  },
  {
    "name": null
  }
]
[]
""",
    ),
    "line": Case(
        [*OPEN, "--mode", "line", "SELECT * FROM t WHERE id <> 2"],
        output="  id = 1\nname = 日本\n\n  id = 3\nname = NULL\n",
    ),
    "long values": Case(
        CSV,
        "".join(f"SELECT id, '{'x' * n}' FROM t;\n" for n in (254, 255, 70_000)),
        "".join(f"{id},{'x' * n}\n" for n in (254, 255, 70_000) for id in (1, 2, 3)),
    ),
    "names of columns": Case(
        [*OPEN, "--mode", "csv"],
        "SELECT name AS n, u.id, id + 1 FROM T u LIMIT 1;\n"
        "CREATE TEMP TABLE p (a INT PRIMARY KEY);\nSELECT * FROM P;",
        "n,u.id,id + 1\n日本,1,2\na\n",
    ),
    "no rows before a failure": Case(
        CSV,
        "CREATE TABLE u (n INT PRIMARY KEY);\n"
        f"INSERT INTO u VALUES {', '.join(f'({n})' for n in range(2000))};\n"
        f"SELECT '{'x' * 99}', 1 / (1999 - n) FROM u;",
        errors="Error: division by zero\n",
        code=1,
    ),
    # Pipes.
    "a failure ends nothing": Case(
        CSV,
        "SELECT 1; SELECT 2;\n.open x.db\nSELECT\n.mode\n3\n.quit\nSELECT 4;",
        "Current mode: csv\n3\n",
        "Error: …multiple statements…\nError: .open is unavailable in piped input (x.db)\n",
        1,
    ),
    "a number is no command": Case(CSV, "\ufeffSELECT abs(1 -\n.5);\n.mode", "0.5\nCurrent mode: csv\n"),
    "settings": Case(
        CSV,
        ".HELP mode\n.help MODE\n.\n.mode BOX\n.timer ON\n.nullvalue\n.timer on x\n.changes on\nDELETE FROM t;\n",
        """\
.mode MODE  -- Set output mode (box/table/csv/json/line)
Unknown command: .MODE
Unknown command: .. Use .help for available commands.
Unknown mode: BOX. Use: box, table, csv, json, line
Usage: .timer on|off
Current null display: "NULL"
3 row(s) affected
Run Time: ….…s
""",
        code=1,
    ),
    "schema": Case(
        OPEN,
        "CREATE UNIQUE INDEX i ON t (id, lower(name));\nCREATE TEMP TABLE p (a INT PRIMARY KEY);\n"
        ".tables\n.schema T\n.indexes\n.schema u\nBEGIN;\n.open x.db",
        "t\nCREATE TABLE T (\n  id INTEGER NOT NULL,\n  name TEXT,\n  PRIMARY KEY (id)\n);\ni UNIQUE ON t (id)\n"
        "Error: table 'u' not found\nError: COMMIT or ROLLBACK first\n",
        code=1,
    ),
    "output": Case(
        CSV,
        ".output o x\n.output no/o\n.output n.db\n.output ./n.db.vorlane-keys\n.output n.db.vorlane-audit\n"
        "SELECT 1;\n.dump u\n.output /dev/full\nSELECT 2;\n.dump\n.output\nSELECT count(*) FROM t;",
        f"Output: o\nError opening output file: {NO_FILE}…\n"
        + "Error opening output file: … belongs to the database itself\n" * 3
        + "Output: /dev/full\nError writing dump: No space left on device (os error 28)\nOutput: stdout\n3\n",
        "Error writing output: No space left on device (os error 28)\n",
        1,
        files={"o": b"a longer text than the one that follows it" * 9},
        files_after={"o": b"1\nBEGIN TRANSACTION;\n-- Error: table 'u' not found\nCOMMIT;\n"},
    ),
    "dump": Case(
        OPEN,
        "CREATE UNIQUE INDEX i ON t (name, id);\n.dump",
        """\
BEGIN TRANSACTION;
CREATE TABLE t (
  id INTEGER NOT NULL,
  name TEXT,
  PRIMARY KEY (id)
);
CREATE UNIQUE INDEX i ON t (name, id);
INSERT INTO t (id, name) VALUES (1, '日本');
INSERT INTO t (id, name) VALUES (2, 'a, "b"
c');
INSERT INTO t (id, name) VALUES (3, NULL);
COMMIT;
""",
    ),
    "dump without": Case(
        OPEN,
        """\
CREATE VIEW v AS SELECT * FROM t;
CREATE VIEW "A; b" AS SELECT 1;
CREATE TABLE u (id INTEGER PRIMARY KEY, n INTEGER DEFAULT 1);
CREATE TEMP TABLE p (id INTEGER PRIMARY KEY);
CREATE TRIGGER of_t AFTER DELETE ON t BEGIN DELETE FROM u; END;
CREATE TRIGGER of_u AFTER DELETE OR UPDATE ON u BEGIN DELETE FROM t; END;
CREATE TRIGGER of_v INSTEAD OF DELETE ON v FOR EACH ROW BEGIN DELETE FROM t; END;
CREATE TRIGGER of_p AFTER DELETE ON p BEGIN DELETE FROM t; END;
DELETE FROM t;
.dump U
.dump v
.dump""",
        """\
BEGIN TRANSACTION;
-- Without: defaults
CREATE TABLE U (
  id INTEGER NOT NULL,
  n INTEGER,
  PRIMARY KEY (id)
);
COMMIT;
-- Without: trigger of_u
BEGIN TRANSACTION;
-- Error: table 'v' not found
COMMIT;
BEGIN TRANSACTION;
CREATE TABLE t (
  id INTEGER NOT NULL,
  name TEXT,
  PRIMARY KEY (id)
);
-- Without: defaults
CREATE TABLE u (
  id INTEGER NOT NULL,
  n INTEGER,
  PRIMARY KEY (id)
);
COMMIT;
-- Without: trigger of_t, trigger of_u, trigger of_v, view "a; b", view v
""",
        code=1,
    ),
    # Scripts.
    "read": Case(
        CSV,
        ".read a\n.read none\n.read .\n.read bad\n.read\n.read q\nSELECT 9;",
        f"""\
Error: table 'u' not found
Error: recursive .read detected: /…/a
Error: .open is unavailable inside .read (x.db)
1

Run Time: …s
Error: incomplete SQL at end of .read input
Error resolving file: {NO_FILE}
Error reading file: Is a directory (os error 21)
Error reading file: stream did not contain valid UTF-8
Usage: .read FILE
""",
        code=1,
        files={
            "a": b"\xef\xbb\xbfSELECT * FROM u;\r\n.read ./a\r\n.open x.db\n.timer on\nSELECT 1;\nSELECT 2",
            "bad": b"SELECT 3;\n\xff",
            "q": b".quit",
        },
    ),
    "cut off": Case(
        CSV,
        "BEGIN;\nCREATE TABLE w (id INTEGER PRIMARY KEY);",
        errors="Error: the input has ended before COMMIT, so the changes since BEGIN are undone\n",
        code=1,
    ),
    "read too deep": Case(
        OPEN,
        ".read 1",
        "Error: .read nesting exceeds 32 files\n",
        code=1,
        files={str(n): f".read {n + 1}".encode() for n in range(1, 34)},
    ),
    "dump into the script": Case(OPEN, ".read s", "Output: s\n", files={"s": b".output s\n.dump\n"}),
    # Looking after the file.
    "maintenance": Case(
        OPEN,
        ".stats\n.backup b.db\n.compact c.db\n.verify\n.upgrade\n.audit\n.audit Verify",
        """\
Tree depth:       …
Entry count:      …
Total pages:      …
High water mark:  …
Merkle root:      …
Backup created: b.db
Compacted to: c.db
Pages checked: …
No errors found.
Tables refreshed: …
Commit slots: sealed V1, header flag set
Audit log: already current (or disabled)
-- n.db.vorlane-audit --
[seq=   1] … Database created  …
[seq=   2] … Database closed
[seq=   3] … Database opened
[seq=   4] … Backup created  …b.db…
[seq=   5] … Compaction performed  …c.db…
Total: 5 entries
n.db.vorlane-audit: valid (5 entries)
Entries verified: 5
HMAC chain: valid
Header-count consistency: no mismatch observed (not an anti-rollback guarantee)
""",
    ),
    "maintenance refused": Case(
        OPEN,
        ".backup\n.compact n.db\n.audit verify now\n.rekey",
        "Usage: .backup PATH\nError: …\nUsage: .audit [verify]\nError: No such device or address (os error 6)\n",
        code=1,
    ),
}


def test_what_comes_out_of_a_closed_database_is_closed(folder):
    for database, mask, output in ((0o600, 0, 0o600), (0o640, 0o22, 0o640), (0o644, 0, 0o644), (0o664, 0o27, 0o640)):
        (folder / "n.db").chmod(database)
        usual = os.umask(mask)
        run(folder, OPEN, f".output {database}\n.dump")
        os.umask(usual)
        assert (folder / str(database)).stat().st_mode & 0o777 == output


def like(expected, text):
    """The expected text if the other one matches it, so that a comparison shows where they differ."""
    return expected if re.fullmatch(re.escape(expected).replace("…", ".*"), text) else text


@pytest.mark.parametrize("case", CASES.values(), ids=CASES)
def test_case(folder, case):
    for name, content in case.files.items():
        (folder / name).write_bytes(content)
    output, errors, code = run(folder, case.arguments, case.stdin)
    assert (like(case.output, output), like(case.errors, errors), code) == (case.output, case.errors, case.code)
    assert {name: (folder / name).read_bytes() for name in case.files_after} == case.files_after


def wait_for_line(process, line):
    process.stdin.write(f"{line}\n".encode())
    process.stdin.flush()
    return process.stdout.readline().decode()


def flip_byte(path, offset):
    with open(path, "r+b") as file:
        byte = os.pread(file.fileno(), 1, offset)[0]
        os.pwrite(file.fileno(), bytes([byte ^ 1]), offset)


def test_damage_is_reported(folder):
    with start(folder, CSV) as shell:
        assert wait_for_line(shell, "SELECT 1;") == "1\n"
        flip_byte(folder / "n.db.vorlane-audit", -1 + (folder / "n.db.vorlane-audit").stat().st_size)
        for offset in range(4096, 200_000, 4096):
            flip_byte(folder / "n.db", offset)
        output = shell.communicate(b".audit\n.audit verify\n.verify\n", PATIENCE)[0].decode()
    assert output.startswith(
        "Error verifying audit history: I/O error: audit generation 0 failed authentication\n"
        "n.db.vorlane-audit: BROKEN\n  chain break at sequence: 3\n  header declared 3, verified 2 before the break\n"
        "Entries verified: 2\nHMAC chain: BROKEN\n"
    )
    assert output.endswith(" of those mean the bytes on disk were altered, not merely unreadable.\n")
    assert shell.returncode == 1


HOSTILE = """
CREATE TABLE "limit" ("from" INTEGER PRIMARY KEY, "a""b" TEXT, "order" TEXT COLLATE NOCASE UNIQUE, "x
.quit" JSONB, v VECTOR(2), words TSVECTOR);
CREATE TABLE "x); DROP TABLE y; --" (span INTERVAL PRIMARY KEY, a INTEGER, b TEXT);
CREATE INDEX "on" ON "limit" USING FTS ("a""b") WITH (config = 'simple');
CREATE INDEX paths ON "limit" USING GIN ("x
.quit") WITH (ops = 'jsonb_path_ops');
CREATE INDEX near ON "limit" USING ANN (v) WITH (metric = 'cosine', filters = 'order');
CREATE UNIQUE INDEX partial ON "x); DROP TABLE y; --" (a) WHERE a > 5;
CREATE UNIQUE INDEX computed ON "x); DROP TABLE y; --" (a, lower(b));
CREATE TABLE "information_schema.tables" (id INTEGER PRIMARY KEY);
INSERT INTO "information_schema.tables" VALUES (1);
INSERT INTO "x); DROP TABLE y; --" VALUES ('1 day', 1, 'one'), ('2 days', 1, 'two'), ('3 days', 6, 'six');
INSERT INTO "limit" VALUES (0, 'the cats', 'Abc', '{"a":1}', '[1,2]'::VECTOR(2), TO_TSVECTOR('it''s cats'));
CREATE VIEW "it's
DROP TABLE ""limit"";
.output important.txt
/* $$" AS SELECT 1;
CREATE TRIGGER "
DELETE FROM ""limit"";" AFTER DELETE ON "limit" BEGIN DELETE FROM "x); DROP TABLE y; --"; END;
"""
TEXTS = ["a\n.output important.txt\nb", " x \r\n\n-- y;\r\n", "\\'; /* \0 $$", "long words " * 1000]
DUPLICATES = [
    """INSERT INTO "limit" ("from", "order") VALUES (99, 'aBC')""",
    """INSERT INTO "x); DROP TABLE y; --" VALUES ('24 hours', 0, '')""",
    """INSERT INTO "x); DROP TABLE y; --" VALUES ('9 days', 6, '')""",
    """INSERT INTO "x); DROP TABLE y; --" VALUES ('9 days', 1, 'ONE')""",
]
QUERIES = [
    'SELECT * FROM "limit"',
    'SELECT * FROM "x); DROP TABLE y; --"',
    """SELECT "from" FROM "limit" WHERE TO_TSVECTOR('simple', "a""b") @@ TO_TSQUERY('simple', 'the')""",
    """EXPLAIN SELECT "from" FROM "limit" WHERE "x\n.quit" @> '{"a":1}'::jsonb""",
]


@pytest.mark.parametrize("way", ["read", "pipe"])
def test_dump_gives_back_what_was_there(tmp_path, way):
    with connect(tmp_path / "n.db") as db:
        db.execute_script(HOSTILE)
        for number, text in enumerate(TEXTS, 1):
            db.execute('INSERT INTO "limit" ("from", "a""b") VALUES ($1, $2)', [number, text])
        answers = [db.query(sql).rows for sql in QUERIES]
    dump, errors, code = run(tmp_path, OPEN, ".dump")
    assert (errors, code) == ("", 0)

    place = tmp_path / "restored"
    place.mkdir()
    connect(place / "n.db").close()
    (place / "dump.sql").write_bytes(dump.encode())
    (place / "important.txt").write_text("keep")
    names = sorted(os.listdir(place))
    assert run(place, OPEN, ".read dump.sql" if way == "read" else dump) == ("", "", 0)
    assert (sorted(os.listdir(place)), (place / "important.txt").read_text()) == (names, "keep")

    comments = re.findall(r"^-- Without: .*\n", dump, re.MULTILINE)
    assert len(comments) == 2
    for comment in comments:
        dump = dump.replace(comment, "")
    assert run(place, OPEN, ".dump") == (dump, "", 0)
    with connect(place / "n.db") as db:
        assert [db.query(sql).rows for sql in QUERIES] == answers
        for sql in DUPLICATES:
            with pytest.raises(vorlanedb.IntegrityError):
                db.execute(sql)


def test_a_restored_table_gets_back_what_the_dump_lacks(tmp_path):
    """By the script in docs/shell.md."""
    document = (pathlib.Path(__file__).parents[2] / "docs/shell.md").read_text()
    script = re.search(r"```sql\n(.*?)```", document, re.DOTALL)[1]
    with connect(tmp_path / "n.db") as db:
        db.execute_script(re.search(r"CREATE TABLE.*?;", script, re.DOTALL)[0])
        db.execute("INSERT INTO note (id, parent, body) VALUES (1, 2, 'a'), (2, 2, NULL)")
    dump = run(tmp_path, OPEN, ".dump")[0]
    restored = ["new.db", "--passphrase", PASSPHRASE]
    assert run(tmp_path, [*restored, "--create"], dump) == ("", "", 0)

    with connect(tmp_path / "new.db") as db:
        with pytest.raises(vorlanedb.IntegrityError):
            db.execute_script(script.replace("DEFERRABLE INITIALLY DEFERRED", ""))
    assert "-- Without" not in run(tmp_path, restored, ".dump")[0]
    with connect(tmp_path / "new.db") as db:
        db.execute_script(script)
    assert run(tmp_path, restored, ".dump") == (dump.replace("__fk_note_0", "__fk_note_0_1"), "", 0)


@pytest.mark.parametrize("line, error", [(".dump", "dump"), ("SELECT 1;", "output")])
def test_closed_pipe_is_an_error(folder, line, error):
    reading, writing = os.pipe()
    os.close(reading)
    with start(folder, OPEN, stdout=writing) as shell:
        os.close(writing)
        errors = shell.communicate(line.encode(), PATIENCE)[1].decode()
    assert (errors, shell.returncode) == (f"Error writing {error}: Broken pipe (os error 32)\n", 1)


def test_output_never_lands_in_the_database(folder):
    """The first file that a program opens gets the number of a standard stream that is closed."""
    streams = dict.fromkeys(("stdin", "stdout", "stderr"))
    with start(folder, [*OPEN, "SELECT 1"], **streams, preexec_fn=lambda: os.closerange(0, 3)) as shell:
        assert shell.wait(PATIENCE) == 1
    assert run(folder, [*CSV, "SELECT 1"]) == ("1\n", "", 0)


@pytest.mark.parametrize(
    "command, other_end, answer",
    [(".read", "echo 'SELECT 1;' > fifo", "1\n"), (".output", "sleep 0.2; cat fifo", "Output: fifo\n")],
)
def test_a_named_pipe_is_waited_for_until_ctrl_c(folder, command, other_end, answer):
    os.mkfifo(folder / "fifo")
    with start(folder, CSV) as shell:
        with subprocess.Popen(["sh", "-c", other_end], cwd=folder):
            assert wait_for_line(shell, f"{command} fifo") == answer
            assert wait_for_line(shell, ".output") == "Output: stdout\n"
        assert wait_for_line(shell, f"SELECT 2;\n{command} fifo\nSELECT 3;") == "2\n"
        time.sleep(0.1)
        shell.send_signal(signal.SIGINT)
        assert shell.wait(PATIENCE) == 1
        assert b"3" not in shell.stdout.read()


def test_secrets_leave_the_list_of_processes(folder):
    for arguments in (OPEN, ["n.db", f"--passphrase={PASSPHRASE}"]):
        with start(folder, [*arguments, "--cmd", ".sync host:1 THEKEY"]) as shell:
            assert wait_for_line(shell, ".mode") == "Current mode: box\n"
            shown = pathlib.Path(f"/proc/{shell.pid}/cmdline").read_text()
        assert "--cmd" in shown and PASSPHRASE not in shown and "THEKEY" not in shown


def test_cli_main_leaves_the_process_as_it_was(folder, capfd):
    def handled_signals():
        return re.findall(r"Sig(?:Ign|Cgt).*", pathlib.Path("/proc/self/status").read_text())

    before = handled_signals()
    assert vorlanedb.cli_main(["x", str(folder / "n.db"), *CSV[1:], "SELECT 7"]) == 0
    assert (capfd.readouterr().out, handled_signals()) == ("7\n", before)
    assert vorlanedb.cli_main(argv=("x", "--help")) == 0
    assert "Usage: vorlanedb [OPTIONS]" in capfd.readouterr().out
    with pytest.raises(TypeError, match="Can't extract `str` to `Vec`"):
        vorlanedb.cli_main("x")


def test_a_lost_commit_is_told(folder):
    content = bytearray((folder / "n.db").read_bytes())
    content[32 + 240 * (content[20] & 1)] ^= 1  # in the slot in force
    (folder / "n.db").write_bytes(content)
    output, errors, code = run(folder, [*CSV, "SELECT COUNT(*) FROM t"])
    assert (output, code) == ("0\n", 0)
    assert errors.startswith("Warning: the record of the last commit in ")
