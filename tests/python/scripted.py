"""Models and tools for the tests of agents."""

import itertools
from types import SimpleNamespace

from vorlanedb import Agent, AgentBudget, AgentConfig, MockEmbedder, ToolRegistry

USAGE = {"input_tokens": 3, "output_tokens": 2, "cost_usd": 0.25}


def call(name, **arguments):
    return {"name": name, "arguments": arguments}


class Model:
    """Plans `tasks` for `goal`, then gives the `turns`, the last one for ever: an answer, or a list of calls."""

    model_id = "scripted"

    def __init__(self, *turns, tasks=({"description": "task"},), verdict=True, extra=None, **goal):
        self.plan = call("submit_plan", goal={"prompt": "goal", **goal}, tasks=tasks)
        self.turns = itertools.chain(turns, itertools.repeat(turns[-1] if turns else "done"))
        self.verdict = [] if verdict is None else [call("verdict", satisfied=verdict)]
        self.extra = extra or {}
        self.requests = []

    def complete(self, request):
        self.requests.append(request)
        if request["tool_choice"] in ("auto", "any"):
            reflecting = request["messages"][1]["content"].startswith("Situation")
            reply = "reflected" if reflecting else next(self.turns)
        else:
            reply = [self.plan] if request["tool_choice"]["name"] == "submit_plan" else self.verdict
        return {"content" if isinstance(reply, str) else "tool_calls": reply, "usage": USAGE, **self.extra}

    def questions(self):
        return [request["messages"][1]["content"] for request in self.requests]


def registry(**functions):
    tools = ToolRegistry()
    for name, function in functions.items():
        tools.register(SimpleNamespace(name=name, description=name, call=function))
    return tools


def checker(**methods):
    return SimpleNamespace(checker_id="checker", checker_version="1", **methods)


def fail(*_):
    raise RuntimeError("broken")


def make_agent(memory, llm, tools=None, region="run", **settings):
    """Over a region of its own. The settings are caps, and attributes or setters of the configuration."""
    if memory.region(region) is None:
        memory.create_region(region, MockEmbedder(16))
    config = AgentConfig()
    caps = {name: settings.pop(name) for name in list(settings) if hasattr(AgentBudget, name)}
    for name, value in settings.items():
        getattr(config, name)(value) if name.startswith("set_") else setattr(config, name, value)
    return Agent(memory, region, llm, tools=tools, budget=AgentBudget(**caps), config=config)
