#pragma once

#include <string_view>

#include "ai/graph/artifacts.h"
#include "ai/graph/chain.h"
#include "ai/graph/traces.h"
#include "python/binding/definition.h"

namespace vorlane {

// The records of a belief graph in Python. None changes, and none keeps an object that it was made of.

template <>
inline constexpr bool kIsPythonClass<Goal> = true;
ClassDefinition describe_goal();

template <>
inline constexpr bool kIsPythonClass<Task> = true;
ClassDefinition describe_task();

template <>
inline constexpr bool kIsPythonClass<Hypothesis> = true;
ClassDefinition describe_hypothesis();

template <>
inline constexpr bool kIsPythonClass<Reflection> = true;
ClassDefinition describe_reflection();

template <>
inline constexpr bool kIsPythonClass<Evidence> = true;
ClassDefinition describe_evidence();

template <>
inline constexpr bool kIsPythonClass<SelfModel> = true;
ClassDefinition describe_self_model();

template <>
inline constexpr bool kIsPythonClass<CoInstantiationCheck> = true;
ClassDefinition describe_check();

template <>
inline constexpr bool kIsPythonClass<ChainReport> = true;
ClassDefinition describe_chain_report();

template <>
inline constexpr bool kIsPythonClass<VerifiedExport> = true;
ClassDefinition describe_verified_export();

template <>
inline constexpr bool kIsPythonClass<TraceEvictionPolicy> = true;
ClassDefinition describe_trace_eviction_policy();

// Words in any letter case. Another word raises ValueError.
GoalStatus parse_goal_status(std::string_view word);
TaskStatus parse_task_status(std::string_view word);
VerifiedKind parse_verified_kind(std::string_view word);

template <auto member>
std::string_view word_of(const typename Field<member>::Declarer& owner) {
  return to_string(owner.*member);
}

// A property for a member that Python has as its word.
template <auto member>
PropertyDefinition define_word(const char* name) {
  return define_property<&word_of<member>>(name);
}

}  // namespace vorlane
