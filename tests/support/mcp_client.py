"""A client of `python -m vorlanedb.mcp` that hides nothing of the lines it sends and gets."""

import itertools
import json
import os
import subprocess
import sys

PASSPHRASE = "pass"
UNLIMITED = ("--tool-rate-limit", "4294967295")


def server_command(path, *options):
    return [sys.executable, "-m", "vorlanedb.mcp", "--db", str(path), "--embedder", "mock", *options]


class Refused(Exception):
    """The text of a tool's result that is an error."""


class Client:
    def __init__(self, command):
        environment = {**os.environ, "VORLANE_KEY": PASSPHRASE}
        pipe = subprocess.PIPE
        self.process = subprocess.Popen(command, env=environment, stdin=pipe, stdout=pipe, stderr=pipe)
        self.ids = itertools.count(1)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        if self.process.returncode is None:
            self.close()

    def close(self):
        """The exit code, and the lines of standard error."""
        _, errors = self.process.communicate(timeout=60)
        return self.process.returncode, errors.decode().splitlines()

    def write(self, line):
        self.process.stdin.write(line + b"\n")
        self.process.stdin.flush()

    def read(self):
        return self.process.stdout.readline().removesuffix(b"\n")

    def send(self, method, **params):
        """Returns the id of the request."""
        request = {"jsonrpc": "2.0", "id": next(self.ids), "method": method, "params": params}
        self.write(json.dumps(request).encode())
        return request["id"]

    def ask(self, method, **params):
        self.send(method, **params)
        return json.loads(self.read())

    def initialize(self):
        self.ask("initialize", protocolVersion="2025-11-25", capabilities={}, clientInfo={"name": "", "version": ""})
        self.write(b'{"jsonrpc":"2.0","method":"notifications/initialized"}')
        return self

    def call(self, tool, **arguments):
        result = self.ask("tools/call", name=tool, arguments=arguments)["result"]
        if result["isError"]:
            raise Refused(result["content"][0]["text"])
        return result["structuredContent"]
