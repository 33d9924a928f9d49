#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/cancel.h"
#include "json/value.h"
#include "sql/json/jsonb_node.h"
#include "sql/value/value.h"

namespace vorlane {

// A part of a document: a JSONB node where it lies, or a part of a parsed tree. Both answer alike. It borrows
// what it points to.
class JsonPart {
 public:
  explicit JsonPart(const JsonbNode& node) : node_(node) {}
  explicit JsonPart(const JsonValue& tree) : tree_(&tree) {}

  JsonValue::Kind kind() const noexcept;

  // How many elements an array or members an object has; 0 for everything else.
  int64_t size(const CancelFlag* cancel = nullptr) const;

  // None where there is no such member or element. A negative index counts from the end.
  std::optional<JsonPart> member(std::string_view key, const CancelFlag* cancel = nullptr) const;
  std::optional<JsonPart> element(int64_t index, const CancelFlag* cancel = nullptr) const;

  // As a value of type JSON or JSONB, and as TEXT: null as NULL, a string without its quotes, all else as
  // JSON.
  Value to_value(DataType type, const CancelFlag* cancel = nullptr) const;
  Value to_text(const CancelFlag* cancel = nullptr) const;

 private:
  JsonbNode node_{};  // when there is no tree
  const JsonValue* tree_ = nullptr;
};

// The document of a JSON or JSONB value, for reading. Only JSON text is parsed. The value must live as long.
class JsonDocument {
 public:
  explicit JsonDocument(const Value& value, const CancelFlag* cancel = nullptr);
  JsonDocument(const JsonDocument&) = delete;
  JsonDocument& operator=(const JsonDocument&) = delete;

  const JsonPart& top() const noexcept { return top_; }

 private:
  JsonValue tree_;  // null for JSONB
  JsonPart top_;
};

}  // namespace vorlane
