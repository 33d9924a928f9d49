"""Run an agent without a key or a network, check what it did, and replay it without the model."""

import os
import pathlib
import tempfile

import vorlanedb


class Scripted:
    """Stands in for a language model: no key, no network, the same answers each time."""

    model_id = "scripted"

    def complete(self, request):
        usage = {"input_tokens": 1, "output_tokens": 1}
        tools = {tool["name"] for tool in request["tools"]}
        last = request["messages"][-1]
        if "submit_plan" in tools:
            plan = {"goal": {"prompt": last["content"]}, "tasks": [{"description": "Read notes.txt"}]}
            return {"tool_calls": [{"name": "submit_plan", "arguments": plan}], "usage": usage}
        if last["role"] == "tool":
            return {"content": f"The notes say: {last['content']}", "usage": usage}
        return {"tool_calls": [{"name": "file_read", "arguments": {"path": "notes.txt"}}], "usage": usage}


def run(memory, region, llm):
    memory.create_region(region, vorlanedb.MockEmbedder(64))  # one region for each run
    tools = vorlanedb.ToolRegistry()
    tools.add_file_read(["."])  # all that the model may do
    agent = vorlanedb.Agent(memory, region, llm, tools=tools)
    report = agent.run("What do my notes say?")
    print(report, report.final_answer, sep="\n")
    return agent.graph()


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    pathlib.Path("notes.txt").write_text("Buy milk.")
    memory = vorlanedb.connect(key="correct horse battery staple").memory()  # without a path it lives in memory

    graph = run(memory, "first", Scripted())  # or vorlanedb.LLMClient.provider("ollama", "llama3.2")
    print("Calls to the model:", len(graph.load_llm_traces()), "-", graph.verify_chain())

    replay = vorlanedb.LLMClient.replay(graph)
    run(memory, "again", replay)
    print("Requests that the record did not have:", replay.replay_misses)
