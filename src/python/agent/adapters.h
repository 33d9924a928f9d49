#pragma once

#include <memory>

#include "ai/tools/tool.h"
#include "ai/verifier.h"
#include "llm/client.h"
#include "python/binding/ref.h"

namespace vorlane {

// Python objects as parts of an agent. They are made under the interpreter lock, which reads their
// attributes, and may be called and end without it. An `Exception` of theirs becomes the error that the
// interface knows; KeyboardInterrupt and SystemExit end the run.

// Has `model_id`, `complete` and perhaps `count_tokens`.
std::shared_ptr<LlmClient> adapt_llm(PyObject* object);

// Has `verify`, and perhaps `score`, `cross_check`, `checker_id` and `checker_version`.
std::shared_ptr<Verifier> adapt_verifier(PyObject* object);

// Has `name`, `description`, `call` and perhaps `input_schema`.
std::unique_ptr<Tool> adapt_tool(PyObject* object);

// A goal as such objects are told of it.
PyRef goal_dict(const Goal& goal);

}  // namespace vorlane
