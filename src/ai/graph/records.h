#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "base/text.h"

namespace vorlane {

// What a belief graph keeps. Each record is an atom of its region.

using AtomId = int64_t;

namespace record_kind {
inline constexpr std::string_view kGoal = "goal";
inline constexpr std::string_view kGoalStatus = "goal_status";
inline constexpr std::string_view kTask = "task";
inline constexpr std::string_view kHypothesis = "hypothesis";
inline constexpr std::string_view kEvidence = "evidence";
inline constexpr std::string_view kReflection = "reflection";
inline constexpr std::string_view kSelfModel = "self_model";
inline constexpr std::string_view kAudit = "audit";
inline constexpr std::string_view kLlmTrace = "llm_trace";
inline constexpr std::string_view kCandidate = "candidate";
inline constexpr std::string_view kVerifiedConstruction = "verified_construction";
inline constexpr std::string_view kVerifiedLemma = "verified_lemma";
inline constexpr std::string_view kPrompt = "prompt";
}  // namespace record_kind

// What an agent is asked for.
struct Goal {
  Text prompt;
  std::vector<Text> acceptance_criteria;
  std::vector<Text> constraints;
  std::optional<Text> target;
};

enum class GoalStatus : uint8_t { Active, Achieved, Abandoned };
inline constexpr std::string_view kGoalStatusWords[] = {"active", "achieved", "abandoned"};
inline std::string_view to_string(GoalStatus status) { return kGoalStatusWords[static_cast<size_t>(status)]; }

enum class TaskStatus : uint8_t { Pending, InProgress, Done, Failed };
inline constexpr std::string_view kTaskStatusWords[] = {"pending", "in_progress", "done", "failed"};
inline std::string_view to_string(TaskStatus status) { return kTaskStatusWords[static_cast<size_t>(status)]; }

// One step of a plan.
struct Task {
  Text description;
  TaskStatus status = TaskStatus::Pending;
  uint32_t attempts = 0;  // that have failed
  std::optional<Text> last_error = {};
};

// An approach to a goal that nobody has committed to yet.
struct Hypothesis {
  Text summary;
  float confidence = 1;
};

// An observation, or what a tool returned.
struct Evidence {
  Text source;
  Text content;
};

// A critique or an insight.
struct Reflection {
  Text insight;
  float confidence = 1;
};

// Who an agent is, and the goal that it serves.
struct SelfModel {
  Text identity;
  std::optional<AtomId> goal_ref = {};
};

}  // namespace vorlane
