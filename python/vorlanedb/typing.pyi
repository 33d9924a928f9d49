"""Types for annotations. Your own classes need not inherit from them: what has their members will do."""

from typing import Any, Protocol, TypedDict

from typing_extensions import NotRequired

from ._core import CancelToken

# A list, an array of NumPy or a tensor: only the first is a Sequence for type checkers.
class _Array(Protocol):
    def __len__(self) -> int: ...
    def __getitem__(self, index: int, /) -> Any: ...

# At run time other keys are ignored without a word.
class Atom(TypedDict):
    """What `Memory.remember` takes. Times are microseconds since 1970."""

    kind: str
    text: str
    payload: NotRequired[Any]
    importance: NotRequired[float | None]
    confidence: NotRequired[float | None]
    created_at: NotRequired[int | None]
    expires_at: NotRequired[int | None]
    immutable: NotRequired[bool | None]
    embedding: NotRequired[_Array | None]

class Embedder(Protocol):
    """Gives a vector for each text. If it has `embed_queries_with_cancel`, too, questions go there."""

    def embed_with_cancel(self, texts: list[str], cancel_token: CancelToken | None, /) -> _Array: ...
    @property
    def dim(self) -> int: ...
    @property
    def metric(self) -> str: ...
    @property
    def model_id(self) -> str: ...

class LanguageModel(Protocol):
    """Takes and returns what `LLMClient.complete` does."""

    def complete(self, request: Any, /) -> Any: ...
    @property
    def model_id(self) -> str: ...

class Tool(Protocol):
    """It may also have `input_schema`, a JSON Schema for the dict that `call` gets."""

    def call(self, args: Any, /) -> Any: ...
    @property
    def name(self) -> str: ...
    @property
    def description(self) -> str: ...
