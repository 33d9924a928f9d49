"""The graph of an agent as programs use it, and the tools by which a model reaches a region."""

import json
import math
import re

import pytest
from conftest import open_database
from scripted import Model, call, make_agent, registry

import vorlanedb
from vorlanedb import (
    BeliefGraph,
    CoInstantiationCheck,
    EvictionPolicy,
    Evidence,
    Goal,
    Hypothesis,
    ProgrammingError,
    Reflection,
    SelfModel,
    Task,
    TraceEvictionPolicy,
)


@pytest.fixture(params=["create_region", "create_encrypted_region"])
def memory(request, tmp_path):
    with open_database(tmp_path) as db:
        getattr(db.memory(), request.param)("r", vorlanedb.MockEmbedder(16))
        return db.memory()


@pytest.fixture
def graph(memory):
    return BeliefGraph(memory, "r")


def test_tasks_and_their_evidence(memory, graph):
    goal = graph.add_goal(Goal("goal", acceptance_criteria=("a",), target="t"))
    stored = graph.get_goal(goal)
    assert (stored.prompt, stored.acceptance_criteria, stored.constraints, stored.target) == ("goal", ["a"], [], "t")

    first = graph.add_task(Task("first", attempts=2**32 - 1), [], goal)
    second = graph.add_task(Task("second"), [first], goal)
    stuck = graph.add_task(Task("stuck"), [goal], graph.add_goal(Goal("other")))
    assert [id for id, _ in graph.next_unblocked_tasks()] == [first]
    graph.record_task_failure(first, "why")
    assert graph.next_unblocked_tasks() == []
    graph.set_task_status(first, "Done")
    assert [id for id, _ in graph.next_unblocked_tasks()] == [second]
    task = graph.get_task(first)
    assert (repr(task), task.attempts, task.last_error) == ('Task(description="first", status=done)', 2**32 - 1, "why")

    for source, supports in [("b", second), ("a1", first), ("x", stuck), ("a2", first)]:
        graph.add_evidence(Evidence(source, f"seen {source}"), supports)
    graph.add_reflection(Reflection("no evidence", 0.1), first)
    hypothesis = graph.add_hypothesis(Hypothesis("perhaps", 0.1), goal)
    assert graph.evidence_for_goal(goal) == [(source, f"seen {source}") for source in ("a1", "a2", "b")]
    assert memory.fetch_one("r", hypothesis).payload == {"summary": "perhaps", "confidence": 0.1}
    assert {hit.kind for hit in graph.recall_relevant("perhaps", 9)} == {"evidence", "reflection"}
    assert graph.has_provenance(first, goal)
    assert not graph.has_provenance(goal, first) and not graph.has_provenance(stuck, goal)


def test_refusals(memory, graph):
    goal = graph.add_goal(Goal("goal"))
    task = graph.add_task(Task("task"), [], goal)
    memory.update_atom_payload("r", task, {"description": "task", "status": "blocked"})
    check = CoInstantiationCheck("act", goal, 99, True, True, 0, 0)
    for operation, exception, text in [
        (graph.tasks, ProgrammingError, "malformed task payload: unknown status 'blocked'"),
        (lambda: graph.get_goal(task), ProgrammingError, "malformed goal payload: missing string 'prompt'"),
        (lambda: graph.set_task_status(99, "done"), ProgrammingError, "task 99 not found"),
        (lambda: graph.set_goal_status(goal, "Done"), ValueError, "unknown goal status 'done' (active|"),
        (lambda: graph.record_check(check, goal), ProgrammingError, "self-model 99 not found"),
        (lambda: graph.supersede_self_model(SelfModel("s")), ProgrammingError, "no self-model exists to supersede"),
        (lambda: graph.add_verified_artifact(99, "lemma", "c", "1", 1), ProgrammingError, "candidate atom 99 not"),
        (lambda: graph.add_evidence(Evidence("s", "c"), 99), vorlanedb.DataError, "atom 99 is not live in region 'r'"),
        (lambda: graph.evict_traces(TraceEvictionPolicy.by_total_cost(math.nan)), ValueError, "must not be NaN"),
        (lambda: vorlanedb.LLMClient.replay(graph), ProgrammingError, "no llm_trace atoms recorded to replay"),
        (BeliefGraph(memory, "none").tasks, ProgrammingError, "region 'none' not found"),
    ]:
        with pytest.raises(exception, match=re.escape(text)):
            operation()

    memory.remember_batch("r", [{"kind": "self_model", "text": "head"}] * 2 + [{"kind": "task", "text": "t"}] * 10_000)
    with pytest.raises(vorlanedb.OperationalError, match="^belief graph exceeds 10000 task atoms$"):
        graph.tasks()
    with pytest.raises(vorlanedb.IntegrityError, match="not single-headed"):
        graph.current_self_model_id()


def test_artifacts(memory, graph):
    low, tied, high, later = (graph.add_candidate(f"c{i}", score) for i, score in enumerate([-1, 2, 3, 2]))
    assert graph.export_verified_artifact(high) is None
    lemma = graph.add_verified_artifact(tied, "LEMMA", "checker", "1", 2)
    export = graph.export_verified_artifact(lemma)
    assert (export.kind, export.artifact, export.score, export.checker_id) == ("lemma", "c1", 2, "checker")
    unscored = memory.remember("r", {"kind": "candidate", "text": "none"})
    ranking = [high, lemma, tied, later, unscored, low]
    for k in range(8):
        assert [id for id, _, _ in graph.top_scored(["verified_lemma", "candidate"], k)] == ranking[:k]

    with pytest.raises(ProgrammingError, match="^eviction refused"):
        graph.evict_guarded(EvictionPolicy.purge_region())
    assert graph.evict_guarded(EvictionPolicy.purge_region(), force=True) == 6


def test_traces_are_evicted_by_policy(graph):
    goal = graph.add_goal(Goal("goal"))
    for policy, left in [
        (TraceEvictionPolicy.keep_last_n(1), "d"),
        (TraceEvictionPolicy.keep_last_n(9), "abcd"),
        (TraceEvictionPolicy.by_total_cost(0.5), "cd"),
        (TraceEvictionPolicy.by_total_cost(-1), ""),
        (TraceEvictionPolicy.by_age(2**63 - 1), "abcd"),
        (TraceEvictionPolicy.by_age(-(2**63)), ""),
    ]:
        for name, cost in zip("abcd", [0, 0.25, 0.5, None]):
            graph.record_llm_call(name, "model", [name, None], cost)
        assert graph.evict_traces(policy) == 4 - len(left)
        assert graph.load_llm_traces() == [(name, [name, None]) for name in left]
        graph.evict_traces(TraceEvictionPolicy.keep_last_n(0))
    assert (graph.llm_model_id(), graph.get_goal(goal).prompt) == (None, "goal")


def use_tools(memory, *calls):
    """What the memory tools over the region "r" answer."""
    tools = registry()
    tools.add_mem_recall(memory, "r")
    tools.add_mem_remember(memory, "r")
    model = Model(list(calls), "done")
    make_agent(memory, model, tools).run("prompt")
    return [message["content"] for message in model.requests[-1]["messages"][3:]]


def test_memory_tools(memory):
    source = memory.remember("r", {"kind": "note", "text": "source"})
    fact = memory.remember("r", {"kind": "fact", "text": "tea", "importance": 0.1, "created_at": 5})
    memory.link("r", fact, source, "derived_from")
    stored, plain, expanded, filtered, nothing, *refused = use_tools(
        memory,
        call("mem_remember", text="coffee", kind=7, payload={"a": 1}, immutable=True),
        call("mem_recall", query="tea", k=1, graph_edge_kinds=["unread"], provenance=True, attest=True),
        call("mem_recall", query="tea", k=1, kinds=["fact", "note"], graph_depth=1),
        call("mem_recall", query="tea", payload_filter={"a": 1}),
        call("mem_recall", query="tea", kinds=["goal"], provenance=True, attest=True),
        call("mem_recall", query="tea", payload_filter=None),
        call("mem_recall", query="tea", graph_depth=1, graph_edge_kinds=["Causes"]),
        call("mem_remember", text="x", confidence=2),
    )
    (hit,) = json.loads(plain)
    assert '"importance":0.1,' in plain and hit["attestation"]["verdict"] == memory.verify("r", [fact])[0].verdict
    assert [hit[key] for key in ("id", "created_at", "derived_from", "payload")] == [fact, 5, [source], None]
    assert [(hit["id"], hit["graph_depth"]) for hit in json.loads(expanded)] == [(fact, None), (source, 1)]
    (hit,) = json.loads(filtered)
    assert stored == f'{{"id":{hit["id"]},"status":"stored"}}'
    assert (hit["kind"], hit["immutable"], nothing) == ("fact", True, "[]")
    assert refused == [
        "tool error: bad arguments for mem_recall: 'payload_filter' must be an object",
        "tool error: bad arguments for mem_recall: unknown edge kind 'Causes'",
        "tool error: tool mem_remember failed: atom confidence must be between 0 and 1",
    ]
