#include "sql/encoding/row_codec.h"

#include <fmt/format.h>

#include <bit>
#include <cstring>

#include "base/byte_order.h"
#include "base/error.h"
#include "base/utf8.h"
#include "sql/encoding/vector_bytes.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr char kNullElement = '\xFF';
constexpr char kPresentElement = '\x00';

inline size_t cell_size(const Value& value) noexcept {
  if (value.tag() == ValueTag::Text) return 5 + value.as_text().size();
  const size_t fixed = fixed_payload_size(stored_tag(value.tag()));
  return fixed != 0 ? 1 + fixed : 5 + cell_payload_size(value);
}

// Tag, length where the size is not fixed, payload. Returns the end.
inline char* write_cell(const Value& value, char* out) noexcept {
  const StoredTag tag = stored_tag(value.tag());
  *out++ = static_cast<char>(tag);
  if (tag == StoredTag::Integer || tag == StoredTag::Real) [[likely]] {
    store_le<int64_t>(out,
                      tag == StoredTag::Real ? std::bit_cast<int64_t>(value.as_real()) : value.as_integer());
    return out + 8;
  }
  size_t size = fixed_payload_size(tag);
  if (size == 0) {
    size = cell_payload_size(value);
    store_le<uint32_t>(out, static_cast<uint32_t>(size));
    out += 4;
  }
  write_cell_payload(value, out);
  return out + size;
}

void write_array_payload(std::span<const Value> elements, char* out) noexcept {
  store_le<uint32_t>(out, static_cast<uint32_t>(elements.size()));
  out += 4;
  for (const Value& element : elements) {
    *out++ = element.is_null() ? kNullElement : kPresentElement;
    if (!element.is_null()) out = write_cell(element, out);
  }
}

size_t array_payload_size(std::span<const Value> elements) noexcept {
  size_t size = 4 + elements.size();
  for (const Value& element : elements)
    if (!element.is_null()) size += cell_size(element);
  return size;
}

template <class ValueOf>
void encode_slots(size_t slots, ValueOf value_of, std::string& row) {
  VORLANE_CHECK(slots <= kMaxRowSlots, "row has too many slots");
  const size_t bitmap_size = (slots + 7) / 8;
  size_t size = 2 + bitmap_size;
  for (size_t slot = 0; slot < slots; ++slot)
    if (const Value& value = value_of(slot); !value.is_null()) size += cell_size(value);

  if (row.size() != size) row.resize(size);
  char* bitmap = row.data() + 2;
  store_le<uint16_t>(row.data(), static_cast<uint16_t>(slots | kCompactRow));
  char* out = bitmap + bitmap_size;
  for (size_t slot = 0; slot < slots; ++slot) {
    const Value& value = value_of(slot);
    if (slot % 8 == 0) bitmap[slot / 8] = 0;
    if (value.is_null())
      bitmap[slot / 8] |= static_cast<char>(1 << slot % 8);
    else
      out = write_cell(value, out);
  }
}

std::string_view checked_utf8(std::string_view bytes, const char* message) {
  if (!is_utf8(bytes)) refuse_bytes(message);
  return bytes;
}

Interval read_interval(const char* bytes) noexcept {
  return {load_le<int32_t>(bytes), load_le<int32_t>(bytes + 4), load_le<int64_t>(bytes + 8)};
}

[[gnu::noinline]] Value decode_vector_payload(std::string_view payload) {
  if (payload.size() < 2) refuse_bytes("truncated vector");
  if (payload.size() < vector_byte_size(load_le<uint16_t>(payload.data())))
    refuse_bytes("truncated vector payload");
  return vector_from_bytes(payload);
}

Value decode_value(StoredTag tag, std::string_view payload, uint32_t array_depth);

// Reads the element at the front, whose marker says that it is there.
Value decode_element(std::string_view& rest, uint32_t array_depth) {
  const auto tag = static_cast<StoredTag>(take_number<uint8_t>(rest, "truncated array element"));
  if (is_fixed_width(tag)) {
    const size_t size = fixed_payload_size(tag);
    return decode_value(tag, take_bytes(rest, size, "truncated fixed-width array element"), array_depth);
  }
  const auto size = take_number<uint32_t>(rest, "truncated array element length");
  return decode_value(tag, take_bytes(rest, size, "truncated variable-width array element"), array_depth);
}

[[gnu::noinline]] Value decode_array_payload(std::string_view payload, uint32_t array_depth) {
  if (array_depth > kMaxArrayDepth) refuse_bytes("recursion limit exceeded");
  check_stack();
  std::string_view rest = payload;
  const auto count = take_number<uint32_t>(rest, "truncated array length");
  if (count > rest.size()) refuse_bytes("truncated array elements");

  std::vector<Value> elements;
  elements.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    const auto marker = take_number<char>(rest, "truncated array elements");
    if (marker != kNullElement && marker != kPresentElement) refuse_bytes("invalid array element marker");
    elements.push_back(marker == kNullElement ? Value() : decode_element(rest, array_depth));
  }
  return Value::array(std::move(elements));
}

// `array_depth` counts the arrays around the value.
Value decode_value(StoredTag tag, std::string_view payload, uint32_t array_depth) {
  if (is_fixed_width(tag) && payload.size() != fixed_payload_size(tag))
    refuse_bytes("invalid fixed-width column length");
  const char* bytes = payload.data();
  switch (tag) {
    case StoredTag::Null:
      break;
    case StoredTag::Blob:
      return Value::blob(payload);
    case StoredTag::Text:
      return Value::text(checked_utf8(payload, "invalid UTF-8 in column"));
    case StoredTag::Boolean:
      return Value::boolean(payload[0] != 0);
    case StoredTag::Integer:
      return Value::integer(load_le<int64_t>(bytes));
    case StoredTag::Real:
      return Value::real(std::bit_cast<double>(load_le<uint64_t>(bytes)));
    case StoredTag::Time:
      return Value::time(load_le<int64_t>(bytes));
    case StoredTag::Date:
      return Value::date(load_le<int32_t>(bytes));
    case StoredTag::Timestamp:
      return Value::timestamp(load_le<int64_t>(bytes));
    case StoredTag::Interval:
      return Value::interval(read_interval(bytes));
    case StoredTag::Json:
      return Value::json(checked_utf8(payload, "invalid UTF-8 in JSON column"));
    case StoredTag::Jsonb:
      return Value::jsonb(payload);
    case StoredTag::TsVector:
      return Value::tsvector(payload);
    case StoredTag::TsQuery:
      return Value::tsquery(payload);
    case StoredTag::Array:
      return decode_array_payload(payload, array_depth + 1);
    case StoredTag::Vector:
      return decode_vector_payload(payload);
  }
  throw invalid_value(fmt::format("unknown column type tag: {}", static_cast<uint8_t>(tag)));
}

}  // namespace

size_t cell_payload_size(const Value& value) noexcept {
  switch (value.tag()) {
    case ValueTag::Text:
    case ValueTag::Json:
      return value.as_text().size();
    case ValueTag::Blob:
    case ValueTag::Jsonb:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      return value.as_bytes().size();
    case ValueTag::Array:
      return array_payload_size(value.as_array());
    case ValueTag::Vector:
      return vector_byte_size(value.as_vector().size());
    default:
      return fixed_payload_size(stored_tag(value.tag()));
  }
}

void write_cell_payload(const Value& value, char* payload) noexcept {
  switch (value.tag()) {
    case ValueTag::Null:
      return;
    case ValueTag::Boolean:
      *payload = static_cast<char>(value.as_boolean());
      return;
    case ValueTag::Integer:
    case ValueTag::Time:
    case ValueTag::Timestamp:
      store_le<int64_t>(payload, value.as_integer());
      return;
    case ValueTag::Date:
      store_le<int32_t>(payload, value.as_date());
      return;
    case ValueTag::Real:
      store_le<uint64_t>(payload, std::bit_cast<uint64_t>(value.as_real()));
      return;
    case ValueTag::Interval:
      store_le<int32_t>(payload, value.as_interval().months);
      store_le<int32_t>(payload + 4, value.as_interval().days);
      store_le<int64_t>(payload + 8, value.as_interval().micros);
      return;
    case ValueTag::Text:
    case ValueTag::Json:
      value.as_text().view().copy(payload, std::string_view::npos);
      return;
    case ValueTag::Blob:
    case ValueTag::Jsonb:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      value.as_bytes().copy(payload, std::string_view::npos);
      return;
    case ValueTag::Array:
      write_array_payload(value.as_array(), payload);
      return;
    case ValueTag::Vector:
      write_vector_bytes(value.as_vector(), payload);
      return;
  }
}

void append_cell(const Value& value, std::string& row) {
  const size_t begin = row.size();
  row.resize(begin + cell_size(value));
  write_cell(value, row.data() + begin);
}

void encode_row(std::span<const Value> values, std::string& row) {
  encode_slots(values.size(), [&](size_t slot) -> const Value& { return values[slot]; }, row);
}

void encode_row(std::span<const Value> values, std::span<const uint32_t> columns, std::string& row) {
  static const Value kNull;
  const auto value_of = [&](size_t slot) -> const Value& {
    return columns[slot] != kEmptySlot ? values[columns[slot]] : kNull;
  };
  encode_slots(columns.size(), value_of, row);
}

bool StoredRow::has_slots(std::string_view beginning, std::span<const uint32_t> slots) {
  if (!has_bitmap(beginning)) return false;
  const StoredRow row(beginning);
  const auto has_cell = [&](uint32_t slot) { return slot < row.slots() && !row.is_null(slot); };
  while (!slots.empty() && !has_cell(slots.back())) slots = slots.first(slots.size() - 1);
  if (slots.empty()) return true;

  size_t end = row.first_cell();
  for (uint32_t slot = 0; slot <= slots.back() && end <= beginning.size(); ++slot)
    if (!row.is_null(slot)) end = row.cell_end(end);
  return end <= beginning.size();
}

Value decode_cell_value(StoredTag tag, std::string_view payload) { return decode_value(tag, payload, 0); }

}  // namespace vorlane
