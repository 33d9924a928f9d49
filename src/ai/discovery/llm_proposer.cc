#include "ai/discovery/llm_proposer.h"

#include "ai/private_text.h"
#include "json/members.h"
#include "json/schema.h"
#include "json/write.h"
#include "llm/embedded_json.h"

namespace vorlane {
namespace {

// What a question ends with, in both ways of answering it.
struct Instructions {
  std::string_view with_tool;
  std::string_view plain;

  std::string_view choose(const LlmProposer::Options& options) const {
    return options.plain_json ? plain : with_tool;
  }
};

constexpr Instructions kToPropose = {
    "Call the propose tool once per candidate artifact.",
    "Immediately output candidate objects in the required JSON schema (an object with a \"candidates\" "
    "array). Use minimal reasoning: propose quick heuristic mutations. Do NOT attempt to verify or optimize "
    "your candidates - an external checker validates every one of them."};

constexpr Instructions kToRepair = {
    "Fix the specific error and call the propose tool once with a corrected candidate.",
    "Fix the specific error and immediately output corrected candidate objects in the required JSON schema. "
    "Do NOT re-verify your fix - the external checker re-validates every candidate."};

}  // namespace

std::vector<JsonValue> LlmProposer::propose(const ProposalContext& context, BudgetedCompleter& completer) {
  const JsonValue elites = make_json_array(context.elites, [](const Elite& elite) { return elite.artifact; });
  const Text question = PrivateText{"Goal: ",
                                    context.goal.prompt,
                                    "\nBest-known artifacts (mutate or improve on these): ",
                                    view(render_secret_json(elites)),
                                    "\n",
                                    kToPropose.choose(options_)}
                            .text();
  return read_candidates(completer.complete(make_request(context, question)));
}

std::vector<JsonValue> LlmProposer::repair(const ProposalContext& context, const RejectedCandidate& rejected,
                                           BudgetedCompleter& completer) {
  PrivateText question{"Goal: ", context.goal.prompt, "\nThis candidate was REJECTED by the checker:\n",
                       view(render_secret_json(rejected.artifact))};
  question.append({"\nRejection reason: ", rejected.reason, "\n", kToRepair.choose(options_)});
  return read_candidates(completer.complete(make_request(context, question.text())));
}

CompletionRequest LlmProposer::make_request(const ProposalContext& context, Text question) const {
  CompletionRequest request{
      .messages = {Message::system(context.system.text), Message::user(std::move(question))},
      .max_tokens = options_.max_tokens,
      .temperature = options_.temperature};
  if (options_.plain_json) {
    request.output_schema = record_schema({{"candidates", list_schema(options_.artifact_schema)}});
    request.effort = Effort::Low;
  } else {
    request.tools = {{"propose",
                      "Propose one candidate solution artifact for the external checker to score. Call once "
                      "per candidate.",
                      options_.artifact_schema}};
    request.tool_choice = {ToolChoice::Any};
  }
  return request;
}

std::vector<JsonValue> read_candidates(const CompletionResponse& response) {
  if (!response.tool_calls.empty())
    return make_json_array(response.tool_calls, [](const ToolCall& call) { return call.arguments; });
  const std::optional<JsonValue> parsed = read_embedded_json(response.content);
  if (!parsed) return {};
  const JsonValue* wrapped = parsed->find("candidates");
  const JsonValue& found = wrapped != nullptr && parsed->object().size() == 1 ? *wrapped : *parsed;
  return found.kind() == JsonValue::Array ? found.array() : JsonArray(1, found);
}

}  // namespace vorlane
