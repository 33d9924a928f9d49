#include "ai/discovery/search.h"

#include <fmt/format.h>

#include <cmath>
#include <cstdio>
#include <deque>
#include <map>

#include "ai/discovery/proposal.h"
#include "ai/graph/chain.h"
#include "base/quote.h"
#include "base/utf8_offset.h"
#include "json/members.h"
#include "json/read.h"
#include "json/write.h"

namespace vorlane {
namespace {

using Ending = std::optional<TerminatedBy>;

constexpr std::string_view kEliteKinds[] = {record_kind::kVerifiedConstruction, record_kind::kVerifiedLemma,
                                            record_kind::kCandidate};
constexpr size_t kShownCharacters = 200;

// What a model or a server wrote must not steer the terminal. A line that cannot be written is lost.
void tell(const std::string& line) {
  std::fputs(("[discovery] " + escape_controls(line) + "\n").c_str(), stderr);
}

template <class Ask>
auto insist_on_verifier(std::string_view what, Ask ask) {
  auto answer = try_verifier(ask);
  if (!answer) throw AgentError(fmt::format("{}: {}", what, answer.failure().what()));
  return *std::move(answer);
}

// What came of one call of the operator.
struct Proposed {
  std::vector<JsonValue> candidates;
  std::optional<std::string> failure;
  std::optional<LlmOutcome> last_call;  // of the model

  const CompletionResponse* reply() const {
    return last_call ? std::get_if<CompletionResponse>(&*last_call) : nullptr;
  }
  const LlmError* model_failure() const { return last_call ? std::get_if<LlmError>(&*last_call) : nullptr; }
};

std::string why_barren(const Proposed& proposed, uint32_t round) {
  if (proposed.failure)
    return fmt::format("round {}: proposer LLM unreachable (transient: {}); idle round, continuing", round,
                       *proposed.failure);
  const CompletionResponse* reply = proposed.reply();
  if (reply == nullptr)
    return fmt::format("barren round {}: operator yielded 0 candidates without an LLM reply", round);
  const std::string_view text = reply->content;
  return fmt::format("barren round {}: 0 candidates (finish={}, tool_calls={}, text head: {})", round,
                     finish_reason_name(reply->finish_reason), reply->tool_calls.size(),
                     debug_quote(text.substr(0, byte_offset(text, kShownCharacters))));
}

// One search, from its first round to its report.
class DiscoverySearch {
 public:
  DiscoverySearch(const Agent& agent, const DiscoveryGoal& goal, Attestation attestation,
                  const StopCheck& check)
      : agent_(agent),
        graph_(agent.graph()),
        config_(agent.config()),
        goal_(goal),
        attestation_(std::move(attestation)),
        prompt_(config_.prompts.resolve(PromptId::Proposer)),
        check_(agent.with_cancellation(check)),
        meter_(agent.budget()) {}

  DiscoveryReport run() &&;

 private:
  struct Queued {
    JsonValue artifact;
    uint32_t repairs_left;
  };

  // An accepted candidate that waits for the cross-check at the end of its round.
  struct PendingMint {
    AtomId candidate;
    Text text;
    Text label;
    ScoreResult result;
  };

  Ending find_ending();
  Ending play_round();
  Ending count_round(double best_before);

  std::vector<Elite> read_elites() const;
  template <class Operation>
  Proposed ask_operator(Operation operation);
  Ending find_ending_after(std::string_view operation, const Proposed& proposed);
  Ending work_through(std::vector<JsonValue> candidates, const ProposalContext& context);
  VerifyRequest rank_request(const Text& text) const;
  std::optional<Text> judge(const JsonValue& artifact);
  void accept(const JsonValue& artifact, const Text& text, const ScoreResult& result);

  bool beats_its_cell(const ScoreResult& result) const;
  void mint_pending();
  void mint(const PendingMint& pending);

  const Agent& agent_;
  const BeliefGraph& graph_;
  const AgentConfig& config_;
  const DiscoveryGoal& goal_;
  const Attestation attestation_;
  const PromptProvenance prompt_;
  const StopCheck check_;
  RunMeter meter_;

  DiscoveryReport report_;
  double verified_score_ = 0;       // that of `report_.verified`
  std::map<Text, double> archive_;  // the best score that this search has minted in each cell
  std::vector<PendingMint> pending_;
  bool minted_terminal_ = false;
  uint32_t idle_rounds_ = 0;
};

DiscoveryReport DiscoverySearch::run() && {
  Ending ending;
  while (!ending) ending = play_round();
  report_.terminated_by = *ending;
  report_.proposals = meter_.usage().proposals;
  report_.checker_calls = meter_.usage().checker_calls;
  report_.chain_valid = verify_chain(graph_).valid();
  return std::move(report_);
}

Ending DiscoverySearch::find_ending() {
  check_();
  return meter_.find_ending();
}

Ending DiscoverySearch::play_round() {
  if (const Ending ending = find_ending()) return ending;
  const ProposalContext context{goal_.goal, read_elites(), prompt_};
  const uint32_t round = ++meter_.usage().proposals;
  Proposed proposed = ask_operator(
      [&](BudgetedCompleter& completer) { return config_.proposer->propose(context, completer); });
  if (const Ending ending = find_ending_after("proposer", proposed)) return ending;
  if (proposed.candidates.empty()) {
    ++report_.barren_rounds;
    tell(why_barren(proposed, round));
  }

  const double best_before = report_.best_score;
  const Ending ending = work_through(std::move(proposed.candidates), context);
  mint_pending();
  if (ending) return ending;
  if (minted_terminal_) return TerminatedBy{TerminatedBy::Success};
  return count_round(best_before);
}

Ending DiscoverySearch::count_round(double best_before) {
  const bool improved = report_.best_score > best_before;
  idle_rounds_ = improved ? 0 : idle_rounds_ + 1;
  tell(fmt::format("round {}: valid {}, minted {}, best {:.3f}, idle {}/{}", meter_.usage().proposals,
                   report_.valid_candidates, report_.minted.size(), report_.best_score, idle_rounds_,
                   goal_.max_idle_rounds));
  if (improved || idle_rounds_ < goal_.max_idle_rounds) return std::nullopt;
  return TerminatedBy{report_.best_artifact ? TerminatedBy::Success : TerminatedBy::Incomplete};
}

std::vector<Elite> DiscoverySearch::read_elites() const {
  std::vector<Elite> elites;
  for (const ScoredAtom& atom : top_scored(graph_, kEliteKinds, goal_.archive_width)) {
    auto artifact = read_secret_json(atom.text);
    elites.push_back({atom.id, artifact ? *std::move(artifact) : JsonValue(), atom.score});
  }
  return elites;
}

// Whatever Error ends the operator, its calls were paid for: they are recorded, or else handed to the caller.
template <class Operation>
Proposed DiscoverySearch::ask_operator(Operation operation) {
  BudgetedCompleter completer(agent_.llm(), meter_, check_);
  Proposed proposed;
  std::exception_ptr stopped;
  try {
    proposed.candidates = operation(completer);
  } catch (const LlmError& error) {
    proposed.failure = error.what();
  } catch (const ProposeError& error) {
    proposed.failure = error.what();
  } catch (const Error&) {
    stopped = std::current_exception();
  }
  const std::span<const LlmCallRecord> calls = completer.calls();
  persist_llm_calls(graph_, meter_.usage(), calls, prompt_);
  if (stopped) std::rethrow_exception(stopped);
  if (!calls.empty()) proposed.last_call = calls.back().outcome;
  return proposed;
}

// A failure of the model that may pass only costs this call's candidates, also where an operator in Python
// hands it on as its own. Any other ends the search, unless it is the budget that has refused the operator a
// call.
Ending DiscoverySearch::find_ending_after(std::string_view operation, const Proposed& proposed) {
  const Ending ending = find_ending();
  const LlmError* cause = proposed.model_failure();
  if (!proposed.failure || (cause != nullptr ? cause->retryable() : ending.has_value())) return ending;
  throw AgentError(fmt::format("{}: {}", operation, *proposed.failure));
}

// What was repaired queues up behind the rest.
Ending DiscoverySearch::work_through(std::vector<JsonValue> candidates, const ProposalContext& context) {
  std::deque<Queued> queue;
  for (JsonValue& artifact : candidates) queue.push_back({std::move(artifact), config_.max_repairs});
  for (; !queue.empty(); queue.pop_front()) {
    if (const Ending ending = find_ending()) return ending;
    const Queued& next = queue.front();
    const std::optional<Text> rejection = judge(next.artifact);
    if (!rejection || next.repairs_left == 0) continue;

    Proposed repaired = ask_operator([&](BudgetedCompleter& completer) {
      return config_.proposer->repair(context, {next.artifact, *rejection}, completer);
    });
    if (const Ending ending = find_ending_after("repair", repaired)) return ending;
    for (JsonValue& artifact : repaired.candidates)
      queue.push_back({std::move(artifact), next.repairs_left - 1});
  }
  return std::nullopt;
}

VerifyRequest DiscoverySearch::rank_request(const Text& text) const {
  return {VerifyKind::Rank, goal_.goal, {}, {{"candidate", text}}};
}

// Accepts the candidate, or gives the reason why not.
std::optional<Text> DiscoverySearch::judge(const JsonValue& artifact) {
  ++meter_.usage().checker_calls;
  const Text text = Text::secret(view(render_secret_json(artifact)));
  const ScoreResult result =
      insist_on_verifier("verifier", [&] { return config_.verifier->score(rank_request(text)); });
  const bool is_finite = std::isfinite(result.score);
  if (is_finite && result.score > 0) {
    ++report_.valid_candidates;
    report_.best_valid_score = std::max(report_.best_valid_score, result.score);
  } else if (!report_.sample_reject_reason) {
    report_.sample_reject_reason = result.reason;
  }
  if (!is_finite || !result.satisfied) return result.reason;
  accept(artifact, text, result);
  return std::nullopt;
}

void DiscoverySearch::accept(const JsonValue& artifact, const Text& text, const ScoreResult& result) {
  const AtomId candidate = add_candidate(graph_, text, result.score);
  if (result.score > report_.best_score) {
    report_.best_score = result.score;
    report_.best_artifact = artifact;
  }
  if (beats_its_cell(result))
    pending_.push_back({candidate, text, find_string(artifact, "statement").value_or(text), result});
}

bool DiscoverySearch::beats_its_cell(const ScoreResult& result) const {
  const auto best = archive_.find(result.cell);
  return result.score > (best != archive_.end() ? best->second : goal_.baseline_score);
}

void DiscoverySearch::mint_pending() {
  const std::vector<PendingMint> pending = std::exchange(pending_, {});
  if (pending.empty()) return;
  std::vector<VerifyRequest> requests;
  for (const PendingMint& each : pending) requests.push_back(rank_request(each.text));
  const std::vector<bool> confirmed =
      insist_on_verifier("cross-check", [&] { return config_.verifier->cross_check_batch(requests); });
  if (confirmed.size() != pending.size()) throw AgentError("cross-check batch verdict count mismatch");

  for (size_t i = 0; i < pending.size(); ++i) {
    if (!beats_its_cell(pending[i].result) || report_.minted.size() >= goal_.max_mints) continue;
    if (confirmed[i])
      mint(pending[i]);
    else
      ++report_.cross_check_failures;
  }
}

void DiscoverySearch::mint(const PendingMint& pending) {
  const double score = pending.result.score;
  const AtomId id = add_verified_artifact(graph_, pending.candidate, goal_.kind, attestation_, score);
  archive_[pending.result.cell] = score;
  report_.minted.push_back(id);
  if (pending.result.terminal) minted_terminal_ = true;
  if (!report_.verified || score > verified_score_) {
    report_.verified = id;
    verified_score_ = score;
  }
  tell(fmt::format("minted {} (score {:.3f}): {}", id, score, pending.label.view()));
}

}  // namespace

DiscoveryReport run_discovery(const Agent& agent, const DiscoveryGoal& goal, const StopCheck& check) {
  const AgentConfig& config = agent.config();
  if (!config.proposer) throw AgentError("run_discovery requires a proposal_operator");
  if (!config.verifier) throw AgentError("run_discovery requires a verifier");
  const std::optional<Attestation> attestation = config.verifier->attestation();
  if (!attestation)
    throw AgentError("run_discovery verifier must be a deterministic checker (attestation is None)");
  return DiscoverySearch(agent, goal, *attestation, check).run();
}

}  // namespace vorlane
