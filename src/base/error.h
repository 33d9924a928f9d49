#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>

namespace vorlane {

// The root of every exception that this library throws on purpose.
class Error : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// A broken invariant: a fault of the library itself, never of its input or its surroundings.
class InternalError : public Error {
 public:
  using Error::Error;
};

[[noreturn]] void throw_internal_error(const char* file, int line, std::string_view message);

// Holds in every build. Nothing in the library ends the host process.
#define VORLANE_CHECK(condition, message)                           \
  do {                                                              \
    if (!(condition)) [[unlikely]]                                  \
      ::vorlane::throw_internal_error(__FILE__, __LINE__, message); \
  } while (false)

// An error inside another one, in both of its text forms.
struct ErrorText {
  std::string message;
  std::string debug;
  int code = 0;  // errno, when the system reported it
};

// What fills one "{}" of an error's text. Hundreds of files throw errors, so nothing of this is inline: how
// the variant is made, copied and destroyed is compiled once.
struct ErrorField {
  std::variant<uint64_t, std::string, ErrorText> value;

  ErrorField(uint64_t number);
  ErrorField(std::string text);
  ErrorField(std::string_view text);
  ErrorField(const char* text);
  ErrorField(ErrorText nested);
  ErrorField(const ErrorField& other);
  ErrorField& operator=(const ErrorField& other);
  ~ErrorField();
};

// The texts of one kind of error as fmt patterns over its fields: what people read, and the diagnostic form.
struct ErrorForm {
  const char* message;
  const char* debug;
};

std::string error_message(const ErrorForm& form, std::span<const ErrorField> fields);
std::string error_debug_text(const ErrorForm& form, std::span<const ErrorField> fields);

}  // namespace vorlane
