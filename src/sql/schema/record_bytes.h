#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/byte_order.h"
#include "sql/value/take_bytes.h"

namespace vorlane {

// What the records of the catalog are made of: little-endian numbers, texts behind their lengths and lists
// behind their counts. A short text has a length of 16 bits, a long one of 32. What cannot be written or read
// is an `InvalidValue`.

class RecordWriter {
 public:
  template <std::integral T>
  void put(std::type_identity_t<T> number) {
    append_le<T>(record_, number);
  }
  // A number of one byte.
  template <class Code>
  void put_code(Code code) {
    record_.push_back(static_cast<char>(code));
  }

  void put_count(size_t count);
  void put_short_text(std::string_view text);
  // An absent text is written as an empty one.
  void put_optional_text(const std::optional<std::string>& text) { put_short_text(text ? *text : ""); }
  void put_long_text(std::string_view text);

  // `put_item` takes the writer and one item.
  template <class List, class PutItem>
  void put_list(const List& list, PutItem put_item) {
    put_count(list.size());
    put_each(list, put_item);
  }
  // The same without a count, which the reader knows.
  template <class List, class PutItem>
  void put_each(const List& list, PutItem put_item) {
    for (const auto& item : list) put_item(*this, item);
  }

  void put_names(const std::vector<std::string>& names) {
    put_list(names, [](RecordWriter& out, const std::string& name) { out.put_short_text(name); });
  }

  std::string finish() { return std::move(record_); }

 private:
  std::string record_;
};

class RecordReader {
 public:
  explicit RecordReader(std::string_view record) : rest_(record) {}

  bool at_end() const noexcept { return rest_.empty(); }

  // `truncated` is what to say where the record ends too early.
  template <std::integral T>
  T take(const char* truncated = kTruncated) {
    return take_number<T>(rest_, truncated);
  }
  // One of the first `count` values of an enumeration.
  template <class Code>
  Code take_code(size_t count, const char* unknown, const char* truncated = kTruncated) {
    const auto code = take<uint8_t>(truncated);
    if (code >= count) refuse_bytes(unknown);
    return static_cast<Code>(code);
  }
  bool take_flag() { return take<uint8_t>() != 0; }

  // What is no UTF-8 in a text is replaced.
  std::string take_short_text() { return take_text(take<uint16_t>()); }
  std::optional<std::string> take_optional_text();
  std::string take_long_text() { return take_text(take<uint32_t>()); }
  std::string take_text(size_t length, const char* truncated = kTruncated);

  template <class TakeItem>
  auto take_list(TakeItem take_item) {
    std::vector<decltype(take_item(*this))> list;
    for (auto left = take<uint16_t>(); left > 0; --left) list.push_back(take_item(*this));
    return list;
  }
  std::vector<std::string> take_names() {
    return take_list([](RecordReader& in) { return in.take_short_text(); });
  }
  // Completes the items of a list that was read before.
  template <class List, class TakePart>
  void take_each(List& list, TakePart take_part) {
    for (auto& item : list) take_part(*this, item);
  }

 private:
  static constexpr const char* kTruncated = "truncated schema metadata";

  std::string_view rest_;
};

}  // namespace vorlane
