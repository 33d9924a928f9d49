import vorlanedb


def test_a_database_in_memory():
    options = vorlanedb.DatabaseOptions(argon2_profile="iot")
    with vorlanedb.connect(key="pass", options=options) as db:
        db.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT)")
        assert db.execute("INSERT INTO t VALUES ($1, $2), (2, NULL)", [1, "one"]) == 2
        assert db.query("SELECT * FROM t ORDER BY id").rows == [(1, "one"), (2, None)]
