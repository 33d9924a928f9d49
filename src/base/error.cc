#include "base/error.h"

#include <execinfo.h>
#include <fmt/args.h>
#include <fmt/format.h>

#include <utility>

#include "base/error_text.h"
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
    std::visit([&](const auto& value) { arguments.push_back(form(value)); }, field.value);
  return fill_error_text(pattern, arguments);
}

// When an exception first passes through a function of the C library, as out of `std::call_once`, that
// library loads what it needs for it, and ends the process if there is no memory left. This makes it do so
// now.
[[maybe_unused]] const int prepared = [] {
  void* caller;
  return backtrace(&caller, 1);
}();

}  // namespace

ErrorField::ErrorField(uint64_t number) : value(number) {}
ErrorField::ErrorField(std::string text) : value(std::move(text)) {}
ErrorField::ErrorField(std::string_view text) : value(std::string(text)) {}
ErrorField::ErrorField(const char* text) : value(std::string(text)) {}
ErrorField::ErrorField(ErrorText nested) : value(std::move(nested)) {}
ErrorField::ErrorField(const ErrorField& other) = default;
ErrorField& ErrorField::operator=(const ErrorField& other) = default;
ErrorField::~ErrorField() = default;

void throw_internal_error(const char* file, int line, std::string_view message) {
  throw InternalError(fmt::format("internal error: {} ({}:{})", message, file, line));
}

std::string fill_error_text(const char* pattern, fmt::format_args fields) {
  try {
    return fmt::vformat(pattern, fields);
  } catch (const fmt::format_error&) {
    return pattern;
  }
}

std::string error_message(const ErrorForm& form, std::span<const ErrorField> fields) {
  return fill(form.message, fields, MessageForm{});
}

std::string error_debug_text(const ErrorForm& form, std::span<const ErrorField> fields) {
  return fill(form.debug, fields, DebugForm{});
}

}  // namespace vorlane
