"""A completion from a server in this process, beside the same exchange through urllib. Microseconds a call."""

import json
import os
import pathlib
import sys
import urllib.request

from python_bench import measure
from vorlanedb import LLMClient

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "support"))
from llm_server import Server, answer

CALLS = 2000
REQUEST = {"messages": [{"role": "user", "content": "What do the notes say?"}]}
ANSWER = {
    "choices": [{"message": {"content": "Buy milk."}, "finish_reason": "stop"}],
    "usage": {"prompt_tokens": 6, "completion_tokens": 3},
}


def through_urllib(url):
    body = json.dumps({"model": "m", **REQUEST}).encode()
    headers = {"authorization": "Bearer ollama", "content-type": "application/json"}
    with urllib.request.urlopen(urllib.request.Request(f"{url}/chat/completions", body, headers)) as response:
        return json.load(response)


def main():
    with Server(answer(ANSWER)) as server:
        os.environ.update(OLLAMA_BASE_URL=server.url, NO_PROXY="*", no_proxy="*")
        client = LLMClient.provider("ollama", "m")
        ours = measure(lambda _: client.complete(REQUEST), CALLS)
        theirs = measure(lambda _: through_urllib(server.url), CALLS)
    print(f"{'':24}{'vorlane':>10}{'urllib':>10}")
    print(f"{'completion':24}{ours:10.2f}{theirs:10.2f}")


if __name__ == "__main__":
    main()
