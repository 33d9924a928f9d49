"""The shortest program: which version is this?"""

import vorlanedb

print("vorlanedb", vorlanedb.__version__)
