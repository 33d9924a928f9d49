"""What a program with annotations does with the package. test_module.py runs it, and lets mypy read it."""

import datetime
from collections.abc import Sequence
from dataclasses import dataclass
from typing import Any

import numpy as np
from numpy.typing import NDArray

from vorlanedb import (
    Agent,
    AgentConfig,
    CancelToken,
    Database,
    DatabaseOptions,
    LLMClient,
    Memory,
    ToolRegistry,
    connect,
)
from vorlanedb.typing import Atom, Embedder, LanguageModel, Tool


@dataclass
class Note:
    id: int
    day: datetime.date
    text: str


class Notes:
    def __init__(self, db: Database) -> None:
        self.db = db
        db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY, day DATE, text TEXT)")

    def add(self, note: Note) -> None:
        self.db.execute("INSERT INTO note VALUES ($1, $2, $3)", (note.id, note.day, note.text))

    def find(self, text: str) -> list[Note]:
        return [Note(*row) for row in self.db.query("SELECT * FROM note WHERE text = $1", [text]).rows]

    def delete(self, id: int) -> bool:
        return self.db.execute("DELETE FROM note WHERE id = $1", [id]) > 0


@dataclass(frozen=True)
class Lengths:
    dim: int = 1
    metric: str = "l2"

    @property
    def model_id(self) -> str:
        return f"lengths-{self.dim}"

    def embed_with_cancel(self, texts: Sequence[str], cancel_token: CancelToken | None) -> NDArray[np.float32]:
        return np.array([[len(text)] * self.dim for text in texts], np.float32)


@dataclass
class Delete(Tool):
    notes: Notes
    name: str
    description: str = "Deletes a note."

    def call(self, args: dict[str, Any]) -> str:
        return "It is gone." if self.notes.delete(args["id"]) else "There is no such note."


def fact(text: str, source: str | None = None) -> Atom:
    atom: Atom = {"kind": "fact", "text": text}
    if source is not None:
        atom["payload"] = {"source": source}
    return atom


def open_region(memory: Memory, embedder: Embedder) -> str:
    memory.create_region(embedder.model_id, embedder)
    return embedder.model_id


def make_agent(memory: Memory, region: str, llm: LanguageModel, tools: Sequence[Tool]) -> Agent:
    registry = ToolRegistry()
    for tool in tools:
        registry.register(tool)
    return Agent(memory, region, llm, tools=registry)


class Unfinished(Tool):
    name = description = "has no call"


def make_mistakes(db: Database, memory: Memory) -> None:
    db.execute("SELECT 1").rows  # type: ignore[union-attr]
    memory.remember("ada", {"kind": "fact", "text": "Ada swims", "source": "chat"})  # type: ignore
    memory.link("ada", 1, 2, "replaces")  # type: ignore[arg-type]
    memory.create_region("ada", len)  # type: ignore[arg-type]
    ToolRegistry().register(Lengths())  # type: ignore[arg-type]
    ToolRegistry().register(Unfinished())  # type: ignore[abstract]
    AgentConfig().set_verifier(Lengths())  # type: ignore[arg-type]


with connect(key="pass", options=DatabaseOptions(argon2_profile="iot")) as db:
    notes = Notes(db)
    notes.add(Note(1, datetime.date(2024, 2, 28), "Buy milk"))
    assert notes.delete(notes.find("Buy milk")[0].id)

    memory = db.memory()
    region = open_region(memory, Lengths())
    memory.remember_batch(region, [fact(text, "chat") for text in ("Ada swims", "Ada swims at noon")])
    make_agent(memory, region, LLMClient.mock(), [Delete(notes, "delete_note")])
