#include "json/read.h"

#include <algorithm>
#include <span>

#include "base/byte_order.h"
#include "json/parser.h"

namespace vorlane {
namespace {

// A key's place in its object, and its first eight bytes as a number: they mostly decide the order.
struct KeyRank {
  uint64_t first_bytes;
  uint32_t index;
};

uint64_t first_bytes(std::string_view key) {
  if (key.size() >= 8) return load_be<uint64_t>(key.data());
  uint64_t bytes = 0;
  for (size_t i = 0; i < 8; ++i) bytes = bytes << 8 | (i < key.size() ? static_cast<uint8_t>(key[i]) : 0);
  return bytes;
}

// Builds the document on a stack: an array or object takes what was pushed since it began.
template <Text (*make_text)(std::string_view)>
class DocumentBuilder {
 public:
  void null() { done_.emplace_back(); }
  void boolean(bool value) { done_.emplace_back(value); }
  void number(std::string_view digits) { done_.push_back(JsonValue::number(digits)); }
  void string(std::string_view text) { done_.emplace_back(make_text(text)); }
  void key(std::string_view text) { keys_.push_back(make_text(text)); }
  void begin_array() {}
  void begin_object() {}

  void end_array(size_t count) {
    const auto first = done_.end() - count;
    JsonArray elements(std::make_move_iterator(first), std::make_move_iterator(done_.end()));
    done_.erase(first, done_.end());
    done_.emplace_back(std::move(elements));
  }

  void end_object(size_t count) {
    const auto first_key = keys_.end() - count;
    const auto first_value = done_.end() - count;
    std::vector<JsonMember> members;
    members.reserve(count);
    for (const KeyRank& rank : order_keys(first_key, count))
      members.push_back({std::move(first_key[rank.index]), std::move(first_value[rank.index])});
    keys_.erase(first_key, keys_.end());
    done_.erase(first_value, done_.end());
    done_.emplace_back(JsonObject(std::move(members)));
  }

  JsonValue take() { return std::move(done_.front()); }

 private:
  // Members move to their sorted places once, instead of being sorted as the large things they are.
  std::span<const KeyRank> order_keys(std::vector<Text>::const_iterator keys, size_t count) {
    ranks_.clear();
    for (size_t i = 0; i < count; ++i) ranks_.push_back({first_bytes(keys[i]), static_cast<uint32_t>(i)});
    std::sort(ranks_.begin(), ranks_.end(), [keys](const KeyRank& a, const KeyRank& b) {
      if (a.first_bytes != b.first_bytes) return a.first_bytes < b.first_bytes;
      const auto order = keys[a.index] <=> keys[b.index];
      return order != 0 ? order < 0 : a.index < b.index;
    });
    return ranks_;
  }

  std::vector<JsonValue> done_;
  std::vector<Text> keys_;
  std::vector<KeyRank> ranks_;
};

template <Text (*make_text)(std::string_view)>
Result<JsonValue, JsonError> read(std::string_view text, const CancelFlag* cancel) {
  DocumentBuilder<make_text> builder;
  JsonParser parser(text, builder, cancel);
  if (const auto error = parser.parse()) return *error;
  return builder.take();
}

Text plain_text(std::string_view text) { return text; }

// Meets a text without keeping anything.
struct Validator {
  void null() {}
  void boolean(bool) {}
  void number(std::string_view) {}
  void string(std::string_view) {}
  void key(std::string_view) {}
  void begin_array() {}
  void end_array(size_t) {}
  void begin_object() {}
  void end_object(size_t) {}
};

}  // namespace

Result<JsonValue, JsonError> read_json(std::string_view text, const CancelFlag* cancel) {
  return read<plain_text>(text, cancel);
}

Result<JsonValue, JsonError> read_secret_json(std::string_view text, const CancelFlag* cancel) {
  return read<Text::secret>(text, cancel);
}

std::optional<JsonError> find_json_error(std::string_view text, const CancelFlag* cancel) {
  Validator validator;
  return JsonParser(text, validator, cancel).parse();
}

}  // namespace vorlane
