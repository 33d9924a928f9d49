#include "sql/value/value.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>

#include "base/quote.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The block of an array: this header, then the elements.
struct ArrayHeader {
  uint64_t depth;  // 1 when no element is an array

  static ArrayHeader* of(Block* block) noexcept { return reinterpret_cast<ArrayHeader*>(block->data()); }
  Value* elements() noexcept { return reinterpret_cast<Value*>(this + 1); }
};

size_t array_size(const Block* block) noexcept { return (block->size - sizeof(ArrayHeader)) / sizeof(Value); }

void release_array(Block* block) noexcept {
  std::destroy_n(ArrayHeader::of(block)->elements(), array_size(block));
  block->~Block();
  ::operator delete(block);
}

Block* array_block(const Value& array) noexcept {
  // The elements begin behind both headers.
  char* elements = reinterpret_cast<char*>(const_cast<Value*>(array.as_array().data()));
  return reinterpret_cast<Block*>(elements - sizeof(ArrayHeader) - sizeof(Block));
}

uint64_t depth_of(const Value& value) noexcept {
  return value.tag() == ValueTag::Array ? ArrayHeader::of(array_block(value))->depth : 0;
}

template <class Float>
std::string debug_float(Float value) {
  std::string text = fmt::format("{:#}", value);
  if (text.ends_with('.')) text += '0';  // not every version of fmt adds it
  return text;
}

template <class Elements, class Format>
std::string debug_list(const char* name, const Elements& elements, Format format) {
  std::string text = fmt::format("{}([", name);
  for (size_t i = 0; i < elements.size(); ++i) {
    if (i > 0) text += ", ";
    text += format(elements[i]);
  }
  return text += "])";
}

}  // namespace

Value Value::array(std::vector<Value> elements) {
  uint64_t depth = 0;
  for (const Value& element : elements) depth = std::max(depth, depth_of(element));
  if (++depth > kMaxArrayDepth) throw invalid_value("recursion limit exceeded");

  Block* block = Block::make_empty(sizeof(ArrayHeader) + elements.size() * sizeof(Value));
  block->destroy = release_array;
  ArrayHeader::of(block)->depth = depth;
  std::uninitialized_move(elements.begin(), elements.end(), ArrayHeader::of(block)->elements());
  return Value(ValueTag::Array, block);
}

Value Value::vector(std::span<const float> elements) {
  if (elements.size() > kMaxVectorDimension)
    throw invalid_value(fmt::format("vector has {} elements, more than the {} allowed", elements.size(),
                                    kMaxVectorDimension));
  const std::string_view bytes(reinterpret_cast<const char*>(elements.data()), elements.size_bytes());
  return Value(ValueTag::Vector, Block::make(bytes));
}

std::span<const Value> Value::as_array() const noexcept {
  return {ArrayHeader::of(payload_.block)->elements(), array_size(payload_.block)};
}

std::span<const float> Value::as_vector() const noexcept {
  return {reinterpret_cast<const float*>(payload_.block->data()), payload_.block->size / sizeof(float)};
}

DataType Value::data_type() const noexcept {
  if (tag_ == ValueTag::Vector) return {tag_, static_cast<uint16_t>(as_vector().size())};
  return tag_;
}

std::string Value::debug_text() const {
  const char* name = tag_debug_name(tag_);
  switch (tag_) {
    case ValueTag::Null:
      return name;
    case ValueTag::Real:
      return fmt::format("{}({})", name, debug_float(as_real()));
    case ValueTag::Text:
    case ValueTag::Json:
      return fmt::format("{}({})", name, debug_quote(as_text()));
    case ValueTag::Boolean:
      return fmt::format("{}({})", name, as_boolean());
    case ValueTag::Interval:
      return fmt::format("{} {{ months: {}, days: {}, micros: {} }}", name, as_interval().months,
                         as_interval().days, as_interval().micros);
    case ValueTag::Blob:
    case ValueTag::Jsonb:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      return debug_list(name, as_bytes(),
                        [](char byte) { return std::to_string(static_cast<unsigned char>(byte)); });
    case ValueTag::Array:
      check_stack();
      return debug_list(name, as_array(), [](const Value& value) { return value.debug_text(); });
    case ValueTag::Vector:
      return debug_list(name, as_vector(), debug_float<float>);
    default:
      return fmt::format("{}({})", name, payload_.integer);
  }
}

}  // namespace vorlane
