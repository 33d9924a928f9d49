#pragma once

#include <algorithm>
#include <span>
#include <string_view>

#include "ai/graph/error.h"
#include "ai/private_text.h"
#include "json/members.h"
#include "json/nul.h"

namespace vorlane {

// Reads the members that a kind of record must have, or throws `MalformedPayload`. The payload outlives it.
class RequiredMembers {
 public:
  RequiredMembers(std::string_view kind, const JsonValue& payload) noexcept
      : kind_(kind), payload_(payload) {}

  Text string(std::string_view key) const {
    if (auto text = find_string(payload_, key)) return *std::move(text);
    throw malformed(fmt::format("missing string '{}'", key));
  }

  int64_t integer(std::string_view key) const {
    if (const auto number = find_integer<int64_t>(payload_, key)) return *number;
    throw malformed(fmt::format("missing integer '{}'", key));
  }

  // The words stand in the order of the enum.
  template <class Enum>
  Enum word(std::string_view key, std::span<const std::string_view> words) const {
    const Text text = string(key);
    const auto found = std::ranges::find(words, text.view());
    if (found == words.end()) throw malformed(fmt::format("unknown {} '{}'", key, text.view()));
    return static_cast<Enum>(found - words.begin());
  }

 private:
  GraphError malformed(const std::string& detail) const {
    return GraphError(GraphError::MalformedPayload, kind_, detail);
  }

  std::string_view kind_;
  const JsonValue& payload_;
};

// The low 32 bits of a count; 0 where there is none.
inline uint32_t count_or_zero(const JsonValue& payload, std::string_view key) {
  return static_cast<uint32_t>(find_integer<uint64_t>(payload, key).value_or(0));
}

// For what a model or a tool wrote: the payloads of a plaintext region cannot hold U+0000.
inline Text without_nul(const Text& text) {
  if (!has_nul(text.view())) return text;
  PrivateText mended;
  for (const char& byte : text.view()) mended.append({byte == '\0' ? "\uFFFD" : std::string_view(&byte, 1)});
  return mended.text();
}

}  // namespace vorlane
