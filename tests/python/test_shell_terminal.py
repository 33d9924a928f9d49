"""The shell as somebody at a terminal sees it."""

import signal
import termios
import time

import pytest
from shell_command import OPEN, PASSPHRASE, PATIENCE, Terminal, connect, run

CSV = [*OPEN, "--mode", "csv", "--header", "off"]
LEFT, UP, HOME = "\x1b[D", "\x1b[A", "\x1b[H"


@pytest.fixture
def folder(tmp_path):
    with connect(tmp_path / "n.db") as db:
        db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, nickname TEXT, nickel REAL)")
    return tmp_path


@pytest.fixture
def shell(folder):
    with Terminal(folder, CSV, columns=40) as terminal:
        terminal.wait_for("vorlane>")
        yield terminal
        terminal.leave()


def cursor(shell):
    return shell.screen.cursor.y, shell.screen.cursor.x


def test_long_line_in_a_window_that_shrinks(shell):
    wide = "語" * 20
    shell.type(f"ELECT 'x{wide}e\u0301', 1;")
    shell.wait_for(f"vorlane> ELECT 'x{wide[:11]}", f"{wide[:9]}é', 1;")
    shell.type(HOME + "S")
    shell.wait_for(f"vorlane> SELECT 'x{wide[:11]}", f"{wide[:9]}é', 1;")
    assert cursor(shell) == (0, 10)
    assert [shell.screen.buffer[0][column].fg for column in (0, 9, 17)] == ["default", "blue", "green"]

    shell.type("\x05" + LEFT * 5 + "\x7f\x7f")
    shell.wait_until(lambda: cursor(shell) == (1, 16))
    shell.resize(20, 24)
    shell.wait_for("vorlane> SELECT 'x語", wide[:10], f"{wide[:8]}', 1", ";")
    assert (len(shell.lines()), cursor(shell)) == (4, (2, 16))
    shell.enter("")
    assert f"\nx{wide[:19]},1\r".encode() in shell.received

    shell.enter(".mode box")
    shell.enter(
        "SELECT 1, 'one two three four five';",
        *("┌───┬──────────────┐", "│ 1 ┆ one two      │", "│   ┆ three four   │", "│   ┆ five         │"),
        *("└───┴──────────────┘", "(1 row)"),
    )


def test_paste_of_a_thousand_lines(shell):
    script = "BEGIN;\r" + "".join(f"INSERT INTO t VALUES ({n}, '\t', 0);\r" for n in range(1000)) + "COMMIT;"
    shell.type(f"\x1b[200~{script}\x1b[201~")
    shell.wait_for("COMMIT;")
    assert len(shell.received) < 5000
    shell.enter("", "COMMIT;")
    shell.enter("SELECT count(*) FROM t WHERE length(nickname) = 1;", "1000")


def test_a_signal_gives_the_terminal_back(folder):
    with Terminal(folder, CSV) as shell:
        shell.wait_for("vorlane>")
        shell.process.terminate()
        assert shell.process.wait(PATIENCE) == -signal.SIGTERM
        assert termios.tcgetattr(shell.slave) == shell.mode_before


def test_completion(shell):
    shell.type("sel\t ni\t")
    shell.wait_for("vorlane> select nick")
    shell.type("\t")
    shell.wait_for("nickel    nickname", "vorlane> select nick")
    shell.type("\x03")
    shell.wait_for("vorlane>")
    shell.enter("CREATE TABLE u (zebra INT PRIMARY KEY);")
    shell.type("z\t")
    shell.wait_for("vorlane> zebra")
    shell.enter("\x15.TA\t", "t", "u")


def test_history_is_searched_and_keeps_no_secret(folder):
    with Terminal(folder, ["n.db", "--mode=line"]) as shell:
        shell.wait_for("Enter passphrase:")
        shell.enter(PASSPHRASE + "x\x7f")
        for line in ("SELECT 'first' AS a;", " SELECT 'private' AS a;", "SELECT 2 AS a;"):
            shell.enter(line)
        for line in ("SELECT", ".SYNC host:1 THEKEY", "listen THEKEY,", f".snyc to=host:1 {'A' * 43}=,"):
            shell.enter(line, prompt="   ...>")
        shell.type("\x03")
        shell.wait_for("vorlane>")
        for repeated, answer in (("new ", "Error: passphrases do not match"), ("new", "Passphrase changed successfully.")):
            shell.enter(".rekey", prompt="Current passphrase:")
            shell.enter(PASSPHRASE, prompt="New passphrase:")
            shell.enter("new", prompt="Confirm new passphrase:")
            shell.enter(repeated, answer)
        shell.leave()
        assert PASSPHRASE.encode() not in shell.received

    history = folder / ".local/share/vorlane/history"
    assert history.read_text() == "SELECT 'first' AS a;\nSELECT 2 AS a;\nSELECT\n.rekey\n"
    assert history.stat().st_mode & 0o777 == 0o600
    with Terminal(folder, ["n.db", "--mode=line", "--passphrase=new"]) as shell:
        shell.wait_for("vorlane>")
        shell.type("\x12AS\x12")
        shell.wait_for("(reverse-i-search)`AS': SELECT 'first' AS a;")
        shell.enter("", "vorlane> SELECT 'first' AS a;", "a = first")
        shell.enter(UP, "a = first", "vorlane> SELECT 'first' AS a;", "a = first")


def test_ctrl_c_ends_a_join_and_nothing_else(shell):
    shell.enter("BEGIN;", prompt="vorlane*>")
    shell.enter("INSERT INTO t (id) VALUES (1);", prompt="vorlane*>")
    doubling = "INSERT INTO t (id) SELECT id + (SELECT max(id) FROM t) FROM t;"
    shell.enter("\r".join([doubling] * 20) + "\rSELECT count(*) FROM t;", str(2**20), prompt="vorlane*>")

    def interrupt_join():
        shell.type("SELECT count(*) FROM t a JOIN t b ON a.id + b.id < 0;\r")
        shell.wait_until(lambda: shell.lines()[-1].endswith("< 0;"))
        time.sleep(0.5)
        begin = time.monotonic()
        shell.type("\x03")
        shell.wait_for("vorlane*>")
        assert shell.lines()[-2].endswith("cancelled")
        return time.monotonic() - begin

    assert any(interrupt_join() < 0.1 for _ in range(10))  # others use the machine too
    shell.enter("COMMIT;")
    shell.enter("SELECT count(*) FROM t;", str(2**20))


def test_stored_texts_do_not_steer_the_terminal(folder):
    with connect(folder / "n.db") as db:
        db.execute("INSERT INTO t VALUES (1, $1, 0)", ["a\t\x1b[2J\r\x9b"])
    with Terminal(folder, CSV) as shell:
        shell.wait_for("vorlane>")
        shell.enter("SELECT nickname FROM t;", r'"a\t\x1B[2J\r\u009B"')
        shell.enter("SELECT CAST(nickname AS REAL) FROM t;")
        assert rb"cannot cast 'a\t\x1B[2J\r\u009B'" in shell.received
        assert b"\x1b[1m\x1b[31mError:\x1b[39m\x1b[0m " in shell.received
        shell.enter(".mode table")
        shell.enter("SELECT nickname FROM t;", r"| a       \x1B[2J\r\u009B |", f"+{'-' * 25}+", "(1 row)")


def test_open(folder):
    connect(folder / "other.db").close()
    with Terminal(folder, [*CSV, "--cmd", "SELECT 'start'"]) as shell:

        def reopen(path, passphrase, *answer):
            shell.enter(f".open {path}", prompt="Enter passphrase:")
            shell.enter(passphrase, *answer)

        shell.wait_for("start", "vorlane>")
        shell.enter("CREATE TEMP TABLE p (a INT PRIMARY KEY);")
        for path in ("none.db", "other.db", "./n.db"):
            reopen(path, "wrong")
            assert f"Error opening {path}: " in shell.lines()[shell.lines().index(f"vorlane> .open {path}") + 2]
        shell.enter("SELECT count(*) FROM p;", "0")
        assert shell.lines().count("start") == 1

        reopen("./n.db", PASSPHRASE, "start")
        shell.enter("SELECT * FROM p;", "Error: table 'p' not found")
        reopen("other.db", PASSPHRASE, "start")
        shell.enter(".tables", "vorlane> .tables")
        assert run(folder, OPEN, ".tables") == ("t\n", "", 0)


SCRIPT = """\
.output results
.mode csv
-- It's a comment.
CREATE TABLE log (id INTEGER PRIMARY KEY);
CREATE TRIGGER noted AFTER DELETE ON t FOR EACH ROW BEGIN
  INSERT INTO log VALUES (OLD.id);
  INSERT INTO log VALUES (-OLD.id);
END;
INSERT INTO t VALUES (1, 'a\\', 0); -- first
INSERT INTO t VALUES (9, 'b

.quit
-- c;', 0);
DELETE FROM t -- old ones
WHERE id < 5;
/*
.quit
*/
SELECT nickname FROM t;
SELECT * FROM log;
"""


@pytest.mark.parametrize("way", ["typed", "piped", "read", "init"])
def test_a_script_means_the_same_everywhere(folder, way):
    (folder / "script").write_text(SCRIPT)
    if way in ("piped", "read"):
        assert run(folder, OPEN, SCRIPT if way == "piped" else ".read script") == ("Output: results\n", "", 0)
    else:
        with Terminal(folder, OPEN if way == "typed" else [*OPEN, "--init", "script"]) as shell:
            shell.wait_for("vorlane>")
            shell.enter((SCRIPT if way == "typed" else "") + ".output", "Output: stdout")
    said = "Output: results\n\n" if way == "init" else ""
    assert (folder / "results").read_text() == said + 'nickname\n"b\n\n.quit\n-- c;"\nid\n-1\n1\n'
