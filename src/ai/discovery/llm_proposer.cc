#include "ai/discovery/llm_proposer.h"

#include "ai/private_text.h"
#include "ai/tools/arguments.h"
#include "json/members.h"
#include "json/read.h"
#include "json/write.h"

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

JsonValue candidates_schema(const JsonValue& artifact_schema) {
  JsonValue schema = object_schema(
      {{"candidates", JsonObject{{"type", "array"}, {"items", artifact_schema}}}}, {"candidates"});
  schema.object().set("additionalProperties", false);
  return schema;
}

// From the first opening bracket to the one that closes it, of whichever kind; those in quotes do not count.
// Empty when there is none.
std::string_view first_bracketed_span(std::string_view text) {
  size_t begin = 0, depth = 0;
  bool quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i];
    if (c == '"') {
      quoted = !quoted;
    } else if (quoted) {
      if (c == '\\') ++i;
    } else if (c == '[' || c == '{') {
      if (depth++ == 0) begin = i;
    } else if ((c == ']' || c == '}') && depth > 0 && --depth == 0) {
      return text.substr(begin, i + 1 - begin);
    }
  }
  return {};
}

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
    request.output_schema = candidates_schema(options_.artifact_schema);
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
  const auto parsed = read_secret_json(first_bracketed_span(response.content));
  if (!parsed) return {};
  const JsonValue* wrapped = parsed->find("candidates");
  const JsonValue& found = wrapped != nullptr && parsed->object().size() == 1 ? *wrapped : *parsed;
  return found.kind() == JsonValue::Array ? found.array() : JsonArray(1, found);
}

}  // namespace vorlane
