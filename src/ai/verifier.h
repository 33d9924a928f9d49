#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ai/graph/records.h"
#include "base/error.h"
#include "base/result.h"
#include "llm/completion.h"

namespace vorlane {

enum class VerifyKind : uint8_t {
  Constraint,  // do these tool calls respect the goal's constraints?
  Acceptance,  // does this evidence meet the goal?
  Rank,        // how good is this candidate?
};

inline std::string_view to_string(VerifyKind kind) {
  constexpr std::string_view kWords[] = {"constraint", "acceptance", "rank"};
  return kWords[static_cast<size_t>(kind)];
}

struct VerifyRequest {
  VerifyKind kind;
  Goal goal;
  std::vector<ToolCall> tool_calls;
  std::vector<Evidence> evidence;
};

struct Verdict {
  bool satisfied = false;
  Text reason;
};

struct ScoreResult {
  bool satisfied = false;
  double score = 0;
  Text reason;
  Text cell;              // the candidate's niche; may be empty
  bool terminal = false;  // minting this candidate ends the search
};

// Who a deterministic checker is.
struct Attestation {
  Text checker_id;
  Text checker_version;
};

// A verifier could not make up its mind.
class VerifierError : public Error {
 public:
  explicit VerifierError(const std::string& message)
      : Error("verifier failed: " + message), message_(message) {}

  // Without the words that what() puts before it.
  const Text& message() const noexcept { return message_; }

 private:
  Text message_;
};

// A checker from outside, which judges in place of the model. Configurations share it, and the thread that
// runs an agent calls it. Its failures are VerifierErrors; any other exception ends the run.
class Verifier {
 public:
  virtual ~Verifier() = default;

  virtual Verdict verify(const VerifyRequest& request) = 0;
  virtual ScoreResult score(const VerifyRequest& request) = 0;

  // Only a deterministic checker has one.
  virtual std::optional<Attestation> attestation() const = 0;

  // A second look at a candidate that is about to be minted. Nothing: no opinion.
  virtual std::optional<bool> cross_check(const VerifyRequest& request) = 0;

  // The opinions on the requests before the first on which there is none.
  virtual std::vector<bool> cross_check_batch(std::span<const VerifyRequest> requests) {
    std::vector<bool> opinions;
    for (const VerifyRequest& request : requests) {
      const std::optional<bool> opinion = cross_check(request);
      if (!opinion) break;
      opinions.push_back(*opinion);
    }
    return opinions;
  }
};

// What `ask()` gets from a verifier, or why it got nothing.
template <class Ask>
auto try_verifier(Ask ask) -> Result<decltype(ask()), VerifierError> {
  try {
    return ask();
  } catch (const VerifierError& error) {
    return error;
  }
}

}  // namespace vorlane
