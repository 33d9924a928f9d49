#pragma once

#include <memory>
#include <thread>

#include "ai/discovery/llm_proposer.h"
#include "ai/discovery/search.h"
#include "python/binding/definition.h"

namespace vorlane {

template <>
inline constexpr bool kIsPythonClass<DiscoveryGoal> = true;
ClassDefinition describe_discovery_goal();

template <>
inline constexpr bool kIsPythonClass<LlmProposer::Options> = true;
ClassDefinition describe_llm_proposer();

// The agent's model as it is lent to a proposer in Python, which may keep the object longer than the loan.
struct Completer {
  BudgetedCompleter* lent;  // null when `propose` has returned
  std::thread::id thread = std::this_thread::get_id();
};

template <>
inline constexpr bool kIsPythonClass<Completer> = true;
ClassDefinition describe_completer();

// The engine's own for an `LlmProposer`, else an adapter for an object that has `propose`.
std::shared_ptr<ProposalOperator> proposer_from_python(PyObject* object);

}  // namespace vorlane
