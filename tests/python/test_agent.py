"""Whole runs: how they end, what the model is told, and what they leave."""

import re
import subprocess
import sys
from pathlib import Path
from types import SimpleNamespace

import pytest
from scripted import Model, call, checker, fail, make_agent, registry

from vorlanedb import (
    AgentConfig,
    AgentError,
    LLMClient,
    LlmError,
    MockEmbedder,
    ProgrammingError,
    PromptLibrary,
    Task,
)

ROOT = Path(__file__).parents[2]


def test_the_example():
    run = subprocess.run([sys.executable, ROOT / "examples" / "agent.py"], check=True, capture_output=True, text=True)
    report = "AgentReport(terminated_by=success, tasks_done=1, chain_valid=true)\nThe notes say: Buy milk.\n"
    assert run.stdout == (
        f"{report}Calls to the model: 3 - ChainReport(valid=true, total_checks=3, breaches=0)\n"
        f"{report}Requests that the record did not have: 0\n"
    )


LOOK, UNKNOWN, REPLAN = [call("look")], [call("nobody")], [call("request_replan")]
TWO = [{"description": "first"}, {"description": "second", "deps": [0]}]
CRITERIA, CAREFUL = {"acceptance_criteria": ["right"]}, {"constraints": ["be careful"]}
NO_COST = {"usage": {"input_tokens": 1, "output_tokens": 1}}
YES, NO, BROKEN = (SimpleNamespace(verify=verify) for verify in (lambda _: True, lambda _: False, fail))

# The model and the settings; then the ending, the goal's status, the calls to the model, the checks, and the tasks.
ENDINGS = {
    "success": (Model(LOOK, "done", tasks=TWO), {}, "success achieved 4 pppp done,done"),
    "no step": (Model(), {"max_steps": 0}, "steps None 0"),
    "steps": (Model(), {"max_steps": 1}, "steps active 1 pending"),
    "acceptance after the last step": (Model(), {"max_steps": 4}, "success achieved 2 pp done"),
    "tokens in the acceptance": (Model(**CRITERIA), {"max_tokens": 15}, "tokens active 3 p done"),
    "tokens": (Model(), {"max_tokens": 10}, "tokens active 2 pending"),
    "wall": (Model(), {"max_wall_secs": 0}, "wall None 0"),
    "cost": (Model(LOOK), {"max_cost_usd": 0.75}, "cost active 3 p in_progress"),
    "invalid cost limit": (Model(), {"max_cost_usd": -1}, "invalid_cost_limit None 0"),
    "no usage": (LLMClient.mock(), {}, "token_usage_unavailable None 1"),
    "no cost": (Model(extra=NO_COST), {"max_cost_usd": 1}, "cost_usage_unavailable None 1"),
    "no cost, no cap": (Model(extra=NO_COST), {}, "success achieved 2 pp done"),
    "no plan": (Model(extra={"tool_calls": []}), {}, "incomplete None 1"),
    "no tasks": (Model(tasks=[]), {}, "incomplete active 1"),
    "pressure": (
        Model(tasks=TWO * 2),
        {"max_steps": 4, "max_replans": 0},
        "incomplete active 2 pending,pending,pending,pending",
    ),
    "drift": (Model(UNKNOWN, "done"), {"drift_bound": 0}, "drift_exceeded abandoned 4 vd in_progress"),
    "violations": (Model(UNKNOWN), {"drift_bound": 0, "max_replans": 1}, "incomplete active 5 vv in_progress"),
    "asked for a replan": (Model(REPLAN, "done"), {}, "success achieved 4 ppp done"),
    "no answer": (Model(LOOK), {"max_react_steps": 2, "max_replans": 0}, "incomplete active 4 pp failed"),
    "rejected": (Model(verdict=False, **CRITERIA), {"max_replans": 1}, "incomplete active 4 pvv done"),
    "silent critics": (Model(verdict=None, **CRITERIA, **CAREFUL), {"max_replans": 0}, "incomplete active 4 pv done"),
    "critic objects": (Model(verdict=False, **CAREFUL), {"max_replans": 0}, "incomplete active 4 v in_progress"),
    "broken verifier": (
        Model(**CRITERIA, **CAREFUL),
        {"set_verifier": BROKEN, "max_replans": 0},
        "incomplete active 2 pv done",
    ),
    "verifier accepts": (Model(tasks=TWO, **CRITERIA), {"set_verifier": YES}, "success achieved 3 ppp done,done"),
    "checker accepts early": (
        Model(LOOK, tasks=TWO, **CRITERIA),
        {"set_verifier": checker(verify=YES.verify)},
        "success achieved 2 pp done,pending",
    ),
    "verifier without criteria": (Model(), {"set_verifier": NO}, "success achieved 2 pp done"),
    "checker without criteria": (
        Model(),
        {"set_verifier": checker(verify=NO.verify), "max_replans": 0},
        "incomplete active 2 pv done",
    ),
}


@pytest.mark.parametrize("model, settings, expected", ENDINGS.values(), ids=ENDINGS)
def test_endings(db, model, settings, expected):
    agent = make_agent(db.memory(), model, registry(look=lambda _: "seen"), **settings)
    report, graph = agent.run("prompt"), agent.graph()
    statuses = [task.status for _, task in graph.tasks()]
    assert expected.split() == [
        report.budget_exceeded or report.terminated_by,
        str(report.goal_id and graph.get_goal_status(report.goal_id)),
        str(len(graph.load_llm_traces())),
        *filter(None, ["".join(check.verdict[0] for check in graph.export_audit_trail()), ",".join(statuses)]),
    ]
    assert (report.terminated_by == "budget_exceeded") == (report.budget_exceeded is not None)
    assert (report.chain_valid, report.tasks_done) == (True, statuses.count("done"))


@pytest.mark.parametrize(
    "llm, exception, text",
    [
        (SimpleNamespace(model_id="m", complete=fail), LlmError, "llm backend error: RuntimeError: broken"),
        (Model(extra={"finish_reason": "refusal"}), LlmError, "llm backend error: provider refused the request"),
        (Model(extra={"finish_reason": "content_filter"}), LlmError, "provider filtered the response content"),
        (Model(extra={"finish_reason": "length"}), LlmError, "reached its output limit within its tool calls"),
        (Model(extra={"finish_reason": "length", "tool_calls": []}), LlmError, "output limit before its answer"),
        (Model(extra={"finish_reason": "tool_use", "tool_calls": []}), LlmError, "without a dispatchable tool call"),
        (Model(extra={"tool_calls": [call("submit_plan", tasks=[])]}), AgentError, "agent: plan missing 'goal'"),
    ],
)
def test_a_useless_plan_is_on_record_and_replays(db, llm, exception, text):
    for region in ("recorded", "replayed"):
        agent = make_agent(db.memory(), llm, region=region)
        with pytest.raises(exception, match=text):
            agent.run("prompt")
        llm = LLMClient.replay(agent.graph())


@pytest.mark.parametrize("value", ["a\0b", 1e-7, 10**30, 10**400], ids=["nul", "spelling", "digits", "beyond floats"])
def test_what_a_payload_cannot_hold_replays(db, value):
    llm = Model([call("echo", value=value)], "c\0d", tasks=[{"description": "\0"}], constraints=["\0"])
    for region in ("recorded", "replayed"):
        tools = registry(echo=lambda args: str(args["value"]))
        agent = make_agent(db.memory(), llm, tools, region)
        evidence = agent.graph().evidence_for_goal(agent.run("prompt").goal_id)
        assert evidence == [("echo", str(value)), ("answer", "c\0d")]
        llm = LLMClient.replay(agent.graph())


def test_a_reflection_may_hold_a_nul_byte(db):
    agent = make_agent(db.memory(), Model(UNKNOWN, extra={"content": "a\0b"}), max_replans=0)
    assert agent.run("prompt").terminated_by == "incomplete"
    assert [atom.text for atom in db.memory().fetch("run", "reflection")] == ["a\ufffdb"]


@pytest.mark.parametrize("kind, text", [("goal", "goal vanished"), ("task", "reason: task vanished")])
def test_a_record_that_is_forgotten_during_a_run(db, kind, text):
    memory = db.memory()

    def forget(_):
        memory.forget("run", [atom.id for atom in memory.fetch("run", kind)], force=True)
        return False

    # A checker is asked between two turns.
    verifier = checker(verify=forget)
    agent = make_agent(memory, Model(LOOK, **CRITERIA), registry(look=lambda _: "seen"), set_verifier=verifier)
    with pytest.raises(AgentError, match=f"^agent: {text}$"):
        agent.run("prompt")


def test_what_the_model_is_told(db):
    memory = db.memory()
    prompts = PromptLibrary()
    prompts.set("execute", 7, "Work.")
    tries = []
    tools = registry(look=lambda _: {"b": 1, "a": 2}, flaky=lambda _: fail(tries.append(1)))
    model = Model(LOOK + [call("flaky")], REPLAN, "done", acceptance_criteria=["a", "b"], constraints=['"x"\n'])
    agent = make_agent(memory, model, tools, set_prompt_library=prompts, set_recall_context_kinds=["fact"], seed=9)
    memory.remember("run", {"kind": "fact", "text": "known"})
    assert (agent.run("prompt").final_answer, len(tries), tools.names()) == ("done", 3, [])

    task = "Goal: goal\nRelevant context:\n- known\nCurrent subtask: task"
    critic = 'Constraints: ["\\"x\\"\\n"]\nDispatched tools: [{}]\nDo the tools comply with the constraints?'.format
    error = "tool error: tool flaky failed: RuntimeError: broken"
    assert model.questions() == [
        "prompt",
        *(task, critic('"look", "flaky"'), task, critic('"request_replan"')),
        "Situation: ExplicitReplan. How should the plan adapt?",
        *(task, critic("")),
        "Goal: goal\nAcceptance criteria: a; b\nEvidence from the agent's actions:\n"
        f'--- look ---\n{{"a":2,"b":1}}\n--- flaky ---\n{error}\n--- request_replan ---\n{{"replan":true}}\n'
        "--- answer ---\ndone",
    ]
    second_turn = model.requests[3]
    assert [(m["role"], m["content"], m.get("is_error")) for m in second_turn["messages"]] == [
        *(("system", "Work.", None), ("user", task, None), ("assistant", "", None)),
        *(("tool", '{"a":2,"b":1}', False), ("tool", error, True)),
    ]
    assert {(request["seed"], request["temperature"]) for request in model.requests} == {(9, 0)}
    recorded = [trace.payload["prompt"] for trace in memory.fetch("run", "llm_trace", limit=2)]
    assert [(p["node"], p["version"], p["source"]) for p in recorded] == [
        ("planner", 1, "shipped_default"),
        ("execute", 7, "override"),
    ]


def test_the_error_of_a_tool_is_never_the_answer(db):
    agent = make_agent(db.memory(), Model([call("answer")]), max_replans=0)
    report = agent.run("prompt")
    assert report.final_answer is None
    assert agent.graph().evidence_for_goal(report.goal_id) == [("tool answer", "tool error: unknown tool: answer")]

    agent = make_agent(db.memory(), Model([call("answer")]), registry(answer=lambda _: "42"), "b", max_replans=0)
    assert agent.run("prompt").final_answer == "42"


def test_a_region_serves_one_run(db):
    model = Model()
    agent = make_agent(db.memory(), model)
    goal = agent.run("prompt").goal_id
    late = agent.graph().add_task(Task("late"), [], goal)
    with pytest.raises(AgentError, match="^agent: observe before goal$") as failure:
        agent.run("prompt")
    assert failure.value.recovery is failure.value.storage_error is None
    for status in ("failed", "in_progress", "done"):
        agent.graph().set_task_status(late, status)
        again = agent.run("prompt")
        assert (again.terminated_by, again.goal_id, agent.graph().get_task(late).status) == ("incomplete", None, status)

    without_tasks = make_agent(db.memory(), Model(tasks=[]), region="b")
    without_tasks.run("prompt")
    with pytest.raises(ProgrammingError, match="^a self-model already exists"):
        make_agent(db.memory(), model, region="b").run("prompt")
    assert len(model.requests) == 2


def test_a_call_that_cannot_be_recorded_is_handed_over(db):
    agent = make_agent(db.memory(), Model())
    db.execute("BEGIN")
    with pytest.raises(AgentError, match=r"^failed to persist LLM traces \(0 confirmed; 1 retained\)$") as failure:
        agent.run("prompt")
    db.execute("ROLLBACK")
    assert isinstance(failure.value.storage_error, ProgrammingError)
    recovery = failure.value.recovery
    assert (recovery["confirmed_persisted"], recovery["usage"]["tokens"], recovery["usage"]["cost_usd"]) == (0, 5, 0.25)
    (lost,) = recovery["calls"]
    assert list(lost) == ["request", "request_hash", "model_id", "client", "prompt", "attempt", "outcome"]
    assert (lost["prompt"]["id"], lost["outcome"]["response"]["tool_calls"][0]["name"]) == ("planner", "submit_plan")
    agent.run("prompt")
    assert agent.graph().load_llm_traces()[0][0] == lost["request_hash"]


def test_the_patient_model_of_the_document(db):
    (source,) = re.findall(r"```python\n(.*?)```", (ROOT / "docs" / "agents.md").read_text(), re.DOTALL)
    exec(source, names := {})
    recorded = make_agent(db.memory(), Model())
    recorded.run("prompt")
    replay = LLMClient.replay(recorded.graph())
    patient = names["Patient"](replay, pauses=(0, 0))
    assert make_agent(db.memory(), patient, region="b").run("prompt").terminated_by == "success"
    with pytest.raises(LlmError, match="replay: no recorded response"):
        make_agent(db.memory(), patient, region="c").run("another")
    assert replay.replay_misses == 3


def test_prompts(db):
    names = "planner execute reflect constraint_critic acceptance_critic proposer".split()
    assert [len(PromptLibrary().resolve(name)) for name in names] == [533, 89, 93, 84, 442, 354]
    with pytest.raises(ValueError, match=re.escape(f"unknown prompt id 'Planner' ({'|'.join(names)})")):
        PromptLibrary().set("Planner", 2, "text")

    memory = db.memory()
    memory.create_region("prompts", MockEmbedder(4))
    stored = [("execute", 3), ("execute", 3), ("reflect", 4), ("reflect", 3), ("planner", "7"), ("Proposer", 9)]
    for i, (name, version) in enumerate(stored):
        memory.remember("prompts", {"kind": "prompt", "text": str(i), "payload": {"name": name, "version": version}})
    library = PromptLibrary.from_region(memory, "prompts")
    assert [library.resolve(name)[:3] for name in names] == ["4", "1", "2", "Jud", "You", "You"]


def test_refused_settings_change_nothing(db):
    config = AgentConfig()
    with pytest.raises(OverflowError) as refusal:
        config.drift_bound = 2**32
    assert (config.drift_bound, refusal.value.__notes__) == (5, ["while processing 'value'"])
    with pytest.raises(ValueError, match="unknown edge kind 'cause'"):
        config.set_recall_context_graph_expand(2, ["Similar_To", "Cause"])

    tools = registry(look=fail)
    with pytest.raises(AttributeError, match="model_id"):
        make_agent(db.memory(), object(), tools)
    assert tools.names() == ["look"]
