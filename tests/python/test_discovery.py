"""Searches whose candidates are what the checker will say of them."""

import json
import math
from concurrent.futures import ThreadPoolExecutor
from types import SimpleNamespace

import pytest
from scripted import Model, call, checker, fail, make_agent

from vorlanedb import AgentError, DiscoveryGoal, Goal, LlmProposer, ProgrammingError


def candidate(subject):
    return json.loads(subject["evidence"][0][1])


CHECKER = checker(
    score=lambda subject: {"satisfied": True, "reason": "because", **candidate(subject)},
    cross_check=lambda subject: candidate(subject).get("sound", True),
)
QUESTION = {"messages": [{"role": "system", "content": ""}, {"role": "user", "content": ""}]}


def scoring(*scores, **members):
    return [call("propose", score=score, **members) for score in scores]


def search(db, model, goal=None, **settings):
    settings = {"set_verifier": CHECKER, "set_proposal_operator": LlmProposer(), **settings}
    agent = make_agent(db.memory(), model, **settings)
    return agent.run_discovery(DiscoveryGoal(Goal("goal"), **{"max_idle_rounds": 1, **(goal or {})})), agent.graph()


BAD = scoring(5, satisfied=False)

# The model's replies before it falls silent, and the settings; then the ending, the scores that were minted, the best,
# and the counts of rounds, checker calls, valid candidates, barren rounds and failed cross-checks.
SEARCHES = {
    "nothing": ([], {"goal": {"max_idle_rounds": 3}}, ("incomplete", [], -math.inf, 3, 0, 0, 3, 0)),
    "one a cell": ([scoring(3, 2) + scoring(1, cell="b"), scoring(4)], {}, ("success", [3, 1, 4], 4, 3, 4, 4, 1, 0)),
    "baseline": ([scoring(0, 2, 3)], {"goal": {"baseline_score": 2}}, ("success", [3], 3, 2, 3, 2, 1, 0)),
    "max_mints": ([scoring(1, 2)], {"goal": {"max_mints": 1}}, ("success", [1], 2, 2, 2, 2, 1, 0)),
    "cross-check": ([scoring(9, sound=False) + scoring(2)], {}, ("success", [2], 9, 2, 2, 2, 1, 1)),
    "terminal": ([scoring(1, terminal=True) + scoring(2)], {}, ("success", [1, 2], 2, 1, 2, 2, 0, 0)),
    "beyond a float": ([scoring(1e300)], {}, ("success", [1e300], 1e300, 2, 1, 1, 1, 0)),
    "repaired": ([BAD, BAD, scoring(1)], {}, ("success", [1], 1, 2, 3, 3, 1, 0)),
    "beyond repair": ([BAD, BAD, scoring(1)], {"max_repairs": 1}, ("incomplete", [], -math.inf, 1, 2, 2, 0, 0)),
    "proposals": ([scoring(1), scoring(2)], {"max_proposals": 2}, ("proposals", [1], 1, 2, 1, 1, 0, 0)),
    "checker": ([scoring(1, 2, terminal=True)], {"max_checker_calls": 1}, ("checker_calls", [1], 1, 1, 1, 1, 0, 0)),
    "tokens in a repair": ([scoring(1) + BAD, scoring(7)], {"max_tokens": 10}, ("tokens", [1], 1, 1, 2, 2, 0, 0)),
}


@pytest.mark.parametrize("replies, settings, expected", SEARCHES.values(), ids=SEARCHES)
def test_endings(db, replies, settings, expected):
    model = Model(*replies, "no idea")
    report, graph = search(db, model, **settings)
    minted = {atom: graph.export_verified_artifact(atom).score for atom in report.minted}
    assert expected == (
        *(report.budget_exceeded or report.terminated_by, list(minted.values()), report.best_score, report.proposals),
        *(report.checker_calls, report.valid_candidates, report.barren_rounds, report.cross_check_failures),
    )
    assert report.verified == max(minted, key=minted.get, default=None)
    assert report.chain_valid and len(graph.load_llm_traces()) == len(model.requests)


def test_what_the_model_and_the_terminal_are_told(db, capfd):
    repaired = 'So: {"candidates": {"score": 2, "statement": "\\u001b[2J é"}}'
    model = Model('[{"score": 0, "satisfied": false}]', repaired, "?\n")
    proposer = LlmProposer(temperature=0.5, max_tokens=9, plain_json=True)
    report, graph = search(db, model, {"kind": "Lemma", "archive_width": 1}, set_proposal_operator=proposer)
    assert (report.sample_reject_reason, report.best_artifact["score"]) == ("because", 2)
    assert graph.export_verified_artifact(report.verified).kind == "lemma"
    best = "Goal: goal\nBest-known artifacts (mutate or improve on these): "
    assert [question.rpartition("\n")[0] for question in model.questions()] == [
        best + "[]",
        'Goal: goal\nThis candidate was REJECTED by the checker:\n'
        '{"satisfied":false,"score":0}\nRejection reason: because',
        best + '[{"score":2,"statement":"\\u001b[2J é"}]',
    ]
    request = model.requests[0]
    assert [request[key] for key in ("effort", "temperature", "max_tokens", "seed")] == ["low", 0.5, 9, None]
    assert request["output_schema"]["properties"] == {"candidates": {"type": "array", "items": {"type": "object"}}}
    assert capfd.readouterr().err.splitlines() == [
        f"[discovery] minted {report.verified} (score 2.000): \\x1B[2J é",
        "[discovery] round 1: valid 1, minted 1, best 2.000, idle 0/1",
        '[discovery] barren round 2: 0 candidates (finish=Stop, tool_calls=0, text head: "?\\n")',
        "[discovery] round 2: valid 1, minted 1, best 2.000, idle 1/1",
    ]


@pytest.mark.parametrize(
    "settings, text",
    [
        ({"set_verifier": SimpleNamespace(checker_id="x")}, r"must be a deterministic checker \(attestation is None\)"),
        ({"set_verifier": checker(score=fail)}, "^agent: verifier: verifier failed: RuntimeError: broken$"),
        ({"set_verifier": checker(score=CHECKER.score, cross_check=fail)}, "^agent: cross-check: verifier failed: "),
        (
            {"set_proposal_operator": SimpleNamespace(propose=lambda *_: "text")},
            r"^agent: proposer: proposal operator failed: ValueError: propose\(\) must return a list",
        ),
    ],
)
def test_failures(db, settings, text):
    with pytest.raises(AgentError, match=text):
        search(db, Model(scoring(1)), **settings)


def test_the_completer_is_lent_for_one_call_within_the_budget(db):
    seen = []

    def propose(context, llm):
        seen.append((context["elites"], llm))
        with ThreadPoolExecutor(1) as pool:
            assert isinstance(pool.submit(llm.complete, QUESTION).exception(), SystemError)
        assert llm.complete(QUESTION)["content"] == "done"
        if context["elites"]:
            for _ in range(2):
                with pytest.raises(AgentError, match="^proposal operator failed: budget exceeded: Tokens$"):
                    llm.complete(QUESTION)
        return ({"score": 1},)

    report, graph = search(db, Model(), set_proposal_operator=SimpleNamespace(propose=propose), max_tokens=15)
    assert (report.budget_exceeded, len(graph.load_llm_traces())) == ("tokens", 3)
    elites, llm = seen[1]
    assert elites[0] == {"atom": report.verified, "artifact": {"score": 1}, "score": 1}
    with pytest.raises(ProgrammingError, match=r"^completer is valid only during propose\(\)"):
        llm.complete(QUESTION)
