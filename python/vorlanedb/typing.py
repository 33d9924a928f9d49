"""Types for annotations, as in `def fact(text: str) -> Atom`. typing.pyi says what they are."""

# A running program needs the names alone. So web frameworks take an Atom as they take any dict, and a class that
# inherits from a protocol is free to set its attributes.

from typing import Protocol

Atom = dict


class Embedder(Protocol): ...


class LanguageModel(Protocol): ...


class Tool(Protocol): ...
