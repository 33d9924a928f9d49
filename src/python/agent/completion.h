#pragma once

#include <string_view>

#include "llm/completion.h"
#include "llm/error.h"
#include "python/binding/from_python.h"
#include "python/binding/to_python.h"

namespace vorlane {

// Requests and answers as the plain dicts that Python has them in.

PyRef to_python(const ToolCall& call);
PyRef to_python(const ToolSpec& spec);
PyRef to_python(const Message& message);
PyRef to_python(const CompletionResponse& response);

// With the id of the model that it goes to, and None for what is absent.
PyRef llm_request_to_python(const CompletionRequest& request, std::string_view model_id);

// A failure as data, for those who find it in a record.
PyRef llm_error_dict(const LlmError& error);

template <>
struct FromPython<Message> {
  static Message convert(PyObject* object);
};

// What is absent has to be left out: None is refused.
template <>
struct FromPython<CompletionRequest> {
  static CompletionRequest convert(PyObject* object);
};

// From a dict, or from a str, which is an answer without usage.
template <>
struct FromPython<CompletionResponse> {
  static CompletionResponse convert(PyObject* object);
};

}  // namespace vorlane
