"""Tests who may include whom: a room of src/ includes itself, its row of the table, and the rows above.

Within a row no two rooms may need each other in a circle of files. The table is the one in docs/architecture.md, which
is also what people read.
"""

import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).resolve().parent.parent
INCLUDE = re.compile(r'^\s*#include "([^"]+)"', re.MULTILINE)


def read_rows():
    """Maps each room's folder below src/ to the number of its row."""
    rows = {}
    number = 0
    for line in (ROOT / "docs/architecture.md").read_text().splitlines():
        if line.startswith("| `src/"):
            number += 1
            for room in re.findall(r"`src/([^`]+)/`", line.split("|")[1]):
                rows[room] = number
    return rows


def room_of(path, rows):
    """The innermost room that holds a path relative to src/."""
    folders = path.split("/")[:-1]
    while folders and "/".join(folders) not in rows:
        folders.pop()
    return "/".join(folders)


def find_circles(includes, rows):
    """Pairs of files in different rooms that need each other; a header and its source count as one file."""

    def reach(start):
        seen, waiting = set(), [start]
        while waiting:
            for other in includes.get(waiting.pop(), ()):
                if other not in seen:
                    seen.add(other)
                    waiting.append(other)
        return seen

    reached = {unit: reach(unit) for unit in includes}
    for unit, others in sorted(reached.items()):
        for other in sorted(others):
            if unit < other and room_of(unit, rows) != room_of(other, rows) and unit in reached.get(other, ()):
                yield f"{unit} and {other} lie in different rooms and need each other"


def main():
    rows = read_rows()
    faults = []
    includes = {}
    for source in sorted((ROOT / "src").rglob("*")):
        if source.suffix not in (".h", ".cc"):
            continue
        path = source.relative_to(ROOT / "src").as_posix()
        room = room_of(path, rows)
        if not room:
            faults.append(f"{path}: its folder is in no row of docs/architecture.md")
            continue
        for included in INCLUDE.findall(source.read_text()):
            includes.setdefault(path.rsplit(".", 1)[0], set()).add(included.rsplit(".", 1)[0])
            other = room_of(included, rows)
            if not (ROOT / "src" / included).exists():
                faults.append(f'{path}: "{included}" is not a path from src/')
            elif rows.get(other, 0) > rows[room]:
                faults.append(f"{path}: may not include {included}, which lies in a room below it")
    faults += find_circles(includes, rows)
    print("\n".join(faults), end="\n" if faults else "")
    return 1 if faults else 0


if __name__ == "__main__":
    sys.exit(main())
