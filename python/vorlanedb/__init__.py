"""An embedded, encrypted, transactional SQL database.

>>> import vorlanedb
>>> with vorlanedb.connect("notes.db", key="a long passphrase") as db:
...     db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY, text TEXT)")
...     db.execute("INSERT INTO note VALUES ($1, $2)", [1, "Buy milk"])
...     db.query("SELECT text FROM note").rows
"""

from ._core import *
from ._core import __all__ as __all__
from ._core import __version__ as __version__
