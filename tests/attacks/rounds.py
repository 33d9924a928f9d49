"""What the attacks share: the engine, their options, a round for each seed, and the shortest way to a difference."""

import argparse, datetime, itertools, os, sys, time

PROJECT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
BUILD = os.path.abspath(os.environ.get("PYTHONPATH") or f"{PROJECT}/build/python")
os.environ["PYTHONPATH"] = BUILD  # for children, too
sys.path.insert(0, BUILD)
import vorlanedb


def connect(path=None, **more):
    """A database that opens quickly."""
    return vorlanedb.connect(path, key="k", options=vorlanedb.DatabaseOptions(argon2_profile="iot"), **more)


def plain(value):
    """As SQLite gives it, too."""
    return str(value) if isinstance(value, datetime.date) else round(value, 9) if isinstance(value, float) else value


def make_parser():
    parser = argparse.ArgumentParser()
    parser.add_argument("--seed", type=int, default=time.time_ns() % 1_000_000, help="of the first round")
    parser.add_argument("--seconds", type=float, default=60)
    return parser


def seeds(options):
    """One after the other until `options.end`."""
    options.end = time.monotonic() + options.seconds
    for seed in itertools.count(options.seed):
        if time.monotonic() > options.end:
            return
        print("seed", seed, end="\r", file=sys.stderr, flush=True)
        yield seed


def shorten(statements, differ, seconds=60):
    """Leaves out what they do not need to `differ`, for so many seconds at most."""
    end, size = time.monotonic() + seconds, 2 * len(statements)
    while size := size // 2:
        for i in range(len(statements) - size, -1, -size):
            fewer = statements[:i] + statements[i + size :]
            if time.monotonic() < end and differ(fewer):
                statements = fewer
    return statements
