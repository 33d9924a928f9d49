"""Types for annotations. Your own classes need not inherit from them: what has their members will do.

One that inherits and sets an attribute in `__init__` declares it in the class, too, as in `dim: int`.
"""

from abc import abstractmethod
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

# What follows is abstract, so that type checkers miss a member also in a class that inherits.
class Embedder(Protocol):
    """Gives a vector for each text. If it has `embed_queries_with_cancel`, too, questions go there."""

    @abstractmethod
    def embed_with_cancel(self, texts: list[str], cancel_token: CancelToken | None, /) -> _Array: ...
    @property
    @abstractmethod
    def dim(self) -> int: ...
    @property
    @abstractmethod
    def metric(self) -> str: ...
    @property
    @abstractmethod
    def model_id(self) -> str: ...

class LanguageModel(Protocol):
    """Takes and returns what `LLMClient.complete` does."""

    @abstractmethod
    def complete(self, request: Any, /) -> Any: ...
    @property
    @abstractmethod
    def model_id(self) -> str: ...

class Tool(Protocol):
    """It may also have `input_schema`, a JSON Schema for the dict that `call` gets."""

    @abstractmethod
    def call(self, args: Any, /) -> Any: ...
    @property
    @abstractmethod
    def name(self) -> str: ...
    @property
    @abstractmethod
    def description(self) -> str: ...
