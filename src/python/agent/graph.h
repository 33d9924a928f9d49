#pragma once

#include <memory>
#include <string>

#include "ai/graph/belief_graph.h"
#include "python/binding/definition.h"
#include "python/binding/engine_ref.h"

namespace vorlane {

// Python's handle of a belief graph. Any thread may use it.
struct GraphHandle : EngineRef<const BeliefGraph> {
  GraphHandle(std::shared_ptr<MemoryEngine> engine, std::string region)
      : EngineRef(std::make_shared<const BeliefGraph>(std::move(engine), std::move(region))) {}
};

template <>
inline constexpr bool kIsPythonClass<GraphHandle> = true;
ClassDefinition describe_belief_graph();

}  // namespace vorlane
