import vorlanedb


def test_version():
    assert vorlanedb.__version__ == "2.7.0"
