"""What the attacks share: the engine, that of another build, their options, a round for each seed, and the shortest way
to a difference."""

import argparse, contextlib, datetime, itertools, os, pickle, signal, subprocess, sys, time

PROJECT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
BUILD = os.path.abspath(os.environ.get("PYTHONPATH") or f"{PROJECT}/build/python")
os.environ["PYTHONPATH"] = BUILD  # for children, too
sys.path.insert(0, BUILD)
import vorlanedb

ARGUMENT = r"((?:[^()]|\([^()]*\))*)"  # in the text of a call, and perhaps a call itself


def connect(path=None, **more):
    """A database that opens quickly."""
    return vorlanedb.connect(path, key="k", options=vorlanedb.DatabaseOptions(argon2_profile="iot"), **more)


class OtherBuild:
    """A process for a database of the build in another folder. It runs `program`, which calls `serve`, and ends with
    this one."""

    name = "before"

    def __init__(self, folder, program, definitions):
        command, environment = [sys.executable, program, "child"], os.environ | {"PYTHONPATH": folder}
        self.process = subprocess.Popen(command, env=environment, stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.send(definitions)

    def send(self, job):
        pickle.dump(job, self.process.stdin)
        self.process.stdin.flush()

    def run(self, *job):
        try:
            self.send(job)
            return pickle.load(self.process.stdout)
        except (EOFError, BrokenPipeError):
            raise SystemExit(f"the other build has ended at: {job}") from None

    def close(self):
        with self.process:
            self.process.kill()


def serve(make):
    """What that process does: `make` gives from the definitions what answers each job."""
    signal.signal(signal.SIGINT, signal.SIG_IGN)  # it ends with its pipes
    with contextlib.suppress(EOFError, BrokenPipeError):
        answer = make(pickle.load(sys.stdin.buffer))
        while True:
            pickle.dump(answer(*pickle.load(sys.stdin.buffer)), sys.stdout.buffer)
            sys.stdout.flush()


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
