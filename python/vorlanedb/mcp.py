"""The command `vorlanedb-mcp`: the memories of one region as tools for an assistant, over standard input and output."""

import sys

from ._core import mcp_main


def main() -> int:
    try:
        return mcp_main(sys.argv[1:])
    except KeyboardInterrupt:
        return 130


if __name__ == "__main__":
    sys.exit(main())
