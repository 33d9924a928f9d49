#include "python/agent/config.h"

#include "python/agent/adapters.h"
#include "python/agent/discovery.h"
#include "python/json.h"
#include "python/memory/memory.h"
#include "python/memory/records.h"

namespace vorlane {
namespace {

AgentConfig make_config() { return {}; }

void set_weights(AgentConfig& config, float semantic, float keyword, float recency, float importance) {
  config.recall_context.weights = {semantic, keyword, recency, importance};
}

void set_graph_expand(AgentConfig& config, uint64_t depth, std::vector<std::string> edge_kinds) {
  GraphExpand expand{.depth = depth};
  for (const std::string& word : edge_kinds) expand.edge_kinds.push_back(edge_kind_from_py(word));
  config.recall_context.graph_expand = std::move(expand);
}

void clear_graph_expand(AgentConfig& config) { config.recall_context.graph_expand.reset(); }
void set_kinds(AgentConfig& config, std::vector<std::string> kinds) {
  config.recall_context.kinds = std::move(kinds);
}
void set_as_of(AgentConfig& config, std::optional<int64_t> micros) {
  config.recall_context.as_of_micros = micros;
}

void set_payload_filter(AgentConfig& config, PyObject* filter) {
  config.recall_context.payload_filter = from_python<std::optional<JsonValue>>(filter);
}

void set_verifier(AgentConfig& config, PyObject* verifier) { config.verifier = adapt_verifier(verifier); }
void set_proposer(AgentConfig& config, PyObject* proposer) {
  config.proposer = proposer_from_python(proposer);
}
void set_prompts(AgentConfig& config, PromptLibrary library) { config.prompts = std::move(library); }

AgentBudget make_budget(std::optional<uint32_t> max_steps, std::optional<uint64_t> max_tokens,
                        std::optional<uint64_t> max_wall_secs, std::optional<double> max_cost_usd,
                        std::optional<uint32_t> max_proposals, std::optional<uint32_t> max_checker_calls) {
  constexpr AgentBudget kDefault;
  return {.max_steps = max_steps.value_or(kDefault.max_steps),
          .max_tokens = max_tokens.value_or(kDefault.max_tokens),
          .max_wall_secs = max_wall_secs.value_or(kDefault.max_wall_secs),
          .max_cost_usd = max_cost_usd,
          .max_proposals = max_proposals.value_or(kDefault.max_proposals),
          .max_checker_calls = max_checker_calls.value_or(kDefault.max_checker_calls)};
}

PromptId parse_prompt_id(std::string_view name) {
  if (const std::optional<PromptId> id = find_prompt_id(name)) return *id;
  raise(PyExc_ValueError, "unknown prompt id '" + std::string(name) +
                              "' (planner|execute|reflect|constraint_critic|acceptance_critic|proposer)");
}

PromptLibrary make_library() { return {}; }

void set_prompt(PromptLibrary& library, std::string_view id, uint32_t version, Text text) {
  library.set(parse_prompt_id(id), version, std::move(text));
}

Text resolve_prompt(const PromptLibrary& library, std::string_view id) {
  return library.resolve(parse_prompt_id(id)).text;
}

PromptLibrary load_library(Memory memory, std::string_view region) {
  return memory.run([&](MemoryEngine& engine) { return PromptLibrary::from_region(engine, region); });
}

}  // namespace

ClassDefinition describe_agent_config() {
  return {
      .name = "AgentConfig",
      .doc =
          "Agent tuning plus the optional verifier, discovery proposal operator, and\n"
          "prompt overrides. Defaults mirror the engine's `AgentConfig::default`.",
      .methods =
          {define_method<set_weights>(
               "set_recall_context_weights($self, semantic, keyword, recency, importance)",
               "Configure the always-on recall fusion weights used to inject context per subtask."),
           define_method<set_graph_expand>("set_recall_context_graph_expand($self, depth, edge_kinds)",
                                           "Configure graph expansion for always-on context recall."),
           define_method<clear_graph_expand>("clear_recall_context_graph_expand($self)",
                                             "Disable graph expansion for always-on context recall."),
           define_method<set_kinds>(
               "set_recall_context_kinds($self, kinds)",
               "Restrict always-on context recall to these atom kinds (empty = no filter)."),
           define_method<set_as_of>(
               "set_recall_context_as_of($self, micros=None)",
               "Grade always-on context recall as of this microsecond timestamp (None = now)."),
           define_method<set_payload_filter>(
               "set_recall_context_payload_filter($self, payload_filter=None)",
               "Restrict always-on context recall to atoms matching a JSONB filter (None = no filter)."),
           define_method<set_verifier>(
               "set_verifier($self, verifier)",
               "Set the deterministic verifier (a Python object implementing the verifier\n"
               "protocol): `verify(subject)` returns a bool, and discovery asks `score(subject)`.\n"
               "A verifier with `checker_id`/`checker_version` may mint."),
           define_method<set_proposer>(
               "set_proposal_operator($self, proposer)",
               "Set the discovery proposal operator: a built-in `LlmProposer`, or a Python\n"
               "object with `propose(ctx, llm) -> list` (required by `run_discovery`)."),
           define_method<set_prompts>("set_prompt_library($self, library)", "Override the loop's prompts.")},
      .properties =
          {define_writable_field<&AgentConfig::drift_bound>(
               "drift_bound", "A run with more violations than this ends at its next turn without one."),
           define_writable_field<&AgentConfig::max_replans>(
               "max_replans", "How often a run may try its unfinished tasks again. It keeps its plan."),
           define_writable_field<&AgentConfig::max_tool_attempts>(
               "max_tool_attempts",
               "How often a failing call is tried. Built-in tools that write or run programs get one try."),
           define_writable_field<&AgentConfig::max_react_steps>(
               "max_react_steps", "How many turns one attempt at a task may take."),
           define_writable_field<&AgentConfig::max_repairs>(
               "max_repairs", "How often discovery has a rejected candidate repaired."),
           define_writable_field<&AgentConfig::recall_context_k>("recall_context_k"),
           define_writable_field<&AgentConfig::temperature>("temperature"),
           define_writable_field<&AgentConfig::seed>("seed")},
      .constructor = define_constructor<make_config>("AgentConfig()")};
}

ClassDefinition describe_agent_budget() {
  return {.name = "AgentBudget",
          .doc =
              "Hard caps that abort a run (checked at every transition). Unset fields keep\n"
              "their defaults (50 steps / 1M tokens / 600s; cost uncapped).",
          .properties = {define_field<&AgentBudget::max_steps>("max_steps"),
                         define_field<&AgentBudget::max_tokens>("max_tokens"),
                         define_field<&AgentBudget::max_wall_secs>("max_wall_secs"),
                         define_field<&AgentBudget::max_cost_usd>("max_cost_usd"),
                         define_field<&AgentBudget::max_proposals>("max_proposals"),
                         define_field<&AgentBudget::max_checker_calls>("max_checker_calls")},
          .constructor = define_constructor<make_budget>(
              "AgentBudget(*, max_steps=None, max_tokens=None, max_wall_secs=None, max_cost_usd=None, "
              "max_proposals=None, max_checker_calls=None)")};
}

ClassDefinition describe_prompt_library() {
  return {.name = "PromptLibrary",
          .doc = "Versioned overrides for the loop's LLM prompts; unset ids use the shipped\ndefaults.",
          .methods = {define_method<set_prompt>(
                          "set($self, id, version, text)",
                          "Override a prompt. `id`: "
                          "planner|execute|reflect|constraint_critic|acceptance_critic|proposer.\n"
                          "`version` should not regress the shipped default."),
                      define_method<resolve_prompt>(
                          "resolve($self, id)",
                          "The resolved prompt text for an id (override or shipped default)."),
                      define_function<load_library>(
                          "from_region(memory, region)",
                          "Load prompt overrides from `prompt`-kind atoms in `region` of `memory`\n"
                          "(payload `{name, version}`); unknown names ignored, highest version wins.",
                          METH_STATIC)},
          .constructor = define_constructor<make_library>("PromptLibrary()")};
}

}  // namespace vorlane
