"""An embedded, encrypted, transactional SQL database."""

from ._core import __version__

__all__ = ["__version__"]
