#pragma once

#include <memory>

#include "mem/embedder.h"
#include "python/binding/definition.h"

namespace vorlane {

// Python objects as the models of the engine. What an object says of itself is read once, here, and refused
// with Python's own exceptions. The mocks are the engine's, and never come back for the interpreter lock.
std::shared_ptr<Embedder> embedder_from_py(PyObject* object);
std::shared_ptr<Reranker> reranker_from_py(PyObject* object);

struct SharedMockEmbedder {
  std::shared_ptr<Embedder> embedder;
};

struct SharedMockReranker {
  std::shared_ptr<Reranker> reranker;
};

template <>
inline constexpr bool kIsPythonClass<SharedMockEmbedder> = true;
ClassDefinition describe_mock_embedder();

template <>
inline constexpr bool kIsPythonClass<SharedMockReranker> = true;
ClassDefinition describe_mock_reranker();

}  // namespace vorlane
