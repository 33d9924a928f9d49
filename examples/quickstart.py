"""Keep notes in an encrypted file: create it, write to it, and read it again."""

import datetime
import pathlib
import tempfile

import vorlanedb

with tempfile.TemporaryDirectory() as folder:
    path = f"{folder}/notes.db"

    with vorlanedb.connect(path, key="correct horse battery staple") as db:
        print("Created an encrypted database,", path)
        db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY, day DATE, text TEXT)")
        notes = [
            (1, datetime.date(2024, 2, 28), "Buy milk"),
            (2, datetime.date(2024, 2, 29), "Call grandmother"),
            (3, datetime.date(2024, 3, 1), "Water the plants"),
        ]
        for note in notes:
            db.execute("INSERT INTO note VALUES ($1, $2, $3)", note)
        print("Wrote", len(notes), "notes and closed it.")

    print("Does the file show what they say?", b"milk" in pathlib.Path(path).read_bytes())

    try:
        vorlanedb.connect(path, key="guess")
    except vorlanedb.EncryptionError as error:
        print("Opening it with another passphrase fails:", error)

    with vorlanedb.connect(path, key="correct horse battery staple") as db:
        print("Opened it again. The notes of February:")
        for day, text in db.query("SELECT day, text FROM note WHERE day < $1 ORDER BY day", ["2024-03-01"]).rows:
            print(f"  {day:%d %B}: {text}")
