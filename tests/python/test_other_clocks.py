"""A database with indexes that follow the rules of time zones goes on where these rules are others."""

import shutil
import subprocess

import pytest
from shell_command import COMMAND, PASSPHRASE, connect, environment

import vorlanedb

DAY = "DATE_TRUNC('day', at, 'America/Vancouver')"


@pytest.fixture
def home(tmp_path):
    return tmp_path / "home.db"


@pytest.fixture
def elsewhere(tmp_path):
    """The shell on another system, or after an update: there Vancouver's clocks go as Denver's do here."""
    changed = tmp_path / "zones"
    (changed / "America").mkdir(parents=True)
    shutil.copy("/usr/share/zoneinfo/America/Denver", changed / "America" / "Vancouver")
    (changed / "Damaged").symlink_to("/proc/self/mem")  # can be opened, but not read

    def run_statements(*statements, zones="zones"):
        command = [*COMMAND, "home.db", "--passphrase", PASSPHRASE, "--mode", "csv"]
        env = environment(tmp_path) | {"TZDIR": zones}
        script = ";\n".join(statements) + ";\n"
        ended = subprocess.run(command, cwd=tmp_path, env=env, input=script, capture_output=True, text=True)
        return ended.stdout.split(), ended.stderr

    return run_statements


def test_unique_index_by_days(home, elsewhere):
    ids = f"SELECT id FROM visit WHERE {DAY}::TEXT = '2026-01-02 0%d:00:00'"
    with connect(home) as db:
        db.execute("CREATE TABLE visit (id INTEGER PRIMARY KEY, at TIMESTAMP)")
        db.execute(f"CREATE UNIQUE INDEX by_day ON visit (({DAY}::TEXT))")
        db.execute("CREATE INDEX by_time ON visit (at)")
        db.execute("INSERT INTO visit VALUES (1, '2026-01-02 07:30'), (2, '2026-01-02 08:30')")
        assert db.query(ids % 8).rows == [(2,)]

    assert elsewhere(ids % 7) == (["id", "1", "2"], "")
    # Both have the same day there, which keeps nobody from writing.
    assert elsewhere("INSERT INTO visit VALUES (3, '2026-01-05')", ids % 7) == (["id", "1", "2"], "")
    # Nor does it where the zone is missing, also when another index goes first.
    assert elsewhere("DROP INDEX by_time", "INSERT INTO visit VALUES (5, '2026-01-06')", zones="/none") == ([], "")
    with connect(home) as db, pytest.raises(vorlanedb.VorlaneError, match="by_day"):
        db.execute("INSERT INTO visit VALUES (4, '2026-01-02 08:00')")
    assert "unique constraint violated on index 'by_day'" in elsewhere("REINDEX by_day")[1]
    assert elsewhere("DELETE FROM visit WHERE id = 1", "REINDEX by_day", ids % 7) == (["id", "2"], "")

    with connect(home) as db:
        assert db.query(ids % 8).rows == [(2,)]
        db.execute("INSERT INTO visit VALUES (1, '2026-01-02 07:30')")
        with pytest.raises(vorlanedb.VorlaneError, match="by_day"):
            db.execute("INSERT INTO visit VALUES (4, '2026-01-02 08:00')")


@pytest.mark.parametrize(
    ("zones", "index"),
    [
        ("/none", f"(({DAY}))"),
        ("/none", f"(({DAY})) WHERE gone = 0"),
        ("/none", f"(({DAY})) WHERE at > TIMESTAMP '2026-01-01 Europe/Rome'"),
        ("zones", "((DATE_TRUNC('day', at, zone)))"),  # Vancouver's clocks go otherwise, and Rome is missing
    ],
)
def test_unique_index_by_days_where_a_zone_is_missing(home, elsewhere, zones, index):
    """It keeps days from being taken twice, and nobody from writing elsewhere."""
    with connect(home) as db:
        columns = "id INTEGER PRIMARY KEY, at TIMESTAMP, zone TEXT, gone BOOLEAN, title TEXT CHECK (title <> '')"
        db.execute(f"CREATE TABLE visit ({columns})")
        db.execute("CREATE TABLE note (id INTEGER PRIMARY KEY)")
        db.execute(f"CREATE UNIQUE INDEX by_day ON visit {index}")
        db.execute("INSERT INTO visit VALUES (1, '2026-01-03 08:30', 'America/Vancouver', FALSE, 'a')")
        db.execute("INSERT INTO visit VALUES (2, '2026-01-09 08:30', 'Europe/Rome', FALSE, 'b')")

    again = "INSERT INTO visit VALUES (3, '2026-01-03 08:40', 'America/Vancouver', FALSE, 'c')"
    assert elsewhere("INSERT INTO note VALUES (1)", "UPDATE visit SET title = 'd'", zones=zones) == ([], "")
    for change in (again, "DELETE FROM visit WHERE id = 1"):
        assert "index 'by_day' needs a time zone that this system lacks" in elsewhere(change, zones=zones)[1]
    with connect(home) as db, pytest.raises(vorlanedb.VorlaneError, match="by_day"):
        db.execute(again)


def test_key_that_holds_a_day(home, elsewhere):
    with connect(home) as db:
        db.execute(f"CREATE TABLE diary (who TEXT, at TIMESTAMP, day TIMESTAMP AS ({DAY}), PRIMARY KEY (day, who))")
        db.execute("INSERT INTO diary (who, at) VALUES ('Ada', '2026-01-02 08:30'), ('Ada', '2026-01-05 08:30')")

    assert elsewhere("UPDATE diary SET who = 'Bob'", "SELECT COUNT(*) FROM diary") == (["COUNT(*)", "2"], "")
    assert elsewhere("DELETE FROM diary", "SELECT COUNT(*) FROM diary") == (["COUNT(*)", "0"], "")


def test_concurrent_refresh(home, elsewhere):
    with connect(home) as db:
        db.execute("CREATE TABLE visit (id INTEGER PRIMARY KEY, at TIMESTAMP)")
        db.execute("CREATE MATERIALIZED VIEW seen AS SELECT id, at FROM visit")
        db.execute(f"CREATE UNIQUE INDEX by_day ON seen (({DAY}))")
    assert elsewhere("REFRESH MATERIALIZED VIEW CONCURRENTLY seen") == ([], "")


@pytest.mark.parametrize(
    "default",
    [
        "'2026-03-24 09:00 Europe/Berlin'",
        "('2026-03-24 09:00 ' || 'Europe/Berlin')",
        "(CASE WHEN 1 < 2 THEN CONCAT('2026-03-24 09:00', ' Europe/Berlin') END)",
    ],
)
def test_column_whose_default_names_a_missing_zone(home, elsewhere, default):
    with connect(home) as db:
        db.execute("CREATE TABLE visit (id INTEGER PRIMARY KEY)")
        db.execute("INSERT INTO visit VALUES (1)")
        db.execute(f"ALTER TABLE visit ADD COLUMN at TIMESTAMP DEFAULT {default}")
    assert elsewhere("SELECT at::TEXT AS at FROM visit", zones="/none") == (["at", "2026-03-24", "08:00:00"], "")
