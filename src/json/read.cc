#include "json/read.h"

#include <algorithm>
#include <functional>
#include <span>

#include "base/text_rank.h"
#include "json/parser.h"

namespace vorlane {
namespace {

struct MakeSecretText {
  Text operator()(std::string_view text) const { return Text::secret(text); }
};

// Builds the document on a stack: an array or object takes what was pushed since it began.
template <class MakeText>
class DocumentBuilder {
 public:
  void null() { done_.emplace_back(); }
  void boolean(bool value) { done_.emplace_back(value); }
  void number(std::string_view digits) { done_.push_back(JsonValue::number(digits)); }
  void string(std::string_view text) { done_.emplace_back(MakeText{}(text)); }
  void key(std::string_view text) { keys_.emplace_back(MakeText{}(text)); }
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
    for (const KeyPlace& place : order_keys(first_key, count))
      members.push_back({std::move(first_key[place.index]), std::move(first_value[place.index])});
    keys_.erase(first_key, keys_.end());
    done_.erase(first_value, done_.end());
    done_.emplace_back(JsonObject(std::move(members)));
  }

  JsonValue take() { return std::move(done_.front()); }

 private:
  struct KeyPlace {
    uint64_t rank;
    uint32_t index;  // among the members of its object
  };

  // Members move to their sorted places once, instead of being sorted as the large things they are.
  std::span<const KeyPlace> order_keys(std::vector<Text>::const_iterator keys, size_t count) {
    places_.clear();
    for (size_t i = 0; i < count; ++i) places_.push_back({text_rank(keys[i]), static_cast<uint32_t>(i)});
    std::sort(places_.begin(), places_.end(), [keys](const KeyPlace& a, const KeyPlace& b) {
      if (a.rank != b.rank) return a.rank < b.rank;
      const auto order = keys[a.index] <=> keys[b.index];
      return order != 0 ? order < 0 : a.index < b.index;
    });
    return places_;
  }

  std::vector<JsonValue> done_;
  std::vector<Text> keys_;
  std::vector<KeyPlace> places_;
};

template <class MakeText>
Result<JsonValue, JsonError> read(std::string_view text, const CancelFlag* cancel) {
  DocumentBuilder<MakeText> builder;
  JsonParser parser(text, builder, cancel);
  if (const auto error = parser.parse()) return *error;
  return builder.take();
}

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
  return read<std::identity>(text, cancel);
}

Result<JsonValue, JsonError> read_secret_json(std::string_view text, const CancelFlag* cancel) {
  return read<MakeSecretText>(text, cancel);
}

std::optional<JsonError> find_json_error(std::string_view text, const CancelFlag* cancel) {
  Validator validator;
  return JsonParser(text, validator, cancel).parse();
}

}  // namespace vorlane
