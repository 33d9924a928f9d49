#include "base/error.h"

#include <fmt/args.h>
#include <fmt/format.h>

#include "base/quote.h"

namespace vorlane {
namespace {

struct MessageForm {
  uint64_t operator()(uint64_t number) const { return number; }
  std::string operator()(const std::string& text) const { return text; }
  std::string operator()(const ErrorText& nested) const { return nested.message; }
};

struct DebugForm {
  uint64_t operator()(uint64_t number) const { return number; }
  std::string operator()(const std::string& text) const { return debug_quote(text); }
  std::string operator()(const ErrorText& nested) const { return nested.debug; }
};

template <class Form>
std::string fill(const char* pattern, std::span<const ErrorField> fields, Form form) {
  fmt::dynamic_format_arg_store<fmt::format_context> arguments;
  for (const ErrorField& field : fields)
    std::visit([&](const auto& value) { arguments.push_back(form(value)); }, field);
  return fmt::vformat(pattern, arguments);
}

}  // namespace

void throw_internal_error(const char* file, int line, std::string_view message) {
  throw InternalError(fmt::format("internal error: {} ({}:{})", message, file, line));
}

std::string error_message(const ErrorForm& form, std::span<const ErrorField> fields) {
  return fill(form.message, fields, MessageForm{});
}

std::string error_debug_text(const ErrorForm& form, std::span<const ErrorField> fields) {
  return fill(form.debug, fields, DebugForm{});
}

}  // namespace vorlane
