"""The examples of docs/python.md and docs/sql.md run, and give what these say."""

import multiprocessing
import re
from pathlib import Path

import pytest
from vorlanedb import IntegrityError

DOCUMENTS = Path(__file__).parents[2] / "docs"
PYTHON, SQL = ((DOCUMENTS / name).read_text(encoding="utf-8") for name in ["python.md", "sql.md"])


def test_python(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    program = "".join(re.findall(r"```python\n(.*?)```", PYTHON, re.DOTALL))
    # A value behind an expression is what it gives; other comments begin with a word.
    program, values = re.subn(r"^( *)(\S.*)  # (True$|[\d\['].*)", r"\1assert \2 == \3", program, flags=re.MULTILINE)
    assert values
    program = re.sub("^(?=.*create=False)", "move_to_lost()\n", program, flags=re.MULTILINE)
    exec(program, {"move_to_lost": move_to_lost})


def move_to_lost():
    """What docs/python.md asks for before a restore."""
    Path("lost").mkdir()
    for file in Path().glob("notes.db*"):
        file.rename("lost" / file)


def test_the_module_for_threads_in_a_forked_process(tmp_path, monkeypatch):
    """It works if it was only imported before, and else fails at once."""
    monkeypatch.chdir(tmp_path)
    [module] = re.findall(r"```python\n([^`]*ThreadPoolExecutor[^`]*)```", PYTHON)
    exec(module, program := {})

    def query_in_child():
        child = multiprocessing.get_context("fork").Process(target=program["query"], args=["SELECT 1"], daemon=True)
        child.start()
        child.join(timeout=60)
        return child.exitcode

    assert query_in_child() == 0
    program["query"]("SELECT 1")
    assert query_in_child() == 1
    program["run"](lambda db: db.close())


def table_examples():
    """The cells under "example" and "gives" of every table that has them."""
    for table in re.findall(r"(?:^\|.*\n)+", SQL, re.MULTILINE):
        head, _, *rows = ([cell.strip() for cell in re.split(r"(?<!\\)\|", line)] for line in table.splitlines())
        if "gives" in head:
            for row in rows:
                yield [row[head.index(name)].strip("`").replace(r"\|", "|") for name in ("example", "gives")]


def test_sql(db):
    for script in re.findall(r"```sql\n(.*?)```", SQL, re.DOTALL):
        db.execute_script(script)
    with pytest.raises(IntegrityError, match="CHECK constraint failed: room_is_taken"):
        db.execute("INSERT INTO booking VALUES (3, 12, '2024-03-03', '2024-03-05')")
    promised = dict(table_examples())
    assert promised
    assert {sql: db.query(f"SELECT CAST({sql} AS TEXT)").rows[0][0] for sql in promised} == promised


def test_search_while_typing(db):
    """The search for 'the ca' finds each text from its first letter on, and only that by all of it."""
    search = re.search(r"\nSELECT[^;]*'the ca'[^;]*", SQL)[0].replace("'the ca'", "$1")
    texts = ["東京", "हिन्दी", "1,234.50", "O'Brien’s", "ג'ורג'", "e-mail", "anna@example.org", r"x\y' &|!():*<->'z"]
    db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY, body TEXT)")
    for id, text in enumerate(texts):
        db.execute("INSERT INTO note VALUES ($1, $2)", [id, f"before {text} behind"])
    for id, text in enumerate(texts):
        beginnings = [text[:length] for length in range(1, len(text))]
        assert [typed for typed in beginnings if (id,) not in db.query(search, [typed]).rows] == []
        assert db.query(search, [text]).rows == [(id,)]
