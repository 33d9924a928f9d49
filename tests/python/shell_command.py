"""The command `vorlanedb` as the tests of the shell run it: from outside, with pipes or in a terminal."""

import fcntl
import os
import pathlib
import re
import select
import struct
import subprocess
import sys
import termios
import time

import pyte

import vorlanedb

# What pip makes of the line in pyproject.toml.
PROJECT = (pathlib.Path(__file__).parents[2] / "pyproject.toml").read_text()
MODULE, FUNCTION = re.search(r'^vorlanedb = "(.*):(.*)"$', PROJECT, re.MULTILINE).groups()
COMMAND = [sys.executable, "-c", f"import sys; from {MODULE} import {FUNCTION}; sys.exit({FUNCTION}())"]

PASSPHRASE = "0pen-sesame"
OPEN = ["n.db", "--passphrase", PASSPHRASE]
PATIENCE = 30  # seconds


def connect(path):
    return vorlanedb.connect(str(path), key=PASSPHRASE, options=vorlanedb.DatabaseOptions(argon2_profile="iot"))


def environment(home):
    return {"HOME": str(home), "PYTHONPATH": str(pathlib.Path(vorlanedb.__file__).resolve().parents[1])}


def start(folder, arguments, **streams):
    streams = dict.fromkeys(("stdin", "stdout", "stderr"), subprocess.PIPE) | streams
    return subprocess.Popen([*COMMAND, *arguments], cwd=folder, env=environment(folder), **streams)


def run(folder, arguments, stdin=""):
    """Output, errors and exit code."""
    with start(folder, arguments, start_new_session=True) as process:
        output, errors = process.communicate(stdin.encode(), PATIENCE)
    return output.decode(), errors.decode(), process.returncode


class Terminal:
    """The shell in a window, and somebody who types and looks at it."""

    def __init__(self, folder, arguments, columns=80, rows=24):
        self.master, self.slave = os.openpty()
        self.screen = pyte.Screen(columns, rows)
        self.stream = pyte.ByteStream(self.screen)
        self.received = b""
        self.resize(columns, rows)
        self.mode_before = termios.tcgetattr(self.slave)
        self.process = start(
            folder,
            arguments,
            **dict.fromkeys(("stdin", "stdout", "stderr"), self.slave),
            start_new_session=True,
            preexec_fn=lambda: fcntl.ioctl(0, termios.TIOCSCTTY, 0),
        )

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.kill()
        self.process.wait()
        os.close(self.master)
        os.close(self.slave)

    def resize(self, columns, rows):
        self.screen.resize(rows, columns)
        fcntl.ioctl(self.master, termios.TIOCSWINSZ, struct.pack("HHHH", rows, columns, 0, 0))

    def lines(self):
        """What the window shows, without the empty rows at its end."""
        rows = (self.screen.buffer[row] for row in range(self.screen.lines))
        texts = ("".join(row[column].data for column in range(self.screen.columns)).rstrip() for row in rows)
        return "\n".join(texts).rstrip().split("\n")

    def look(self, seconds=0.01):
        while select.select([self.master], [], [], seconds)[0]:
            data = os.read(self.master, 1 << 16)
            self.received += data
            self.stream.feed(data)
            seconds = 0

    def type(self, keys):
        keys = keys.encode()
        while keys:
            keys = keys[os.write(self.master, keys[:1024]) :]
            self.look(0)

    def wait_until(self, condition):
        deadline = time.monotonic() + PATIENCE
        while not condition():
            assert time.monotonic() < deadline, "\n".join(self.lines())
            self.look()

    def wait_for(self, *last_lines):
        self.wait_until(lambda: self.lines()[-len(last_lines) :] == list(last_lines))

    def enter(self, line, *answer, prompt="vorlane>"):
        """Types a line, and waits for the last lines of its answer and the next prompt."""
        seen = len(self.received)
        self.type(line + "\r")
        self.wait_until(lambda: b"\n" in self.received[seen:])
        self.wait_for(*answer, prompt)

    def leave(self):
        """Ctrl-D, which must leave the terminal as it was found."""
        self.type("\x04")
        self.wait_until(lambda: self.process.poll() is not None)
        assert self.process.returncode == 0
        assert termios.tcgetattr(self.slave) == self.mode_before
