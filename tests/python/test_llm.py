"""LLMClient against a server in this very process: a call that kept the interpreter lock would get no answer."""

import gzip
import json
import os
import pathlib
import signal
import sys
import time

import pytest

from vorlanedb import LLMClient, LlmError

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from llm_server import RESET, Server, answer

KEY = "sk-marked-key"
HELLO = {"messages": [{"role": "user", "content": "hi"}]}
TOOLS = [{"name": "search"}, {"name": "fetch"}]
FORCED = {"tools": TOOLS, "tool_choice": "any"}
MIB = 2**20


def chat(reason="stop", usage=None, **message):
    return {"choices": [{"message": message, "finish_reason": reason}], "usage": usage}


GOOD = json.dumps(chat(content="hello")).encode()


@pytest.fixture(autouse=True)
def environment(monkeypatch):
    for name in list(os.environ):
        if name.upper().endswith(("_PROXY", "_API_KEY", "_BASE_URL")) or name.startswith("VORLANE_"):
            monkeypatch.delenv(name)


@pytest.fixture
def connect(monkeypatch):
    def make(url, provider="openai", model="gpt-5", **variables):
        variables = {f"{provider.upper()}_BASE_URL": url, "OPENAI_API_KEY": KEY, **variables}
        for name, value in variables.items():
            monkeypatch.setenv(name, value)
        return LLMClient.provider(provider, model)

    return make


def outcome(client, request=HELLO):
    try:
        return client.complete(request)["content"]
    except LlmError as error:
        return str(error)


def test_request_on_the_wire(connect):
    signed = {"extra_content": {"google": {"thought_signature": "s"}}}
    earlier_call = {"id": "1", "name": "search", "arguments": {"b": 1, "a": "ü"}, **signed}
    request = {
        "messages": [
            {"role": "system", "content": "Be brief."},
            {"role": "assistant", "tool_calls": [earlier_call]},
            {"role": "tool", "call_id": "1", "content": "none", "is_error": True},
        ],
        "tools": [{"name": "search", "description": "Finds."}],
        "tool_choice": {"name": "search"},
        "max_tokens": 9,
        "temperature": 0.9,
        "seed": 2**64 - 1,
        "stop": ["END"],
        "effort": "MED",
        "output_schema": {"type": "object"},
    }
    usage = {"prompt_tokens": 10**6, "completion_tokens": 10**6}
    calls = [{"id": "2", "function": {"name": "search", "arguments": '{"q": 1}'}, **signed}]
    with Server(answer(chat("tool_calls", usage, content=None, tool_calls=calls))) as server:
        assert connect(server.url + "/v1//").complete(request) == {
            "content": "",
            "tool_calls": [{"id": "2", "name": "search", "arguments": {"q": 1}, **signed}],
            "usage": {"input_tokens": 10**6, "output_tokens": 10**6, "cost_usd": 11.25},
            "finish_reason": "tool_use",
        }
        local_request = {**HELLO, "max_tokens": 9, "tool_choice": "Any", "temperature": 0.9}
        local = connect(server.url, "ollama", "gpt-4").complete(local_request)
        assert local["usage"]["cost_usd"] is None

    (head, body), (local_head, local_body) = server.requests
    assert head.startswith("POST /v1/chat/completions HTTP/1.1")
    assert f"authorization: Bearer {KEY}\ncontent-type: application/json\n" in head
    call = {"id": "1", "type": "function", "function": {"name": "search", "arguments": '{"a":"ü","b":1}'}, **signed}
    assert json.loads(body) == {
        "model": "gpt-5",
        "messages": [
            {"role": "system", "content": "Be brief."},
            {"role": "assistant", "content": None, "tool_calls": [call]},
            {"role": "tool", "tool_call_id": "1", "content": "none"},
        ],
        "tools": [{"type": "function", "function": {"name": "search", "description": "Finds.", "parameters": {}}}],
        "tool_choice": {"type": "function", "function": {"name": "search"}},
        "max_completion_tokens": 9,  # but no temperature, which the model would refuse
        "seed": 2**64 - 1,
        "stop": ["END"],
        "reasoning_effort": "medium",
        "response_format": {
            "type": "json_schema",
            "json_schema": {"name": "vorlane_structured_output", "strict": True, "schema": {"type": "object"}},
        },
    }
    assert "authorization: Bearer ollama\n" in local_head
    messages = b'"messages":[{"content":"hi","role":"user"}]'
    assert local_body == b'{"max_tokens":9,%b,"model":"gpt-4","temperature":0.9}' % messages


@pytest.mark.parametrize(
    "model, sent",
    [
        ("gpt-4o", {"temperature": 0, "tool_choice": "required"}),
        ("gpt-5.4", {"reasoning_effort": "none", "tool_choice": "required"}),
        ("claude-fable-5-1", {}),
    ],
)
def test_what_a_model_refuses_is_left_out(connect, model, sent):
    with Server(answer(chat())) as server:
        client = connect(server.url, model=model)
        client.complete({**HELLO, **FORCED, "temperature": 0})
        client.complete(HELLO)
    asked, plain = (json.loads(body) for _, body in server.requests)
    assert {key: asked[key] for key in ("temperature", "reasoning_effort", "tool_choice") if key in asked} == sent
    assert "reasoning_effort" not in plain


def recovered(name, arguments):
    return {"tool_calls": [{"id": f"recovered_{name}", "name": name, "arguments": arguments}]}


def calls_with(*arguments):
    return [{"function": {"name": "f", "arguments": text}} for text in arguments]


ONLY_TOOL = {"tools": TOOLS[:1], "tool_choice": "any"}
NO_CALL = {"tool_calls": [], "finish_reason": "stop"}
COUNTS = {"prompt_tokens": 10, "completion_tokens": 5}

# What the request asks beside its message, what the server answers, and a part of the result.
ANSWERS = [
    ({}, {"choices": [{"message": None}]}, {"content": "", "finish_reason": "error", "usage": None}),
    ({}, chat("length", content=[{"text": "a"}]), {"content": "", "finish_reason": "length"}),
    ({}, chat("content_filter", content="", refusal="no"), {"content": "no", "finish_reason": "content_filter"}),
    ({}, chat(content="a", refusal="no", tool_calls=calls_with("{}")), {"content": "no", "tool_calls": []}),
    ({}, chat(tool_calls=calls_with("{}", "{bad")), {"tool_calls": [], "finish_reason": "tool_use"}),
    ({}, chat(tool_calls=calls_with("")), {"tool_calls": [], "finish_reason": "tool_use"}),
    ({}, chat("length", tool_calls=calls_with("{}")), {"finish_reason": "length"}),
    ({}, chat("length", content="So", tool_calls=calls_with("{")), {"tool_calls": [], "finish_reason": "tool_use"}),
    (FORCED, chat(content='So: {"name": "fetch", "arguments": {"a": 1}} then {'), recovered("fetch", {"a": 1})),
    (FORCED, chat(content='{"name": "fetch", "arguments": 1, "parameters": 2}'), recovered("fetch", 2)),
    (FORCED, chat(content='{"name": "other"}'), NO_CALL),
    (FORCED, chat(content='{"q": 1}'), NO_CALL),
    (ONLY_TOOL, chat(content=r'{"q": "\"}"}'), recovered("search", {"q": '"}'})),
    (ONLY_TOOL, chat(content='{"tool_calls": []}'), NO_CALL),
    (ONLY_TOOL, chat(content='{"q": "\\'), NO_CALL),
    ({"tools": TOOLS[:1]}, chat(content='{"q": 1}'), NO_CALL),
    ({}, chat(usage={**COUNTS, "total_tokens": 14}), {"usage": None}),
    ({}, chat(usage={**COUNTS, "total_tokens": 2**32 + 10}), {"usage": None}),
    ({}, chat(usage={**COUNTS, "prompt_tokens": 2**32}), {"usage": None}),
    (
        {},
        chat(usage={**COUNTS, "total_tokens": 115}),
        {"usage": {"input_tokens": 10, "output_tokens": 105, "cost_usd": None}},
    ),
]


@pytest.mark.parametrize("asked, answered, expected", ANSWERS)
def test_answers(connect, asked, answered, expected):
    with Server(answer(answered)) as server:
        result = connect(server.url, model="unpriced").complete({**HELLO, **asked})
    assert {key: result[key] for key in expected} == expected


MALFORMED = "llm backend error: malformed response body: json: "
TRANSPORT = "llm transport error: "
GZIP = ["Content-Encoding: gzip"]
CHUNKED = b"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"
LONG_HEADER = b"A: " + b"b" * 1000 + b"\r\n"  # of short ones, newer versions of libcurl take 5,000 only

ESCAPES = ("\\-", "\\u002D", "\\\\\\-", "\\\\u002d", "%2d", "&#x2D;", "&#45;")
ESCAPED_KEYS = " ".join(KEY.replace("-", escape) for escape in ESCAPES)

# What a server does, and how the outcome begins. A whole outcome ends with "$".
MISBEHAVIOUR = {
    "in pieces": ([answer(GOOD)[:9], 0.1, answer(GOOD)[9:-9], 0.1, answer(GOOD)[-9:]], "hello$"),
    "early hints": ([b"HTTP/1.1 103 Hints\r\n\r\n", answer(GOOD + b"\n", 299)], "hello$"),
    "gzip": ([answer(gzip.compress(GOOD), headers=GZIP)], "hello$"),
    "10 MiB": ([answer(GOOD.ljust(10 * MIB))], "hello$"),
    "one byte more": ([answer(GOOD.ljust(10 * MIB + 1))], MALFORMED),
    "more when decoded": ([answer(gzip.compress(GOOD.ljust(11 * MIB)), headers=GZIP)], MALFORMED),
    "endless trailers": ([CHUNKED + b"0\r\n" + LONG_HEADER * 2000, 30], MALFORMED + "the headers are larger"),
    "invalid gzip": ([answer(GOOD, headers=GZIP)], MALFORMED),
    "text after the document": ([answer(GOOD + b"x")], MALFORMED + "trailing characters"),
    "empty body": ([answer(b"")], MALFORMED),
    "no choices": ([answer({"choices": []})], "llm backend error: openai: missing choices$"),
    "no message": ([answer({"choices": [{}]})], "llm backend error: openai: missing message$"),
    "slow head": ([b"HTTP/1.1 200 OK\r\n", *[0.3, b"A: b\r\n"] * 30], TRANSPORT + "timeout"),
    "slow body": ([answer(GOOD + b" " * 30)[:-30], *[0.3, b" "] * 30], MALFORMED + "timeout"),
    "no answer": ([], TRANSPORT),
    "head cut off": ([b"HTTP/1.1 200 OK\r\nA: b\r\n"], TRANSPORT),
    "body cut off": ([answer(GOOD + b" ")[:-1]], MALFORMED),
    "reset": ([RESET], TRANSPORT),
    "no HTTP": ([b"SSH-2.0-OpenSSH\r\n\r\n"], TRANSPORT),
    "199": ([answer(b"", 199)], "llm http 199: $"),
    "500 characters": ([answer("ü".encode() * 500, 429)], f"llm http 429: {'ü' * 500}$"),
    "501 characters": ([answer("ü".encode() * 501, 429)], f"llm http 429: {'ü' * 500}...$"),
    "no UTF-8": ([answer(b"a\xff", 500)], "llm http 500: <no body>$"),
    "no UTF-8 as text": ([answer(b"a\xff", 500, ["Content-Type: text/plain"])], "llm http 500: a\ufffd$"),
    "a page for the terminal": ([answer(b"a\x1b[2J\n", 500)], "llm http 500: a\\x1B[2J\\n$"),
    "error cut off": ([answer(b"busy", 503)[:-1]], "llm http 503: <no body>$"),
    "the key comes back": ([answer(f"bad {KEY}!".encode(), 401)], "llm http 401: bad ***!$"),
    "the key escaped": ([answer(ESCAPED_KEYS.encode(), 401)], f"llm http 401: {' '.join(['***'] * len(ESCAPES))}$"),
    "the key at the cut": ([answer(f"{'x' * 495}{KEY}".encode(), 401)], f"llm http 401: {'x' * 495}***$"),
}


@pytest.mark.parametrize("name", MISBEHAVIOUR)
def test_misbehaving_server(connect, name):
    script, expected = MISBEHAVIOUR[name]
    seconds = "1" if name.startswith("slow") else "30"
    with Server(*script) as server:
        began = time.monotonic()
        assert (outcome(connect(server.url, VORLANE_AI_LLM_TIMEOUT_SECS=seconds)) + "$").startswith(expected)
        assert time.monotonic() - began < 5
    assert len(server.requests) == 1


def test_redirect_is_not_followed(connect):
    with Server(answer(GOOD)) as other, Server(answer(b"moved", 307, [f"Location: {other.url}"])) as server:
        assert outcome(connect(server.url)) == "llm http 307: moved"
        assert not other.served.is_set()


@pytest.mark.parametrize(
    "seconds, expected", [("0", TRANSPORT), ("+0", TRANSPORT), (" 0", "hello"), (str(2**64 - 1), "hello")]
)
def test_time_limit(connect, seconds, expected):
    with Server(answer(GOOD)) as server:
        assert outcome(connect(server.url, VORLANE_AI_LLM_TIMEOUT_SECS=seconds)).startswith(expected)


def test_proxy_is_chosen_when_the_client_is_made(connect):
    with Server(answer(GOOD)) as server, Server(answer(chat(content="proxied"))) as proxy:
        direct = connect(server.url)
        proxied = connect(server.url, HTTP_PROXY=proxy.url, http_proxy="http://127.0.0.1:1")
        exempt = connect(server.url, NO_PROXY="127.0.0.1")
        assert [outcome(client) for client in (direct, proxied, exempt)] == ["hello", "proxied", "hello"]
    for address in ("http://user:pass#word@127.0.0.1:1", "gopher://user:password@127.0.0.1:1"):
        client = connect(server.url, HTTP_PROXY=address, NO_PROXY="")
        assert outcome(client) == TRANSPORT + "bad URL of the proxy"


def test_ctrl_c_ends_the_wait(connect):
    def interrupt(*_):
        os.kill(os.getpid(), signal.SIGINT)
        return b""

    previous = signal.signal(signal.SIGINT, signal.default_int_handler)
    try:
        with Server(interrupt, 30) as server, pytest.raises(KeyboardInterrupt):
            began = time.monotonic()
            connect(server.url).complete(HELLO)
        assert time.monotonic() - began < 2
    finally:
        signal.signal(signal.SIGINT, previous)


def test_what_is_never_sent(connect):
    effort = "llm request unsupported: {}: request effort={} is not supported by model {} under profile {}".format
    with Server(answer(GOOD)) as server:
        url = server.url
        refused = [
            (connect(url, model="gpt-4o"), {"effort": "high"}, effort("openai", "high", "gpt-4o", "unsupported")),
            (connect(url), {"effort": "max"}, effort("openai", "max", "gpt-5", "reasoning-effort-low-medium-high-v1")),
            (
                connect(url, "gemini", "g", GEMINI_API_KEY="", VORLANE_GEMINI_REASONING_EFFORT="high"),
                {"effort": "low"},
                effort("gemini", "low", "g", "unsupported"),
            ),
            (
                connect(url, "ollama"),
                {"output_schema": None},
                "llm request unsupported: ollama: strict output_schema is not supported by this client",
            ),
            (connect(url, OPENAI_API_KEY=KEY + "\nx: y"), {}, TRANSPORT + "invalid value of the header authorization"),
            (connect(url.removeprefix("http://")), {}, TRANSPORT + "bad URL: it must begin with http:// or https://"),
        ]
        for client, asked, expected in refused:
            assert outcome(client, {**HELLO, **asked}) == expected
        assert not server.served.is_set()


def test_choosing_a_provider(monkeypatch):
    with pytest.raises(LlmError, match="^llm provider 'claude' requires ANTHROPIC_API_KEY to be set$"):
        LLMClient.provider("claude", "m")
    assert LLMClient.from_env("APP", "mock", "m").model_id == "mock"
    monkeypatch.setenv("ANTHROPIC_API_KEY", "")
    monkeypatch.setenv("APP_PROVIDER", "claude")
    monkeypatch.setenv("APP_MODEL", "chosen")
    assert LLMClient.from_env("APP", "mock", "m").model_id == "chosen"
    monkeypatch.setenv("APP_PROVIDER", "")
    with pytest.raises(LlmError, match=r"^unknown llm provider '' \(valid: mock, claude, openai, ollama, gemini\)$"):
        LLMClient.from_env("APP", "mock", "m")


def test_mock():
    client = LLMClient.mock()
    assert client.complete(HELLO) == {"content": "mock", "tool_calls": [], "usage": None, "finish_reason": "stop"}
    assert outcome(client) == "llm backend error: mock: no scripted responses left"
    assert client.replay_misses is None
    call = {"role": "assistant", "tool_calls": [{"name": "ls", "arguments": {"path": "/"}}]}
    conversations = [[], HELLO["messages"], [call], [{"role": "user", "content": "ü" * 5}] * 2]
    assert [client.count_tokens(messages) for messages in conversations] == [0, 1, 3, 5]


def saying(**message):
    return {"messages": [message]}


BAD_REQUESTS = [
    ([], ValueError, "request must be a dict"),
    ({"tools": 1}, ValueError, "request missing 'messages'"),
    ({"messages": "hi"}, TypeError, ""),
    ({"messages": [1]}, ValueError, "message must be a dict"),
    (saying(), ValueError, "message missing 'role'"),
    (saying(role="User"), ValueError, "unknown message role 'User' (system|user|assistant|tool)"),
    (saying(role="tool", content=1), ValueError, "tool message requires 'call_id'"),
    (saying(role="tool", call_id="", is_error=1), TypeError, ""),
    (saying(role="assistant", tool_calls=[{}]), ValueError, "tool call missing 'name'"),
    ({**HELLO, "tools": [{}]}, ValueError, "tool spec missing 'name'"),
    ({**HELLO, "tool_choice": "NONE"}, ValueError, "unknown tool_choice 'none' (auto|any|{type:tool,name})"),
    ({**HELLO, "tool_choice": None}, ValueError, "tool_choice must be a dict"),
    ({**HELLO, "tool_choice": {"type": "tool"}}, ValueError, "tool_choice tool requires 'name'"),
    ({**HELLO, "max_tokens": None}, TypeError, ""),
    ({**HELLO, "max_tokens": 2**32}, OverflowError, ""),
    ({**HELLO, "effort": "Utmost", "seed": -1}, ValueError, "unknown effort 'utmost' (low|medium|high|max)"),
    ({**HELLO, "stop": "END"}, TypeError, ""),
]


@pytest.mark.parametrize("asked, exception, text", BAD_REQUESTS)
def test_bad_requests(asked, exception, text):
    with pytest.raises(exception) as refusal:
        LLMClient.mock().complete(asked)
    assert text in str(refusal.value)
