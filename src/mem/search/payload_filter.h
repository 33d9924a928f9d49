#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "json/value.h"

namespace vorlane {

// Tells the payloads that contain what a query asks for. Most of them are not even parsed: what the query
// names does not stand in their text.
class PayloadFilter {
 public:
  explicit PayloadFilter(const std::optional<JsonValue>& wanted);  // it must stay; nothing: all

  bool passes(std::string_view payload, const CancelFlag* cancel) const;

 private:
  void note_names(const JsonValue& value);
  bool has_names(std::string_view payload) const noexcept;

  const std::optional<JsonValue>& wanted_;
  std::vector<std::string_view> names_;  // keys, strings and numbers
};

}  // namespace vorlane
