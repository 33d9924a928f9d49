#include "sql/json/jsonb_node.h"

#include <bit>
#include <cmath>

#include "base/byte_order.h"
#include "base/utf8.h"
#include "sql/value/sql_error.h"

namespace vorlane {

JsonbLongLength read_jsonb_long_length(std::string_view bytes) {
  const int code = bytes[0] & 0x0F;
  const size_t size = size_t{1} << (code - kJsonbLength8);
  if (bytes.size() < 1 + size) refuse_bytes("truncated JSONB header");
  const auto header_size = static_cast<uint8_t>(1 + size);
  const char* length = bytes.data() + 1;
  switch (code) {
    case kJsonbLength8:
      return {header_size, load_le<uint8_t>(length)};
    case kJsonbLength16:
      return {header_size, load_le<uint16_t>(length)};
    case kJsonbLength32:
      return {header_size, load_le<uint32_t>(length)};
    default:
      return {header_size, load_le<uint64_t>(length)};
  }
}

int64_t jsonb_integer(const JsonbNode& node) noexcept { return load_le<int64_t>(node.payload.data()); }

double jsonb_float(const JsonbNode& node) {
  const auto value = std::bit_cast<double>(load_le<uint64_t>(node.payload.data()));
  if (!std::isfinite(value)) refuse_bytes("non-finite JSONB number");
  return value;
}

std::string_view jsonb_string(const JsonbNode& node) {
  if (!is_utf8(node.payload)) refuse_bytes("JSONB string not UTF-8");
  return node.payload;
}

}  // namespace vorlane
