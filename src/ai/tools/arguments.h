#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "json/value.h"

namespace vorlane {

// Reads the arguments of one call of a built-in tool, which outlive it. What is no object has no arguments.
// One that is there but of no use, as null always is, throws a ToolError that names it.
class ToolArguments {
 public:
  ToolArguments(std::string_view tool, const JsonValue& arguments) noexcept
      : tool_(tool), arguments_(arguments) {}

  const Text& required_string(std::string_view key) const;
  uint64_t unsigned_integer(std::string_view key, uint64_t when_absent) const;
  std::optional<int64_t> signed_integer(std::string_view key) const;
  std::optional<float> number(std::string_view key) const;

  // False, and an empty list, when they are absent.
  bool boolean(std::string_view key) const;
  std::vector<Text> strings(std::string_view key) const;

 private:
  template <class T>
  std::optional<T> read(std::string_view key, std::string_view kind,
                        std::optional<T> (*convert)(const JsonValue&)) const;

  std::string_view tool_;
  const JsonValue& arguments_;
};

// The elements of an array that holds only strings; nothing for any other value.
std::optional<std::vector<Text>> as_strings(const JsonValue& value);

}  // namespace vorlane
