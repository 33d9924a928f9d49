"""An engine in a process of its own, so that nobody shares memory, threads or an allocator with another."""

import contextlib
import dataclasses
import math
import multiprocessing
import pathlib
import re
import shutil
import signal
import time
import zlib

from queries import data
from queries.engines import TooSlow
from queries.lines import LINES


@dataclasses.dataclass
class Run:
    seconds: float  # of one statement; infinite when the engine gave up
    cores: float  # how many were busy on average
    peak_mb: float  # of the whole process
    duration: float  # of the whole run


def measure(engine, line):
    with line.surroundings(engine):
        pathlib.Path("/proc/self/clear_refs").write_text("5")  # forgets the peak so far
        begin, cpu_begin = time.perf_counter(), time.process_time()
        try:
            seconds = line.time(engine)
        except TooSlow:
            seconds = math.inf
        duration, cpu = time.perf_counter() - begin, time.process_time() - cpu_begin
        peak_kb = re.search(r"VmHWM:\s*(\d+)", pathlib.Path("/proc/self/status").read_text())[1]
    return Run(seconds, cpu / duration, int(peak_kb) / 1024, duration)


def summarize(engine, line):
    """The number of rows, and for each column a sum that depends on their order."""

    def number(value):
        return zlib.crc32(str(value).encode()) if value is None or isinstance(value, str) else value

    with line.surroundings(engine):
        rows = line.answer(engine)
    return [len(rows), *(sum(place * number(v) for place, v in enumerate(column, 1)) for column in zip(*rows))]


def same_summaries(a, b):
    """Engines add REALs in different orders."""
    return len(a) == len(b) and all(
        math.isclose(x, y, rel_tol=1e-9) if isinstance(x, float) or isinstance(y, float) else x == y
        for x, y in zip(a, b)
    )


def load(engine, fill):
    fill(engine)
    engine.finish_loading()


def make_files(kind, folder, fill):
    with contextlib.closing(kind(folder)) as engine:
        load(engine, fill)


def serve(kind, folder, fill, pipe):
    signal.signal(signal.SIGINT, signal.SIG_IGN)  # it ends with its pipe, and cleans up
    with contextlib.closing(kind(folder)) as engine, contextlib.suppress(EOFError, BrokenPipeError):
        if not kind.keeps_files:
            load(engine, fill)
        pipe.send("ready")
        while True:
            action, name = pipe.recv()
            pipe.send(action(engine, LINES[name]))


def start(function, *arguments):
    process = multiprocessing.get_context("spawn").Process(target=function, args=arguments)
    process.start()
    return process


def provide_files(kind, folder, fill):
    """They are kept until the way to make them changes. Whoever makes them does not measure."""
    stamp = folder / f"made-{zlib.crc32(pathlib.Path(data.__file__).read_bytes()):08x}"
    if stamp.exists():
        return
    shutil.rmtree(folder, ignore_errors=True)
    folder.mkdir(parents=True)
    maker = start(make_files, kind, folder, fill)
    maker.join()
    if maker.exitcode != 0:
        raise SystemExit(f"{kind.name} could not make {folder}")
    stamp.touch()


class EngineProcess:
    def __init__(self, kind, data_folder, fill):
        self.name = kind.name
        folder = data_folder / f"{fill.__name__}-{kind.name}"
        if kind.keeps_files:
            provide_files(kind, folder, fill)
        self.pipe, other_end = multiprocessing.Pipe()
        self.process = start(serve, kind, folder, fill, other_end)
        other_end.close()
        self.receive()

    def receive(self):
        try:
            return self.pipe.recv()
        except EOFError:
            raise SystemExit(f"the process of {self.name} has ended") from None

    def ask(self, action, line):
        self.pipe.send((action, line.name))
        return self.receive()

    def close(self):
        self.pipe.close()
        self.process.join()
