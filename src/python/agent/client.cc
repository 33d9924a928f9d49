#include "python/agent/client.h"

#include "ai/graph/traces.h"
#include "llm/providers/select.h"
#include "llm/replay.h"
#include "python/agent/adapters.h"
#include "python/agent/completion.h"
#include "python/agent/graph.h"
#include "python/binding/stop_check.h"

namespace vorlane {
namespace {

// These read the environment, which other Python threads could change if the lock were let go.
LlmClientHandle for_provider(std::string_view provider, std::string_view model) {
  return {llm_client_for_provider(provider, model)};
}

LlmClientHandle from_env(std::string prefix, std::string_view default_provider,
                         std::string_view default_model) {
  return {llm_client_from_env(prefix, default_provider, default_model)};
}

LlmClientHandle mock() { return for_provider("mock", "mock"); }

LlmClientHandle replay(GraphHandle graph) { return {graph.run(make_replay_client)}; }

CompletionResponse complete(const LlmClientHandle& handle, PyObject* dict) {
  const auto request = from_python<CompletionRequest>(dict);
  return without_lock([&] { return handle.client->complete(request, check_signals); });
}

uint64_t count_tokens(const LlmClientHandle& handle, PyObject* messages) {
  return handle.client->count_tokens(from_python<std::vector<Message>>(messages));
}

std::string_view model_id(const LlmClientHandle& handle) { return handle.client->model_id(); }

std::optional<uint32_t> replay_misses(const LlmClientHandle& handle) {
  const auto* replay = dynamic_cast<const ReplayClient*>(handle.client.get());
  if (replay == nullptr) return std::nullopt;
  return replay->replay_misses();
}

}  // namespace

std::shared_ptr<LlmClient> llm_client_from_python(PyObject* object) {
  if (Instance<LlmClientHandle>::is(object)) return from_python<LlmClientHandle>(object).client;
  return adapt_llm(object);
}

ClassDefinition describe_llm_client() {
  return {
      .name = "LLMClient",
      .doc =
          "A ready LLM client: a built-in provider (claude/openai/gemini/ollama) or the\n"
          "canned `mock`. Pass it - or any object with `model_id` + `complete` - to `Agent`.",
      .methods = {define_function<for_provider>(
                      "provider(provider, model)",
                      "Build a provider client. API keys come from the environment\n"
                      "(`ANTHROPIC_API_KEY` / `OPENAI_API_KEY` / `GEMINI_API_KEY`; ollama needs none).",
                      METH_STATIC),
                  define_function<from_env>(
                      "from_env(prefix, default_provider, default_model)",
                      "Select a client from the environment: `{prefix}_PROVIDER` / `{prefix}_MODEL`,\n"
                      "each falling back to the given default.",
                      METH_STATIC),
                  define_function<mock>(
                      "mock()",
                      "A canned-response client (no key, no network); for quickstarts and tests. It\n"
                      "answers once and reports no usage, so the run of an `Agent` ends there.",
                      METH_STATIC),
                  define_function<replay>(
                      "replay(graph)",
                      "A deterministic-replay client seeded from a graph's recorded `llm_trace` chain:\n"
                      "replays recorded responses by request hash with zero live calls. Pass it to\n"
                      "`Agent` to reproduce/audit a recorded run; `replay_misses` is 0 on a faithful\n"
                      "replay. Errors if the graph has no traces.",
                      METH_STATIC),
                  define_method<complete>(
                      "complete($self, request)",
                      "Run one completion. `request` is a dict (messages/tools/...); returns a dict\n"
                      "(content/tool_calls/usage/finish_reason). Releases the GIL during the call."),
                  define_method<count_tokens>("count_tokens($self, messages)",
                                              "Best-effort token count for a list of message dicts.")},
      .properties = {define_property<model_id>("model_id"), define_property<replay_misses>("replay_misses")}};
}

}  // namespace vorlane
