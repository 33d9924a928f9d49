"""The command `vorlanedb`: a shell for SQL. `python3 -m vorlanedb.shell` is the same."""

import sys

from ._core import cli_main


def main() -> None:
    try:
        sys.exit(cli_main(sys.argv))
    except UnicodeEncodeError:
        print("error: an argument is not valid UTF-8", file=sys.stderr)
        sys.exit(2)


if __name__ == "__main__":
    main()
