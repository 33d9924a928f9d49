"""The MCP server with 10,000 encrypted memories, beside one made with the protocol's SDK that keeps texts in a Map.

That one is measured when scripts/mcp-clients has fetched the SDK.
"""

import pathlib
import random
import re
import sys
import tempfile
import time

from python_bench import measure

TOP = pathlib.Path(__file__).resolve().parents[1]
sys.path.insert(0, str(TOP / "tests" / "support"))
from mcp_client import UNLIMITED, Client, server_command

MEMORIES = 10_000
MAP_SERVER = TOP / "build" / "mcp-clients" / "map_server.mjs"


def sentence(seed, words=12):
    dice = random.Random(seed)
    return " ".join(f"word{dice.randrange(5000)}" for _ in range(words))


def store(client, count):
    for first in range(0, count, 1000):
        atoms = [{"text": sentence(key), "idempotency_key": str(key)} for key in range(first, first + 1000)]
        client.call("mem_remember_batch", atoms=atoms)


def milliseconds(work):
    begin = time.perf_counter()
    work()
    return (time.perf_counter() - begin) * 1e3


def peak_megabytes(process):
    return int(re.search(r"VmHWM:\s*(\d+)", pathlib.Path(f"/proc/{process.pid}/status").read_text())[1]) / 1024


def run(command):
    """Each measurement by its name. The server that is measured finds the memories of an earlier one, if it can."""
    with Client(command).initialize() as client:
        store(client, MEMORIES)
    with Client(command) as client:
        yield "first answer, ms", milliseconds(client.initialize)
        if not client.call("mem_get", ids=[1])["results"][0].get("found"):
            store(client, MEMORIES)
        yield "mem_get, µs", measure(lambda key: client.call("mem_get", ids=[key + 1]), MEMORIES)
        yield "first mem_recall, ms", milliseconds(lambda: client.call("mem_recall", query="word1"))
        yield "mem_recall, µs", measure(lambda key: client.call("mem_recall", query=sentence(key, 3)), 200)
        yield "mem_remember, µs", measure(lambda key: client.call("mem_remember", text=sentence(key)), 200)
        yield "memory, MB", peak_megabytes(client.process)


def hang_up_during_recall(command):
    """How long the server outlives a client that closes while the first recall opens 100,000 atoms."""
    with Client(command).initialize() as client:
        store(client, 10 * MEMORIES)
    with Client(command).initialize() as client:
        client.send("tools/call", name="mem_recall", arguments={"query": "word1"})
        time.sleep(0.05)
        outlived = milliseconds(client.close)
    with Client(command).initialize():  # the file opens at once
        return outlived


def main():
    with tempfile.TemporaryDirectory() as folder:
        ours = dict(run(server_command(f"{folder}/memory.db", *UNLIMITED)))
        theirs = dict(run(["node", MAP_SERVER])) if MAP_SERVER.exists() else {}
        ours["end during a recall, ms"] = hang_up_during_recall(server_command(f"{folder}/large.db", *UNLIMITED))
    print(f"{'':24}{'vorlane':>10}{'Map':>10}")
    for name, figure in ours.items():
        print(f"{name:24}{figure:10.1f}" + (f"{theirs[name]:10.1f}" if name in theirs else ""))


if __name__ == "__main__":
    main()
