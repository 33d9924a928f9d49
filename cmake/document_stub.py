"""Lays the stub of the module _core beside it, with the texts that `help` shows: editors look for them there.

document_stub.py python/vorlanedb/_core.pyi build/python/vorlanedb/_core.pyi
"""

import ast
import importlib
import pathlib
import sys
import textwrap


def document(lines, nodes, owner):
    """Puts the text of each class and function below its head: the last one first, so that line numbers stay right."""
    for node in reversed(nodes):
        if not isinstance(node, (ast.ClassDef, ast.FunctionDef)) or node.name.startswith("_"):
            continue
        found = getattr(owner, node.name)
        document(lines, node.body, found)
        if found and found.__doc__:  # an attribute may be None, which has a text of its own
            head = node.lineno if isinstance(node, ast.ClassDef) else node.returns.end_lineno
            lines[head - 1] = lines[head - 1].removesuffix(" ...")
            lines.insert(head, textwrap.indent(f'"""{found.__doc__}"""', " " * (node.col_offset + 4)))


stub, laid = map(pathlib.Path, sys.argv[1:])
sys.path.insert(0, str(laid.parents[1]))
text = stub.read_text(encoding="utf-8")
lines = text.splitlines()
document(lines, ast.parse(text).body, importlib.import_module("vorlanedb._core"))
laid.write_text("\n".join(lines) + "\n", encoding="utf-8")
