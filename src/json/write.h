#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/secret.h"
#include "json/string_scan.h"
#include "json/value.h"

namespace vorlane {

// The compact text: no spaces, members in the order of their keys, numbers as they are.
std::string render_json_text(const JsonValue& value, const CancelFlag* cancel = nullptr);

// The same for a private value: no copy of the text outlives its owner.
SecretBytes render_secret_json(const JsonValue& value);

// The same with a line for each element and member, indented by two spaces a level.
std::string render_json_pretty(const JsonValue& value, const CancelFlag* cancel = nullptr);

// The compact text, or nothing when it is longer than `limit`; the work ends soon after the limit is reached.
std::optional<std::string> render_json_within(const JsonValue& value, size_t limit);
std::optional<SecretBytes> render_secret_json_within(const JsonValue& value, size_t limit);

enum class JsonLayout : uint8_t { Compact, Pretty };

// Writes JSON into a sink: anything with `push_back(char)` and `append(std::string_view)`, such as a
// std::string or a SecretSink. When the sink also has `full()`, nothing more is begun once that is true.
template <class Sink>
class JsonWriter {
 public:
  explicit JsonWriter(Sink& sink, JsonLayout layout = JsonLayout::Compact) : sink_(sink), layout_(layout) {}

  void write(const JsonValue& value) {
    switch (value.kind()) {
      case JsonValue::Null:
        sink_.append("null");
        break;
      case JsonValue::Bool:
        sink_.append(value.boolean() ? "true" : "false");
        break;
      case JsonValue::Number:
        sink_.append(value.number().view());
        break;
      case JsonValue::String:
        write_string(value.string());
        break;
      case JsonValue::Array:
        write_items('[', value.array(), ']', [this](const JsonValue& element) { write(element); });
        break;
      case JsonValue::Object:
        write_items('{', value.object(), '}', [this](const JsonMember& member) {
          write_string(member.key);
          sink_.push_back(':');
          if (layout_ == JsonLayout::Pretty) sink_.push_back(' ');
          write(member.value);
        });
    }
  }

  void write_string(std::string_view text) {
    const char* next = text.data();
    const char* end = next + text.size();
    sink_.push_back('"');
    for (;;) {
      uint64_t high_bits = 0;
      const char* stop = find_json_special(next, end, high_bits);
      sink_.append(std::string_view(next, stop));
      if (stop == end) break;
      write_escape(*stop);
      next = stop + 1;
    }
    sink_.push_back('"');
  }

 private:
  template <class Items, class WriteItem>
  void write_items(char open, const Items& items, char close, WriteItem write_item) {
    sink_.push_back(open);
    ++depth_;
    bool first = true;
    for (const auto& item : items) {
      if constexpr (requires { sink_.full(); }) {
        if (sink_.full()) return;
      }
      if (!first) sink_.push_back(',');
      first = false;
      begin_line();
      write_item(item);
    }
    --depth_;
    if (!first) begin_line();
    sink_.push_back(close);
  }

  void begin_line() {
    if (layout_ == JsonLayout::Compact) return;
    sink_.push_back('\n');
    for (int level = 0; level < depth_; ++level) sink_.append("  ");
  }

  void write_escape(char byte) {
    constexpr std::string_view kMeanings = "\"\\\b\f\n\r\t";
    constexpr std::string_view kLetters = "\"\\bfnrt";
    constexpr std::string_view kHex = "0123456789abcdef";
    sink_.push_back('\\');
    const size_t letter = kMeanings.find(byte);
    if (letter != std::string_view::npos) return sink_.push_back(kLetters[letter]);
    sink_.append("u00");
    sink_.push_back(kHex[byte >> 4]);
    sink_.push_back(kHex[byte & 15]);
  }

  Sink& sink_;
  JsonLayout layout_;
  int depth_ = 0;
};

template <class Sink>
void write_json_compact(const JsonValue& value, Sink& sink) {
  JsonWriter<Sink>(sink).write(value);
}

}  // namespace vorlane
