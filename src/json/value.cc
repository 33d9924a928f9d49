#include "json/value.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace vorlane {
namespace {

bool key_below(const JsonMember& member, std::string_view key) { return member.key.view() < key; }

bool strictly_ascending(const std::vector<JsonMember>& members) {
  const auto not_below = [](const JsonMember& a, const JsonMember& b) { return a.key >= b.key; };
  return std::adjacent_find(members.begin(), members.end(), not_below) == members.end();
}

}  // namespace

JsonObject::JsonObject(const JsonObject& other) = default;
JsonObject& JsonObject::operator=(const JsonObject& other) = default;
JsonObject::~JsonObject() = default;

JsonObject::JsonObject(std::vector<JsonMember> members) : members_(std::move(members)) {
  if (strictly_ascending(members_)) return;
  std::stable_sort(members_.begin(), members_.end(),
                   [](const JsonMember& a, const JsonMember& b) { return a.key < b.key; });
  // Backwards, the last of several equal keys comes first and is the one that `unique` keeps.
  const auto same_key = [](const JsonMember& a, const JsonMember& b) { return a.key == b.key; };
  const auto kept = std::unique(members_.rbegin(), members_.rend(), same_key);
  members_.erase(members_.begin(), kept.base());
}

JsonObject::JsonObject(std::initializer_list<JsonMember> members)
    : JsonObject(std::vector<JsonMember>(members)) {}

const JsonValue* JsonObject::find(std::string_view key) const noexcept {
  const auto place = std::lower_bound(members_.begin(), members_.end(), key, key_below);
  return place != members_.end() && place->key == key ? &place->value : nullptr;
}

JsonValue* JsonObject::find(std::string_view key) noexcept {
  return const_cast<JsonValue*>(std::as_const(*this).find(key));
}

JsonValue& JsonObject::set(Text key, JsonValue value) {
  auto place = std::lower_bound(members_.begin(), members_.end(), key.view(), key_below);
  if (place != members_.end() && place->key == key) return place->value = std::move(value);
  place = members_.insert(place, JsonMember{std::move(key), std::move(value)});
  return place->value;
}

bool JsonObject::erase(std::string_view key) {
  const auto place = std::lower_bound(members_.begin(), members_.end(), key, key_below);
  if (place == members_.end() || place->key != key) return false;
  members_.erase(place);
  return true;
}

std::vector<JsonMember> JsonObject::take_members() && noexcept { return std::move(members_); }

bool operator==(const JsonObject& a, const JsonObject& b) noexcept { return a.members_ == b.members_; }

void JsonValue::release() noexcept {
  switch (kind_) {
    case Null:
    case Bool:
      break;
    case Number:
    case String:
      text_.~Text();
      break;
    case Array:
      array_.~JsonArray();
      break;
    case Object:
      object_.~JsonObject();
      break;
  }
  kind_ = Null;
}

JsonValue::JsonValue(const JsonValue& other) : kind_(Null) {
  switch (other.kind_) {
    case Null:
      break;
    case Bool:
      bool_ = other.bool_;
      break;
    case Number:
    case String:
      new (&text_) Text(other.text_);
      break;
    case Array:
      new (&array_) JsonArray(other.array_);
      break;
    case Object:
      new (&object_) JsonObject(other.object_);
      break;
  }
  kind_ = other.kind_;
}

bool operator==(const JsonValue& a, const JsonValue& b) noexcept {
  if (a.kind_ != b.kind_) return false;
  switch (a.kind_) {
    case JsonValue::Null:
      return true;
    case JsonValue::Bool:
      return a.bool_ == b.bool_;
    case JsonValue::Number:
    case JsonValue::String:
      return a.text_ == b.text_;
    case JsonValue::Array:
      return a.array_ == b.array_;
    case JsonValue::Object:
      return a.object_ == b.object_;
  }
  return false;
}

Text JsonValue::integer_text(int64_t value) {
  const fmt::format_int digits(value);
  return std::string_view(digits.data(), digits.size());
}

Text JsonValue::integer_text(uint64_t value) {
  const fmt::format_int digits(value);
  return std::string_view(digits.data(), digits.size());
}

}  // namespace vorlane
