"""Who may open a database, how often, and from where."""

import multiprocessing
import os
import pathlib
import re
import shutil
import subprocess
import sys
import threading
import warnings

import pytest

import vorlanedb
from conftest import OPTIONS
from vorlanedb import EncryptionError, OperationalError, ProgrammingError, connect


def outcome_of(work):
    """The result of work, or the exception that ended it."""
    try:
        return work()
    except Exception as error:
        return error


def in_thread(work):
    outcome = []
    thread = threading.Thread(target=lambda: outcome.append(outcome_of(work)))
    thread.start()
    thread.join()
    return outcome.pop()


def in_forked_child(work):
    fork = multiprocessing.get_context("fork")
    outcome = fork.Queue()
    child = fork.Process(target=lambda: outcome.put(outcome_of(work)))
    child.start()
    result = outcome.get(timeout=60)
    child.join()
    return result


def test_create_and_open(path, tmp_path):
    new = str(tmp_path / "new.db")
    with pytest.raises(OperationalError):
        connect(new, key="pass", create=False)
    connect(new, key="pass", create=True, options=OPTIONS).close()
    with pytest.raises(OperationalError):
        connect(new, key="pass", create=True)
    with pytest.raises(EncryptionError, match="^incorrect passphrase or wrong key file"):
        connect(path, key="wrong")
    with connect(path, key="pass") as db:
        assert db.query("SELECT * FROM t").rows == [(1, "one")]


@pytest.mark.parametrize("path", [None, "", ":memory:"])
def test_each_database_in_memory_is_its_own(path):
    with connect(path, key="pass", options=OPTIONS) as first, connect(path, key="pass", options=OPTIONS) as second:
        first.execute("CREATE TABLE t (id INTEGER PRIMARY KEY)")
        assert (first.tables(), second.tables()) == (["t"], [])
        assert first.audit_log_path() is None


def test_second_handle_shares_the_session(path, tmp_path):
    (tmp_path / "link.db").symlink_to(path)
    first = connect(path, key="pass")
    second = connect(str(tmp_path / "link.db"), key="pass")
    first.execute("BEGIN")
    first.execute("INSERT INTO t VALUES (2, 'two')")
    assert second.in_transaction()
    assert second.query("SELECT count(*) FROM t").rows == [(2,)]
    second.close()
    assert first.in_transaction()


@pytest.mark.parametrize(
    "end",
    [
        lambda handles: handles[0].close(),
        lambda handles: handles.clear(),
        lambda handles: in_thread(handles[0].close),
        lambda handles: in_thread(handles.clear),
    ],
    ids=["closed", "dropped", "closed by another thread", "dropped by another thread"],
)
def test_a_transaction_ends_with_the_handle_that_began_it(path, end):
    db = connect(path, key="pass")
    for id, script in [
        (2, "BEGIN; DELETE FROM t"),
        (3, "BEGIN READ ONLY"),
        (4, "BEGIN; DELETE FROM t; SELECT 1 / 0"),
        (5, "BEGIN; COMMIT; BEGIN; DELETE FROM t"),
    ]:
        handles = [connect(path, key="pass")]
        try:
            handles[0].execute_script(script)
        except vorlanedb.DataError:
            pass
        end(handles)
        db.execute("INSERT INTO t VALUES ($1, 'stored')", [id])

    # It may be another one than the handle found.
    db.execute("BEGIN")
    handles = [connect(path, key="pass")]
    handles[0].execute_script("COMMIT; BEGIN; DELETE FROM t")
    db.close()
    db = connect(path, key="pass")
    assert db.in_transaction()
    end(handles)
    assert not db.in_transaction()
    assert db.query("SELECT id FROM t").rows == [(1,), (2,), (3,), (4,), (5,)]
    db.close()


def test_who_writes_into_the_transaction_of_another_handle_is_told(path):
    first, second = connect(path, key="pass"), connect(path, key="pass")
    first.execute("BEGIN")
    with warnings.catch_warnings():
        warnings.simplefilter("error")  # the change has been made all the same
        for script, is_told in [
            ("INSERT INTO t VALUES (2, 'two')", True),
            ("UPDATE t SET name = 'zwei' WHERE id = 2 RETURNING id", True),
            ("CREATE TABLE u (id INTEGER PRIMARY KEY)", True),
            ("INSERT INTO u VALUES (1); SELECT 1 / 0", True),
            ("SELECT * FROM t", False),
            ("UPDATE t SET name = 'none' WHERE id = 7; DELETE FROM t WHERE id = 7", False),
            ("INSERT INTO t VALUES (2, 'two') ON CONFLICT DO NOTHING", False),
            ("SAVEPOINT s; INSERT INTO u VALUES (2); ROLLBACK TO s", False),
            ("INSERT INTO u VALUES (3); COMMIT; INSERT INTO u VALUES (4); BEGIN; INSERT INTO u VALUES (5)", False),
        ]:
            for call in [second.execute_script] + [second.execute, second.query] * (";" not in script):
                try:
                    call(script)
                    assert not is_told, script
                except RuntimeWarning as warning:
                    assert is_told and "the change was made" in str(warning), script
                    break
        assert first.query("SELECT name, u.id FROM t, u WHERE t.id = 2").rows == [("zwei", id) for id in (1, 3, 4, 5)]
        with pytest.raises(RuntimeWarning):
            first.execute("DELETE FROM u")
    first.close()
    second.close()


def test_each_transaction_of_another_handle_is_told(path):
    with connect(path, key="pass") as db, warnings.catch_warnings(record=True) as told:
        warnings.simplefilter("default")  # once for each line and text
        for _ in range(2):
            with connect(path, key="pass") as other:
                other.execute("BEGIN")
                for id in (2, 3):
                    db.execute("INSERT INTO t VALUES ($1, 'lost')", [id])
    assert len(told) == 2


def test_a_link_leads_to_the_files_beside_the_database(path, tmp_path):
    link, backup = tmp_path / "link.db", str(tmp_path / "backup")
    link.symlink_to(path)
    with connect(str(link), key="pass") as db:
        assert db.audit_log_path() == path + ".vorlane-audit"
        db.export_key_backup("pass", "backup", backup)
    vorlanedb.Database.restore_key_from_backup(backup, "backup", "new", str(link))
    connect(path, key="new").close()


def test_a_deleted_working_directory(path, tmp_path, monkeypatch):
    (tmp_path / "gone").mkdir()
    monkeypatch.chdir(tmp_path / "gone")
    (tmp_path / "gone").rmdir()
    for name in ("new.db", "../file.db"):
        with pytest.raises(OperationalError, match=f"No such file or directory .*: {name}$"):
            connect(name, key="pass", options=OPTIONS)


def test_a_cache_takes_what_it_needs(path):
    for size in (2**31, 2**63, 2**64 - 1):
        with connect(path, key="pass", options=vorlanedb.DatabaseOptions(cache_size=size)) as db:
            assert db.query("SELECT * FROM t").rows == [(1, "one")]


def test_a_file_that_was_replaced_is_not_the_open_one(path):
    with connect(path, key="pass") as db:
        db.backup(path + ".copy")
        os.replace(path + ".copy", path)
        with pytest.raises(OperationalError, match="was replaced by another file while this process holds it open"):
            connect(path, key="pass")
    connect(path, key="pass").close()


@pytest.mark.parametrize("restore", [shutil.copyfile, os.replace])
def test_a_restored_backup_is_not_written_to_by_those_who_knew_the_old_file(path, restore):
    with connect(path, key="pass") as db:
        db.backup(path + ".copy")
        db.execute("INSERT INTO t VALUES (2, 'two')")
        restore(path + ".copy", path)
        with pytest.raises(OperationalError, match="file was changed, moved or replaced while it was open"):
            db.execute("INSERT INTO t VALUES (3, 'three')")
    with connect(path, key="pass") as db:
        assert db.query("SELECT * FROM t").rows == [(1, "one")]
        assert db.integrity_check()["ok"]


def test_what_a_replaced_file_had_is_saved_as_the_errors_say(path):
    with connect(path, key="pass") as db:
        db.backup(path + ".copy")
        db.execute("INSERT INTO t VALUES (2, 'two')")
        os.replace(path + ".copy", path)
        for _ in range(2):  # each in its own words
            with pytest.raises(OperationalError) as error:
                db.execute("INSERT INTO t VALUES (3, 'three')")
            assert "save what a backup" in "\n".join([str(error.value), *error.value.__notes__])
        db.backup(path + ".saved")
    with connect(path + ".saved", key="pass") as db:
        assert db.query("SELECT * FROM t").rows == [(1, "one"), (2, "two")]


def test_who_has_moved_the_key_file_of_an_open_database_is_told_to_put_it_back(path):
    keys = path + ".vorlane-keys"
    with connect(path, key="pass") as db:
        os.rename(keys, path + ".moved")
        with pytest.raises(OperationalError) as error:
            db.backup(path + ".copy")
        assert "put the key file back" in error.value.__notes__[0]
        os.rename(path + ".moved", keys)
        db.backup(path + ".copy")


@pytest.mark.parametrize("moves_old_files_aside", [True, False])
def test_a_backup_is_restored_where_the_program_has_run_once(path, tmp_path, moves_old_files_aside):
    """By copying its files. Whoever leaves the old ones there is told what lies in the way."""
    place, aside = str(tmp_path / "notes.db"), tmp_path / "aside"
    aside.mkdir()
    with connect(path, key="pass") as db:
        db.backup(str(tmp_path / "copy.db"))
        db.export_key_backup("pass", "escrow", str(tmp_path / "escrow"))
    with connect(place, key="other", region_keys=True, options=OPTIONS) as db:
        db.memory().create_encrypted_region("diary", vorlanedb.MockEmbedder(8))
        db.memory().remember("diary", {"kind": "fact", "text": "a secret"})

    if moves_old_files_aside:
        for file in tmp_path.glob("notes.db*"):
            file.rename(aside / file.name)
    for file in tmp_path.glob("copy.db*"):
        shutil.copyfile(file, place + file.name.removeprefix("copy.db"))

    def open_restored():
        with connect(place, key="pass", region_keys=True) as db:
            db.memory()
            return db.query("SELECT * FROM t").rows

    def restore_key():
        vorlanedb.Database.restore_key_from_backup(str(tmp_path / "escrow"), "escrow", "pass", place)

    if not moves_old_files_aside:
        for end, calls in [
            ("audit", [open_restored, restore_key]),
            ("regions", [open_restored]),
            ("atomkeys", [open_restored]),
        ]:
            in_the_way = pathlib.Path(f"{place}.vorlane-{end}")
            for call in calls:
                with pytest.raises(vorlanedb.VorlaneError) as refusal:
                    call()
                [note] = refusal.value.__notes__
                assert str(in_the_way) in note and "aside" in note
            in_the_way.rename(aside / in_the_way.name)
    assert open_restored() == [(1, "one")]


def test_errors_say_what_lies_at_the_path(path, tmp_path):
    link = tmp_path / "link.db"
    link.symlink_to("nowhere")
    with pytest.raises(OperationalError, match=f"No such file or directory .*: {link}$"):
        connect(str(link), key="pass")

    with connect(path, key="pass") as db:
        db.backup(path + ".copy")
        db.execute("INSERT INTO t VALUES (2, $1)", ["x" * 3_000_000])
    for half_copied, length in [(path, 2_000_000), (path + ".copy", 20_000)]:
        os.truncate(half_copied, length)
        with pytest.raises(OperationalError) as error, connect(half_copied, key="pass") as db:
            db.query("SELECT * FROM t")
        assert "cut short" in error.value.__notes__[0]


def test_a_wrong_key_file_is_named_with_the_right_one(path, tmp_path):
    key_file, other = pathlib.Path(path + ".vorlane-keys"), str(tmp_path / "other.db")
    connect(other, key="pass", options=OPTIONS).close()
    with connect(path, key="pass") as db:
        db.backup(path + ".copy")
        db.export_key_backup("pass", "escrow", str(tmp_path / "escrow"))
    for wrong, text in [
        (pathlib.Path(other + ".vorlane-keys").read_bytes(), "key file does not match data file"),
        (b"x" * 172, "invalid key file magic"),
        (b"", "has incorrect size"),
        (None, "No such file or directory"),
    ]:
        key_file.unlink() if wrong is None else key_file.write_bytes(wrong)
        with pytest.raises(vorlanedb.VorlaneError, match=text) as error:
            connect(path, key="pass")
        [note] = error.value.__notes__
        assert str(key_file) in note and "aside" in note and "backup" in note
    vorlanedb.Database.restore_key_from_backup(str(tmp_path / "escrow"), "escrow", "new", path)
    connect(path, key="new").close()
    shutil.copyfile(path + ".copy.vorlane-keys", key_file)
    connect(path, key="pass").close()


def test_who_has_lost_a_passphrase_or_a_page_is_told_what_helps(path):
    with connect(path, key="pass") as db:
        db.backup(path + ".copy")
        db.change_passphrase("pass", "new")
    with pytest.raises(EncryptionError) as error:
        connect(path, key="forgotten")
    [note] = error.value.__notes__
    assert names_a_section(note)
    shutil.copyfile(path + ".copy.vorlane-keys", path + ".vorlane-keys")
    with connect(path, key="pass") as db:
        assert db.query("SELECT * FROM t").rows == [(1, "one")]

    header_size = 512
    pages = os.path.getsize(path) - header_size
    with open(path, "r+b") as file:
        file.seek(header_size)
        file.write(b"x" * pages)
    with pytest.raises(vorlanedb.IntegrityError) as error:
        connect(path, key="pass")
    [note] = error.value.__notes__
    assert names_a_section(note)


def test_a_right_key_file_is_left_alone_where_memory_is_short(tmp_path):
    program = f"""
import resource, vorlanedb
options = vorlanedb.DatabaseOptions(argon2_profile="server")
vorlanedb.connect("{tmp_path}/box.db", key="pass", options=options).close()
resource.setrlimit(resource.RLIMIT_AS, (100 << 20, -1))
try:
    vorlanedb.connect("{tmp_path}/box.db", key="pass")
except vorlanedb.VorlaneError as error:
    assert "exceeds this machine's 100 MiB" in str(error) and not hasattr(error, "__notes__")
"""
    assert subprocess.run([sys.executable, "-c", program]).returncode == 0


def test_a_file_that_was_left_may_still_be_needed(path):
    os.rename(path, path + ".moved")
    with pytest.raises(OperationalError, match="It belongs to a database that was deleted without it;") as error:
        connect(path, key="pass")
    assert "moved" in error.value.__notes__[0]


@pytest.mark.filterwarnings("error")
def test_a_lost_commit_is_told(path):
    file = bytearray(pathlib.Path(path).read_bytes())
    file[32 + 240 * (file[20] & 1)] ^= 1  # in the slot in force
    pathlib.Path(path).write_bytes(file)
    with pytest.warns(RuntimeWarning, match="last commit in .*file.db is damaged"), connect(path, key="pass") as db:
        assert db.query("SELECT * FROM t").rows == []
        db.execute("INSERT INTO t VALUES (2, 'two')")
    with connect(path, key="pass") as db:
        assert db.integrity_check()["ok"]


def test_second_handle_must_fit_the_first(path):
    with connect(path, key="pass"):
        already = f"{path} is already open in this process"
        for request, exception, text in [
            (dict(key="no", create=True), EncryptionError, f"wrong passphrase for {path}, which this process"),
            (dict(create=True, region_keys=True), ProgrammingError, f"{already}, so `create=True` cannot"),
            (dict(region_keys=True, options=OPTIONS), ProgrammingError, f"{already} with region_keys=false"),
            (dict(options=OPTIONS), ProgrammingError, f"{already}, so `options` cannot be applied"),
        ]:
            with pytest.raises(exception) as refusal:
                connect(path, **{"key": "pass", **request})
            assert str(refusal.value).startswith(text)
        assert "no variable holds a Memory" in refusal.value.__notes__[0]


def test_new_passphrase_holds_for_the_next_handle(path):
    with connect(path, key="pass") as db:
        db.change_passphrase("pass", "new")
        with pytest.raises(EncryptionError):
            connect(path, key="pass")
        connect(path, key="new").close()


def test_a_name_with_a_nul_byte_names_nothing(path):
    with connect(path, key="pass") as db:
        for call in (
            lambda: connect(path + "\0.old", key="pass"),
            lambda: db.backup(path + ".copy\0"),
            lambda: db.compact(path + ".copy\0"),
            lambda: db.export_key_backup("pass", "backup", path + ".copy\0"),
        ):
            with pytest.raises(OperationalError, match="NUL byte"):
                call()
    assert not os.path.exists(path + ".copy")


def test_a_handle_belongs_to_its_thread(path):
    db = connect(path, key="pass")
    for work in (lambda: db.query("SELECT 1"), db.stats, db.__enter__):
        assert "must run on the thread that opened the handle" in str(in_thread(work))
    refusal = in_thread(lambda: connect(path, key="pass"))
    assert f"{path} is open on another thread of this process" in str(refusal)

    # Anybody may close it, and then another thread is free to open the file.
    assert in_thread(db.close) is None
    assert (db.is_closed, repr(db), db.close()) == (True, "Database(closed)", None)
    with pytest.raises(ProgrammingError, match="^operation on a closed Database$"):
        db.query("SELECT 1")
    assert in_thread(lambda: connect(path, key="pass").query("SELECT * FROM t").rows) == [(1, "one")]


def test_no_close_while_a_call_runs(path):
    token = vorlanedb.CancelToken()
    begun = threading.Event()
    refusals = []

    def close_then_cancel():
        begun.wait()
        try:
            db.close()
        except RuntimeError as error:
            refusals.append(str(error))
        token.cancel()

    with connect(path, key="pass") as db:
        db.execute("INSERT INTO t (id) VALUES " + ", ".join(f"({i})" for i in range(2, 1000)))
        db.set_cancel(token)
        thread = threading.Thread(target=close_then_cancel)
        thread.start()
        interval = sys.getswitchinterval()
        sys.setswitchinterval(10)  # the other thread gets its turn when the query lets others run
        begun.set()
        with pytest.raises(OperationalError, match="^storage error: the operation was cancelled$"):
            db.query("SELECT count(*) FROM t a, t b, t c, t d WHERE a.id + b.id + c.id + d.id = 0")
        sys.setswitchinterval(interval)
        thread.join()
        assert refusals == ["Already borrowed"]
        db.set_cancel()
        assert db.query("SELECT count(*) FROM t").rows == [(999,)]


def another_gets_a_turn_beside_connect(path):
    gate = threading.Lock()
    turns = []

    def take_turn():
        with gate:
            turns.append("taken")

    thread = threading.Thread(target=take_turn)
    with gate:
        thread.start()
    db = connect(path, key="pass")
    got_a_turn = bool(turns)  # before anything else lets the thread go on
    db.close()
    thread.join()
    return got_a_turn


def test_others_go_on_while_a_passphrase_is_stretched(tmp_path):
    interval = sys.getswitchinterval()
    sys.setswitchinterval(10)  # others get their turn only where this thread lets them
    # A busy machine may wake the other thread too late, but not each time.
    go_on = any(another_gets_a_turn_beside_connect(str(tmp_path / str(i))) for i in range(10))
    sys.setswitchinterval(interval)
    assert go_on


@pytest.mark.parametrize("trips_early", [True, False])
def test_a_new_handle_is_free_of_the_token_of_a_closed_one(path, trips_early):
    token = vorlanedb.CancelToken()
    with connect(path, key="pass") as db:
        memory = db.memory()  # keeps the file open
        db.set_cancel(token)
    if trips_early:
        token.cancel()
        with pytest.raises(OperationalError, match="^the operation was cancelled$"):
            memory.regions()
    with connect(path, key="pass") as db:
        token.cancel()
        assert db.query("SELECT id FROM t").rows == [(1,)]
        assert memory.regions() == []


def names_a_section(note):
    documents = (pathlib.Path(__file__).parents[2] / "docs/python.md").read_text(encoding="utf-8")
    [section] = re.findall('see "(.*)" in docs/python.md$', note)
    return f"\n## {section}\n" in documents


def test_who_may_not_use_an_open_database_is_told_who_may(path):
    with connect(path, key="pass") as db:
        for elsewhere, remedy in [
            (in_thread, "can be handed to the thread that opened the database"),
            (in_forked_child, "let only one of them open it"),
        ]:
            for work in (lambda: db.query("SELECT 1"), lambda: connect(path, key="pass")):
                [note] = elsewhere(work).__notes__
                assert remedy in note and names_a_section(note)


def test_another_process_is_refused(path):
    program = f"import vorlanedb; vorlanedb.connect({path!r}, key='pass')"
    with connect(path, key="pass"):
        ended = subprocess.run([sys.executable, "-c", program], capture_output=True, text=True)
    assert "vorlanedb.OperationalError" in ended.stderr


def test_a_forked_child_is_refused(path):
    db = connect(path, key="pass")
    db.execute("BEGIN")
    db.execute("INSERT INTO t VALUES (2, 'two')")
    log = pathlib.Path(db.audit_log_path())
    before = pathlib.Path(path).read_bytes(), log.read_bytes()

    def use_inherited():
        refusals = [outcome_of(lambda: db.query("SELECT * FROM t")), outcome_of(lambda: connect(path, key="pass"))]
        return [str(refusal) for refusal in refusals], db.close()

    locked = "database file is locked by another process"
    assert in_forked_child(use_inherited) == (["storage error: " + locked, locked], None)

    assert (pathlib.Path(path).read_bytes(), log.read_bytes()) == before
    db.execute("COMMIT")
    assert db.query("SELECT count(*) FROM t").rows == [(2,)]
    assert db.integrity_check()["ok"] and db.verify_audit_log()["chain_valid"]
    db.close()


@pytest.mark.parametrize("end", ["db.close()", "os._exit(0)"])
def test_a_forked_child_keeps_no_lock(path, end):
    program = f"""
import os, vorlanedb
db = vorlanedb.connect({path!r}, key="pass")
if os.fork() == 0:
    print(flush=True)
    os.read(0, 1)  # until the test is over
    os._exit(0)
{end}
"""
    with subprocess.Popen([sys.executable, "-c", program], stdin=subprocess.PIPE, stdout=subprocess.PIPE) as parent:
        parent.stdout.readline()
        assert parent.wait() == 0
        connect(path, key="pass").close()


def test_a_daemon_thread_may_outlive_the_interpreter():
    program = """
import threading, time, vorlanedb
def work():
    db = vorlanedb.connect(key="pass", options=vorlanedb.DatabaseOptions(argon2_profile="iot"))
    started.set()
    while True:
        db.query("SELECT 1")
started = threading.Event()
threading.Thread(target=work, daemon=True).start()
started.wait()
"""
    ended = subprocess.run([sys.executable, "-c", program], capture_output=True, text=True, timeout=60)
    assert (ended.returncode, ended.stderr) == (0, "")


def test_many_openings_at_once(tmp_path):
    """Threads that open, use and close databases of their own neither block each other nor leak."""

    def resident_pages():
        return int(pathlib.Path("/proc/self/statm").read_text().split()[1])

    def work(path):
        for _ in range(4):
            with connect(path, key="pass", options=OPTIONS) as db:
                db.execute("CREATE TABLE IF NOT EXISTS t (id INTEGER PRIMARY KEY, name TEXT)")
                db.execute("INSERT INTO t SELECT count(*), 'x' FROM t")
                db.query("SELECT * FROM t").to_dicts()

    def run_threads():
        threads = [threading.Thread(target=work, args=(str(tmp_path / f"{i}.db"),)) for i in range(8)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join(timeout=60)
            assert not thread.is_alive()

    run_threads()
    before = resident_pages()
    for _ in range(2):
        run_threads()
    assert resident_pages() - before < 8000  # 32 MB may stay in the allocator; the 64 databases took 1 MB each


READS_TITLES = """
import contextlib, re, sys, vorlanedb
with vorlanedb.connect(sys.argv[1], key="pass") as db:
    for day in (1, 2):
        assert db.execute(f"SELECT COUNT(*) FROM mail WHERE title <> '' AND day <> {day}").rows == [(3000,)]
word, left = bytes(byte ^ 1 for byte in b"EDBSDU!UHUMD"), 0
with open("/proc/self/maps") as maps, open("/proc/self/mem", "rb", 0) as memory:
    for begin, end in re.findall("^(\\w+)-(\\w+) rw", maps.read(), re.MULTILINE):
        for page in range(int(begin, 16), int(end, 16), 4096):
            memory.seek(page)
            with contextlib.suppress(OSError):  # the page that guards the end of a stack
                left += memory.read(4096).count(word)
print(left)
"""


def test_titles_of_long_rows_do_not_stay_in_memory(path):
    with vorlanedb.connect(path, key="pass", options=OPTIONS) as db:
        db.execute("CREATE TABLE mail (id INTEGER PRIMARY KEY, day INTEGER, title TEXT, body TEXT)")
        numbers = "WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000)"
        db.execute(f"INSERT INTO mail {numbers} SELECT i, 0, 'DECRET TITLE ' || i, $1 FROM n", ["x" * 5000])
    left = subprocess.run([sys.executable, "-c", READS_TITLES, path], check=True, capture_output=True, text=True)
    assert int(left.stdout) < 100  # of 3,000
