"""The examples of docs/sql.md run, and give what it says."""

import re
from pathlib import Path

DOCUMENT = (Path(__file__).parents[2] / "docs" / "sql.md").read_text(encoding="utf-8")


def table_examples():
    """The cells under "example" and "gives" of every table that has them."""
    for table in re.findall(r"(?:^\|.*\n)+", DOCUMENT, re.MULTILINE):
        head, _, *rows = ([cell.strip() for cell in re.split(r"(?<!\\)\|", line)] for line in table.splitlines())
        if "gives" in head:
            for row in rows:
                yield [row[head.index(name)].strip("`").replace(r"\|", "|") for name in ("example", "gives")]


def test_examples(db):
    for script in re.findall(r"```sql\n(.*?)```", DOCUMENT, re.DOTALL):
        db.execute_script(script)
    promised = dict(table_examples())
    assert promised
    assert {sql: db.query(f"SELECT CAST({sql} AS TEXT)").rows[0][0] for sql in promised} == promised
