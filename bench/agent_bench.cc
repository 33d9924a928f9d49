// The chain of checks, short and long, and a whole run of three calls. The databases are in memory.

#include <benchmark/benchmark.h>

#include "ai/graph/chain.h"
#include "ai/graph/goals.h"
#include "ai/graph/self_model.h"
#include "ai/run/agent.h"
#include "core/builder.h"
#include "json/read.h"
#include "llm/mock.h"
#include "mem/mocks.h"
#include "mem/open.h"
#include "mem/region/create.h"
#include "mem/write/remember.h"

namespace vorlane {
namespace {

constexpr int64_t kLongChain = 100'000;

std::shared_ptr<MemoryEngine> open_engine() {
  return open_memory_engine(DatabaseBuilder{
      .passphrase = to_secret("pass"), .cache_size = 32'768, .argon2_profile = Argon2Profile::Iot}
                                .create_in_memory());
}

void add_region(MemoryEngine& engine, const std::string& name) {
  create_region(engine, name, std::make_shared<MockEmbedder>(64));
}

// A region with a goal, a self-model and that many checks.
struct Chain {
  explicit Chain(int64_t length) {
    add_region(graph.engine(), graph.region());
    check.goal_ref = add_goal(graph, {"goal"});
    check.self_model_ref = set_self_model(graph, {"agent"});
    std::vector<NewAtom> records;
    for (int64_t i = 0; i < length; ++i) {
      check.prev_hash = check.this_hash;
      check.this_hash = record_digest(check);
      records.push_back({.kind = record_kind::kAudit,
                         .text = check.action_id,
                         .payload = check.to_payload(),
                         .immutable = true});
    }
    remember_batch(graph.engine(), graph.region(), records);
  }

  const BeliefGraph graph{open_engine(), "run"};
  CoInstantiationCheck check{"observe_task_3", 0, 0, true, true, 0, 5};
};

const Chain& long_chain() {
  static const Chain chain(kLongChain);
  return chain;
}

// The first append of a process looks for the end of the chain.
void append(benchmark::State& state, const Chain& chain) {
  record_check(chain.graph, chain.check, chain.check.goal_ref);
  for (auto _ : state) record_check(chain.graph, chain.check, chain.check.goal_ref);
}

void append_to_a_new_chain(benchmark::State& state) { append(state, Chain(0)); }
void append_to_a_long_chain(benchmark::State& state) { append(state, long_chain()); }

void verify_a_long_chain(benchmark::State& state) {
  const Chain& chain = long_chain();
  for (auto _ : state)
    if (!verify_chain(chain.graph).valid()) state.SkipWithError("the chain is broken");
}

void run_of_three_calls(benchmark::State& state) {
  const Usage usage{1, 1};
  const JsonValue plan =
      *read_json(R"({"goal": {"prompt": "Sum up"}, "tasks": [{"description": "Read the notes"}]})");
  const std::vector<LlmOutcome> script{CompletionResponse{"", {{"1", "submit_plan", plan}}, usage},
                                       CompletionResponse{"", {{"2", "read_notes", JsonObject()}}, usage},
                                       CompletionResponse{"The notes say: buy milk", {}, usage}};
  struct ReadNotes : Tool {
    ToolSpec spec() const override { return {"read_notes", "Reads the notes.", JsonObject()}; }
    std::string call(const JsonValue&, const StopCheck&) override { return "buy milk"; }
  };

  const std::shared_ptr<MemoryEngine> engine = open_engine();
  int64_t runs = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const std::string region = "run" + std::to_string(runs++);
    add_region(*engine, region);
    ToolRegistry tools;
    tools.add(std::make_unique<ReadNotes>());
    state.ResumeTiming();
    const Agent agent(engine, region, std::make_shared<MockLlmClient>(script), std::move(tools));
    if (agent.run("Sum up").terminated_by.kind != TerminatedBy::Success)
      state.SkipWithError("the run has failed");
  }
}

BENCHMARK(verify_a_long_chain)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(append_to_a_new_chain)->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(append_to_a_long_chain)->Iterations(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(run_of_three_calls)->Iterations(100)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
