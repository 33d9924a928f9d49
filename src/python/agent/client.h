#pragma once

#include <memory>

#include "llm/client.h"
#include "python/binding/definition.h"

namespace vorlane {

// Python's share in one of the engine's own clients.
struct LlmClientHandle {
  std::shared_ptr<LlmClient> client;
};

template <>
inline constexpr bool kIsPythonClass<LlmClientHandle> = true;
ClassDefinition describe_llm_client();

// What an agent takes as its model: the very client of an `LLMClient`, or an adapter for any other object.
std::shared_ptr<LlmClient> llm_client_from_python(PyObject* object);

}  // namespace vorlane
