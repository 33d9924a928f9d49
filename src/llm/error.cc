#include "llm/error.h"

#include "base/quote.h"

namespace vorlane {
namespace {

std::string describe(LlmError::Kind kind, uint16_t status) {
  switch (kind) {
    case LlmError::Unsupported:
      return "llm request unsupported: ";
    case LlmError::Backend:
      return "llm backend error: ";
    case LlmError::Http:
      return "llm http " + std::to_string(status) + ": ";
    case LlmError::Transport:
      break;
  }
  return "llm transport error: ";
}

}  // namespace

LlmError::LlmError(Kind kind, std::string_view message, uint16_t status, std::optional<uint64_t> retry_after)
    : Error(describe(kind, status) + escape_controls(message)),
      kind_(kind),
      message_(message),
      status_(status),
      retry_after_(retry_after) {}

std::string_view to_string(LlmError::Kind kind) {
  constexpr std::string_view kWords[] = {"unsupported_request", "backend", "http", "transport"};
  return kWords[kind];
}

}  // namespace vorlane
