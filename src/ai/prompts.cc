#include "ai/prompts.h"

#include "ai/graph/payload.h"
#include "ai/graph/records.h"
#include "base/bytes.h"
#include "base/hex.h"
#include "crypto/blake3.h"
#include "mem/read/fetch.h"

namespace vorlane {
namespace {

struct ShippedPrompt {
  std::string_view name;
  std::string_view text;
};

// In the order of PromptId. Recorded calls are found by the hash of their request, so no byte may change.
constexpr ShippedPrompt kShipped[kPromptCount] = {
    {"planner",
     "You are a planner. Call submit_plan with the goal (prompt, acceptance criteria, constraints) and the "
     "FEWEST subtasks that, once done, satisfy the acceptance criteria. Decompose backward from the desired "
     "end state: a single well-scoped change is one subtask, and you add another only when it changes the "
     "end state or a later subtask depends on it. Give each subtask its dependency indices. Do not add "
     "bookkeeping subtasks (documentation, cleanup, or re-verification) that do not change the outcome - "
     "acceptance is verified separately."},
    {"execute", "You are executing one subtask. Call tools as needed, or reply with the final result text."},
    {"reflect",
     "You are a critic. Reflect briefly on what is blocking progress and how the plan should adapt."},
    {"constraint_critic",
     "Judge whether the dispatched tools comply with the goal's constraints. Call verdict."},
    {"acceptance_critic",
     "You are a strict acceptance critic. Decide whether the gathered evidence shows the goal's acceptance "
     "criteria are met, then call verdict with satisfied set accordingly. When the goal is verified by "
     "running tests, treat the criteria as met only if the agent's most recent test run reports success (for "
     "cargo: exit code 0 and a \"test result: ok\" line with 0 failed). If the evidence is missing, stale, "
     "or shows any failure, set satisfied false."},
    {"proposer",
     "You are a discovery proposal operator. Given a goal and the best-known artifacts, propose new "
     "candidate artifacts that may score higher. Call the propose tool once per candidate. If you cannot "
     "call a tool, reply with ONLY a JSON array of artifacts and no prose or code fences; each artifact is a "
     "complete solution object an external checker can validate."},
};
constexpr uint32_t kShippedVersion = 1;
constexpr uint64_t kMaxStoredPrompts = 1024;

size_t position(PromptId id) { return static_cast<size_t>(id); }

PromptProvenance with_hash(PromptId id, const Text& text, uint32_t version, PromptSource source) {
  return {id, text, to_hex(view(Blake3().add(text).finish<32>())), version, source};
}

}  // namespace

std::string_view to_string(PromptId id) { return kShipped[position(id)].name; }

std::optional<PromptId> find_prompt_id(std::string_view name) {
  const ShippedPrompt* found = std::ranges::find(kShipped, name, &ShippedPrompt::name);
  if (found == std::end(kShipped)) return std::nullopt;
  return static_cast<PromptId>(found - kShipped);
}

std::string_view to_string(PromptSource source) {
  return source == PromptSource::Override ? "override" : "shipped_default";
}

PromptLibrary PromptLibrary::from_region(MemoryEngine& engine, std::string_view region) {
  PromptLibrary library;
  for (const AtomHit& atom :
       fetch_by_kind(engine, region, record_kind::kPrompt, std::nullopt, kMaxStoredPrompts)) {
    const std::optional<PromptId> id = find_prompt_id(string_or_empty(atom.payload, "name"));
    if (!id) continue;
    const uint32_t version = count_or_zero(atom.payload, "version");
    const std::optional<Override>& earlier = library.overrides_[position(*id)];
    if (!earlier || earlier->version <= version) library.set(*id, version, atom.text);
  }
  return library;
}

void PromptLibrary::set(PromptId id, uint32_t version, Text text) {
  overrides_[position(id)] = Override{version, std::move(text)};
}

PromptProvenance PromptLibrary::resolve(PromptId id) const {
  if (const std::optional<Override>& own = overrides_[position(id)])
    return with_hash(id, own->text, own->version, PromptSource::Override);
  return with_hash(id, kShipped[position(id)].text, kShippedVersion, PromptSource::ShippedDefault);
}

}  // namespace vorlane
