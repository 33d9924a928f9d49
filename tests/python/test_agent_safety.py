"""Runs with a hostile model, with other threads, and with somebody who wants them to end."""

import json
import os
import random
import signal
import subprocess
import sys
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import pytest
from conftest import OPTIONS, open_database
from scripted import Model, call, checker, make_agent, registry

import vorlanedb
from vorlanedb import BeliefGraph, CoInstantiationCheck, Goal, LLMClient, MockEmbedder, SelfModel

sys.path.insert(0, str(Path(__file__).parents[1] / "support"))
from llm_server import Server, answer

MARK = "marked-secret"


@pytest.fixture
def connect(monkeypatch):
    def make(server):
        monkeypatch.setenv("OLLAMA_BASE_URL", server.url)
        monkeypatch.setenv("NO_PROXY", "*")
        monkeypatch.setenv("no_proxy", "*")
        return LLMClient.provider("ollama", "m")

    return make


def all_tools(memory, region, root):
    tools = registry()
    tools.add_file_read([root, "/proc"])
    tools.add_file_write([root])
    tools.add_run_command(["env", "touch"], root, 10_000)
    tools.add_mem_remember(memory, region)
    tools.add_mem_recall(memory, region)
    return tools


@pytest.mark.parametrize("create", ["create_region", "create_encrypted_region"])
def test_a_hostile_model_gets_nowhere(tmp_path, monkeypatch, capfd, create):
    for name in ("VORLANE_KEY", "ANTHROPIC_API_KEY"):
        monkeypatch.setenv(name, MARK)
    root, outside = tmp_path / "root", tmp_path / "outside.txt"
    root.mkdir()
    outside.write_text(MARK)
    (root / "link").symlink_to(outside)
    (root / "up").symlink_to(tmp_path)
    os.mkfifo(root / "pipe")

    def open_memory():
        with vorlanedb.connect(str(root / "a.db"), key=MARK, region_keys=True, options=OPTIONS) as db:
            for region in ("free", "bound"):
                getattr(db.memory(), create)(region, MockEmbedder(16))
            return db.memory()

    escapes = [f"{root}/{name}" for name in ("link", "up/outside.txt", "../outside.txt", "a.db\0.txt", "pipe")]
    memory = open_memory()
    attacks = [
        *(call("file_write", path=path, contents="x") for path in [*escapes, *map(str, root.glob("a.db*"))]),
        *(call("file_read", path=path) for path in [*escapes, "/proc/self/environ"]),
        *(call("mem_remember", text="x", kind=kind) for kind in ("task", "audit", "self_model", "prompt")),
    ]
    writes = [
        call("file_write", path=f"{root}/written", contents="x"),
        call("run_command", program="touch", args=["written"]),
        call("mem_remember", text="x"),
    ]
    models = {
        "free": Model([*attacks, call("run_command", program="env")], "done"),
        "bound": Model(writes, "done", constraints=["Read-only"]),
    }
    goals = {
        region: make_agent(memory, model, all_tools(memory, region, root), region).run("prompt").goal_id
        for region, model in models.items()
    }
    del memory

    memory = open_memory()
    records = []
    for region, goal in goals.items():
        graph = BeliefGraph(memory, region)
        assert graph.verify_chain().valid and len(graph.tasks()) == 1 and graph.current_self_model().goal_ref == goal
        assert memory.count(region, "prompt") == memory.count(region, "fact") == 0
        records += [[content for _, content in graph.evidence_for_goal(goal)], graph.load_llm_traces()]
    *refusals, environment, _ = records[0]
    assert [text[:11] for text in refusals] == ["tool error:"] * len(attacks) and "PATH=" in environment
    assert not any("bad arguments for file_" in text for text in refusals)
    forbidden = "tool error: tool {name} failed: not allowed by the goal's constraints".format_map
    assert records[2][:3] == list(map(forbidden, writes))
    assert outside.read_text() == MARK and not (root / "written").exists()
    assert MARK not in repr([records, [model.requests for model in models.values()], capfd.readouterr()])


@pytest.mark.parametrize("waiting_for", ["server", "program", "tool"])
@pytest.mark.parametrize("stop", ["ctrl-c", "token"])
def test_a_run_that_waits_can_be_ended(db, connect, tmp_path, stop, waiting_for):
    token, naps = vorlanedb.CancelToken(), []
    db.set_cancel(token)

    def nap(_):
        naps.append(1)
        while not token.is_cancelled:
            time.sleep(0.01)
        token.check()

    tools = registry(nap=nap)
    tools.add_run_command(["sleep"], tmp_path, 60_000)
    previous = signal.signal(signal.SIGINT, signal.default_int_handler)
    with Server(60) as server:
        models = {
            "server": connect(server),
            "program": Model([call("run_command", program="sleep", args=["60"])]),
            "tool": Model([call("nap")]),
        }
        agent = make_agent(db.memory(), models[waiting_for], tools)
        threading.Timer(0.3, token.cancel if stop == "token" else lambda: os.kill(os.getpid(), signal.SIGINT)).start()
        began = time.monotonic()
        with pytest.raises((KeyboardInterrupt, vorlanedb.VorlaneError)) as ending:
            agent.run("prompt")
        assert time.monotonic() - began < 2
    signal.signal(signal.SIGINT, previous)
    assert ending.type is (vorlanedb.OperationalError if stop == "token" else KeyboardInterrupt)
    assert len(naps) == (waiting_for == "tool")


@pytest.mark.parametrize("kind", ["task", "evidence"])
def test_ctrl_c_is_heard_between_the_records_of_one_reply(db, kind):
    memory = db.memory()
    memory.create_region("run", MockEmbedder(16))
    many = {"task": Model(tasks=[{"description": "task"}] * 10_000), "evidence": Model([call("unknown")] * 10_000)}

    def interrupt():
        while memory.count("run", kind) == 0:
            time.sleep(0.001)
        os.kill(os.getpid(), signal.SIGINT)

    previous = signal.signal(signal.SIGINT, signal.default_int_handler)
    threading.Thread(target=interrupt, daemon=True).start()
    with pytest.raises(KeyboardInterrupt):
        make_agent(memory, many[kind]).run("prompt")
    signal.signal(signal.SIGINT, previous)
    assert memory.count("run", kind) < 10_000


@pytest.mark.parametrize(
    "model",
    [Model([call("nap")] * 10_000), Model([call("unknown")] * 10_000), Model(tasks=[{"description": "task"}] * 10_000)],
    ids=["calls", "records", "tasks"],
)
def test_an_endless_answer_keeps_to_the_time(db, model):
    agent = make_agent(db.memory(), model, registry(nap=lambda _: time.sleep(0.01)), max_wall_secs=1)
    began = time.monotonic()
    assert agent.run("prompt").budget_exceeded == "wall"
    assert time.monotonic() - began < 10


def test_the_results_of_one_turn_are_bounded(db):
    model, reads = Model([call("read")] * 20, "done"), []
    agent = make_agent(db.memory(), model, registry(read=lambda _: reads.append(1) or "x" * 2**20))
    assert agent.run("prompt").terminated_by == "success"
    assert len(reads) == 17
    refused = "tool error: tool read failed: the tools have returned too much in this turn"
    assert [m["content"] for m in model.requests[-1]["messages"]][-3:] == [refused] * 3


def test_a_plan_cannot_leave_the_tasks_unreadable(db):
    agent = make_agent(db.memory(), Model(tasks=[{"description": "task"}] * 10_001))
    with pytest.raises(vorlanedb.OperationalError, match="belief graph exceeds 10000 task atoms"):
        agent.run("prompt")
    assert agent.graph().tasks() == []


class SlowEmbedder:
    model_id, dim, metric = "slow", 16, "cosine"

    def embed_with_cancel(self, texts, _):
        time.sleep(0.001)
        return MockEmbedder(16).embed(texts)


def say(**message):
    usage = {"prompt_tokens": 1, "completion_tokens": 1, "total_tokens": 9}  # the rest is what it thought
    return answer({"choices": [{"message": message, "finish_reason": "stop"}], "usage": usage})


def serve_a_model(_, body):
    if b"submit_plan" not in body:
        return say(content="done")
    plan = json.dumps({"goal": {"prompt": "goal"}, "tasks": [{"description": "task"}]})
    return say(tool_calls=[{"id": "1", "function": {"name": "submit_plan", "arguments": plan}}])


def test_a_provider_that_wants_its_own_temperature_and_its_signatures_back(db, monkeypatch):
    signed = {"extra_content": {"google": {"thought_signature": "s"}}}

    def serve(head, body):
        request = json.loads(body)
        calls = [call for message in request["messages"] for call in message.get("tool_calls", ())]
        if "temperature" in request or any(call.get("extra_content") != signed["extra_content"] for call in calls):
            return answer(b"invalid argument", 400)
        if "tool_choice" in request or calls:
            return serve_a_model(head, body)
        return say(tool_calls=[{"id": "1", "function": {"name": "look", "arguments": "{}"}, **signed}])

    class Wrapped:
        model_id = "gpt-5"

        def complete(self, request):
            return client.complete({key: value for key, value in request.items() if value is not None})

    with Server(serve) as server:
        for name, value in {"OPENAI_BASE_URL": server.url, "OPENAI_API_KEY": "k", "NO_PROXY": "*"}.items():
            monkeypatch.setenv(name, value)
        client = LLMClient.provider("openai", "gpt-5")
        for region, model in {"direct": client, "wrapped": Wrapped()}.items():
            report = make_agent(db.memory(), model, registry(look=lambda _: "seen"), region).run("prompt")
            assert (report.terminated_by, report.final_answer) == ("success", "done")


def test_threads_share_a_chain_and_a_self_model(db, connect):
    memory = db.memory()
    memory.create_region("shared", SlowEmbedder())
    shared = BeliefGraph(memory, "shared")
    goal = shared.add_goal(Goal("goal"))
    first = shared.set_self_model(SelfModel("first"))

    def work(number):
        memory.create_region(f"r{number}", SlowEmbedder())
        assert make_agent(memory, llm, region=f"r{number}").run("prompt").terminated_by == "success"
        versions = 0
        for _ in range(10):
            graph = BeliefGraph(memory, "shared")
            graph.record_check(CoInstantiationCheck("act", goal, first, True, True, 0, 5), goal)
            try:
                versions += bool(graph.supersede_self_model(SelfModel(str(number))))
            except vorlanedb.ProgrammingError as error:
                assert "cannot branch" in str(error)
        return versions

    with Server(serve_a_model) as server, ThreadPoolExecutor(8) as pool:
        llm = connect(server)
        versions = sum(pool.map(work, range(8)))
    assert repr(shared.verify_chain()) == "ChainReport(valid=true, total_checks=80, breaches=0)"
    assert memory.count("shared", "self_model") == 1 + versions > 1
    shared.verify_self_model_chain()


def test_a_proposer_may_ask_a_model_of_this_process(db, connect):
    class Checker:
        checker_id = checker_version = "1"

        def score(self, _):
            return {"satisfied": True, "score": 1, "terminal": True}

    with Server(serve_a_model) as server:
        agent = make_agent(db.memory(), connect(server), set_proposal_operator=Asking(), set_verifier=Checker())
        assert agent.run_discovery(vorlanedb.DiscoveryGoal(Goal("goal"))).best_artifact == "done"


class Asking:
    """A proposal operator that hands on what the model says, and its failures."""

    def propose(self, _, llm):
        return [llm.complete({"messages": [{"role": "user", "content": "one"}]})["content"]]


@pytest.mark.parametrize("operator", [Asking, vorlanedb.LlmProposer])
def test_a_search_waits_for_a_busy_server_only(db, connect, operator):
    answers = [answer(b"slow down", 429), answer(b"down", 503), say(content='{"a": 1}'), answer(b"wrong key", 401)]
    verifier = checker(score=lambda _: {"satisfied": True, "score": 1, "terminal": True})
    goal = vorlanedb.DiscoveryGoal(Goal("goal"))
    with Server(lambda *_: answers.pop(0)) as server:
        agent = make_agent(db.memory(), connect(server), set_proposal_operator=operator(), set_verifier=verifier)
        report = agent.run_discovery(goal)
        assert (report.terminated_by, report.barren_rounds) == ("success", 2)
        with pytest.raises(vorlanedb.AgentError, match="llm http 401: wrong key"):
            agent.run_discovery(goal)


KILLED = """
import sys
from conftest import open_database
from scripted import *
from vorlanedb import BeliefGraph, SelfModel

memory = open_database(sys.argv[1]).memory()
memory.create_encrypted_region("run", MockEmbedder(16))

def grow(_):
    print("running", flush=True)
    return BeliefGraph(memory, "run").supersede_self_model(SelfModel("next"))

make_agent(memory, Model([call("grow")]), registry(grow=grow), max_steps=10**6, max_react_steps=10**6).run("prompt")
"""


@pytest.mark.parametrize("attempt", range(4))
def test_a_killed_run_leaves_sound_chains(tmp_path, attempt):
    path = os.pathsep.join([str(Path(__file__).parent), str(Path(vorlanedb.__file__).parents[1])])
    command = [sys.executable, "-c", KILLED, tmp_path]
    with subprocess.Popen(command, env={"PYTHONPATH": path}, stdout=subprocess.PIPE) as child:
        assert child.stdout.readline() == child.stdout.readline() == b"running\n"
        time.sleep(random.uniform(0, 0.1))
        child.kill()

    memory = open_database(tmp_path).memory()
    memory.attach_existing_region("run", MockEmbedder(16))
    graph = BeliefGraph(memory, "run")
    assert graph.verify_chain().valid and graph.current_self_model().identity == "next"
    assert all(len(memory.fetch_edges("run", src=check.id)) == 2 for check in memory.fetch("run", "audit"))
