#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/error.h"
#include "base/text.h"

namespace vorlane {

class JsonValue;
struct JsonMember;

using JsonArray = std::vector<JsonValue>;

// The members of a JSON object in ascending order of their keys' bytes, each key once.
class JsonObject {
 public:
  inline JsonObject() noexcept;
  JsonObject(const JsonObject& other);
  inline JsonObject(JsonObject&& other) noexcept;
  JsonObject& operator=(const JsonObject& other);
  inline JsonObject& operator=(JsonObject&& other) noexcept;
  ~JsonObject();

  // Takes members in any order; of those with the same key the last one stays. The list copies its members:
  // what is large is better moved in with `set`.
  explicit JsonObject(std::vector<JsonMember> members);
  JsonObject(std::initializer_list<JsonMember> members);

  inline bool empty() const noexcept;
  inline size_t size() const noexcept;
  inline const JsonMember* begin() const noexcept;
  inline const JsonMember* end() const noexcept;

  // The value of a key, or null.
  const JsonValue* find(std::string_view key) const noexcept;
  JsonValue* find(std::string_view key) noexcept;

  // Adds a member, or replaces the value of the one that has this key.
  JsonValue& set(Text key, JsonValue value);

  // False when no member has this key.
  bool erase(std::string_view key);

  // Gives the members away, to be changed freely and made an object again.
  std::vector<JsonMember> take_members() && noexcept;

  friend bool operator==(const JsonObject& a, const JsonObject& b) noexcept;

 private:
  std::vector<JsonMember> members_;
};

// A JSON document or a part of one, owning all that lies below it. Numbers are the decimal text that they
// were read from or made with, and are equal when their texts are.
class JsonValue {
 public:
  enum Kind : uint8_t { Null, Bool, Number, String, Array, Object };

  JsonValue() noexcept : kind_(Null) {}
  JsonValue(std::nullptr_t) noexcept : JsonValue() {}
  JsonValue(std::same_as<bool> auto value) noexcept : kind_(Bool), bool_(value) {}
  template <std::integral T>
    requires(!std::same_as<T, bool>)
  JsonValue(T value) : JsonValue(Number, integer_text(value)) {}
  JsonValue(Text text) noexcept : kind_(String), text_(std::move(text)) {}
  JsonValue(const std::convertible_to<std::string_view> auto& text) : kind_(String), text_(text) {}
  JsonValue(JsonArray elements) noexcept : kind_(Array), array_(std::move(elements)) {}
  JsonValue(JsonObject members) noexcept : kind_(Object), object_(std::move(members)) {}

  // The digits must be a number as JSON writes it.
  static JsonValue number(std::string_view digits) { return JsonValue(Number, digits); }

  JsonValue(const JsonValue& other);
  JsonValue(JsonValue&& other) noexcept : kind_(Null) { take(other); }
  JsonValue& operator=(JsonValue other) noexcept {
    release();
    take(other);
    return *this;
  }
  ~JsonValue() {
    if (kind_ >= Array || (kind_ >= Number && text_.outside())) release();
  }

  Kind kind() const noexcept { return kind_; }
  bool is_null() const noexcept { return kind_ == Null; }

  // Each of these asks for its own kind only.
  bool boolean() const { return expect(Bool), bool_; }
  const Text& number() const { return expect(Number), text_; }
  const Text& string() const { return expect(String), text_; }
  const JsonArray& array() const { return expect(Array), array_; }
  JsonArray& array() { return expect(Array), array_; }
  const JsonObject& object() const { return expect(Object), object_; }
  JsonObject& object() { return expect(Object), object_; }

  // The number as a machine integer; nothing when this is no number, is not written as an integer, or is out
  // of the type's range.
  template <std::integral T>
  std::optional<T> integer() const noexcept {
    if (kind_ != Number) return std::nullopt;
    const std::string_view digits = text_.view();
    const char* end = digits.data() + digits.size();
    T value;
    const auto [stop, error] = std::from_chars(digits.data(), end, value);
    if (stop != end || error != std::errc()) return std::nullopt;
    return value;
  }

  // The member of an object; null when there is none or this is no object.
  const JsonValue* find(std::string_view key) const noexcept {
    return kind_ == Object ? object_.find(key) : nullptr;
  }

  friend bool operator==(const JsonValue& a, const JsonValue& b) noexcept;

 private:
  JsonValue(Kind kind, std::string_view text) : kind_(kind), text_(text) {}

  static Text integer_text(int64_t value);
  static Text integer_text(uint64_t value);
  template <std::integral T>
  static Text integer_text(T value) {
    using Widest = std::conditional_t<std::signed_integral<T>, int64_t, uint64_t>;
    return integer_text(Widest{value});
  }

  void expect(Kind kind) const { VORLANE_CHECK(kind_ == kind, "a JSON value is of another kind"); }

  inline void take(JsonValue& other) noexcept;
  void release() noexcept;

  Kind kind_;
  union {
    bool bool_;
    Text text_;  // of numbers and strings
    JsonArray array_;
    JsonObject object_;
  };
};

struct JsonMember {
  Text key;
  JsonValue value;

  friend bool operator==(const JsonMember& a, const JsonMember& b) noexcept = default;
};

static_assert(sizeof(JsonValue) == 32);

// Here, where a member is a complete type.
inline JsonObject::JsonObject() noexcept = default;
inline JsonObject::JsonObject(JsonObject&& other) noexcept = default;
inline JsonObject& JsonObject::operator=(JsonObject&& other) noexcept = default;

inline bool JsonObject::empty() const noexcept { return members_.empty(); }
inline size_t JsonObject::size() const noexcept { return members_.size(); }
inline const JsonMember* JsonObject::begin() const noexcept { return members_.data(); }
inline const JsonMember* JsonObject::end() const noexcept { return members_.data() + members_.size(); }

// Moves the content of `other` into this value, which must be null.
inline void JsonValue::take(JsonValue& other) noexcept {
  switch (other.kind_) {
    case Null:
      return;
    case Bool:
      bool_ = other.bool_;
      break;
    case Number:
    case String:
      new (&text_) Text(std::move(other.text_));
      break;
    case Array:
      new (&array_) JsonArray(std::move(other.array_));
      break;
    case Object:
      new (&object_) JsonObject(std::move(other.object_));
      break;
  }
  kind_ = other.kind_;
  other.kind_ = Null;  // what was moved from is empty, and has nothing to give back
}

}  // namespace vorlane
