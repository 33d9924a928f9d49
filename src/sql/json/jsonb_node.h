#pragma once

#include <cstdint>
#include <string_view>

#include "base/stack.h"
#include "sql/value/take_bytes.h"

namespace vorlane {

// A JSONB value is one node: a header, then a payload, in which the children of arrays and objects lie one
// after another. The header's first byte holds the type in its high half; the low half is the length of the
// payload, or says in which little-endian bytes after it the length stands.
//   null, true, false   no payload
//   integer             8 bytes, little-endian
//   float               8 bytes, little-endian, finite
//   string              UTF-8
//   array               the elements
//   object              a string node and a value for each member, in ascending order of the keys' bytes
// Each document has one encoding only: the shortest header, each key once, a number that fits as an integer.
enum class JsonbType : uint8_t { Null, True, False, Integer, Float, String, Array, Object };

// The low half of the header's first byte, past the payload lengths that it holds itself.
inline constexpr uint8_t kJsonbLength8 = 12;
inline constexpr uint8_t kJsonbLength16 = 13;
inline constexpr uint8_t kJsonbLength32 = 14;
inline constexpr uint8_t kJsonbLength64 = 15;

// How deep the nodes of a value may lie in one another.
inline constexpr int kMaxJsonbDepth = 1024;

// A node where it lies.
struct JsonbNode {
  JsonbType type;
  std::string_view bytes;  // header and payload
  std::string_view payload;
};

// Before a recursion enters an array or object that lies in `depth` others. Flat documents, which are most,
// do not pay for a look at the stack.
inline void check_jsonb_depth(int depth) {
  if (depth == kMaxJsonbDepth || (depth > 8 && stack_is_low())) refuse_bytes("recursion limit exceeded");
}

// A header whose length does not fit into its first byte.
struct JsonbLongLength {
  uint8_t header_size;
  uint64_t length;
};
JsonbLongLength read_jsonb_long_length(std::string_view bytes);

// The node at the start of the bytes. Like every function that reads JSONB, it fails with `InvalidValue` on
// bytes that are none.
inline JsonbNode read_jsonb_node(std::string_view bytes) {
  if (bytes.empty()) [[unlikely]]
    refuse_bytes("empty JSONB");
  const auto first = static_cast<uint8_t>(bytes[0]);
  if (first >= 0x80) [[unlikely]]
    refuse_bytes("invalid JSONB type tag");

  const auto type = static_cast<JsonbType>(first >> 4);
  JsonbLongLength header{1, first & 0x0FU};
  if (header.length >= kJsonbLength8) header = read_jsonb_long_length(bytes);
  if (type <= JsonbType::Float) header.length = type <= JsonbType::False ? 0 : 8;
  if (header.length > bytes.size() - header.header_size) [[unlikely]]
    refuse_bytes("JSONB payload truncated");
  return {type, bytes.substr(0, header.header_size + header.length),
          bytes.substr(header.header_size, header.length)};
}

// Steps over the children of an array or object, or over a value's top node.
class JsonbCursor {
 public:
  explicit JsonbCursor(std::string_view payload) : rest_(payload) {}

  bool done() const noexcept { return rest_.empty(); }
  JsonbNode next() {
    const JsonbNode node = read_jsonb_node(rest_);
    rest_.remove_prefix(node.bytes.size());
    return node;
  }

 private:
  std::string_view rest_;
};

// What an integer, a float and a string node hold.
int64_t jsonb_integer(const JsonbNode& node) noexcept;
double jsonb_float(const JsonbNode& node);
std::string_view jsonb_string(const JsonbNode& node);

}  // namespace vorlane
