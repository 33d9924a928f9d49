"""An embedded, encrypted, transactional SQL database with a memory for agents.

>>> import vorlanedb
>>> with vorlanedb.connect("notes.db", key="a long passphrase") as db:
...     db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY, text TEXT)")
...     db.execute("INSERT INTO note VALUES ($1, $2)", [1, "Buy milk"])
...     db.query("SELECT text FROM note").rows
...
...     memory = db.memory()
...     memory.create_region("ada", vorlanedb.MockEmbedder(64))  # or your own model
...     memory.remember("ada", {"kind": "fact", "text": "Ada lives in Lyon"})
...     memory.recall("ada", text="where Ada lives", k=1)[0].text
"""

from ._core import *
from ._core import __all__ as __all__
from ._core import __version__ as __version__
