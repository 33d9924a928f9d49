#include "sql/eval/string_functions.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "base/ascii.h"
#include "base/cancel.h"
#include "base/eager.h"
#include "base/utf8.h"
#include "base/utf8_offset.h"
#include "sql/fts/tsvector.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

using Arguments = std::span<const Value>;

// The text of an argument, without a copy when it is one already.
class TextArgument {
 public:
  TextArgument(const Value& value, const StatementContext& context)
      : text_(value.tag() == ValueTag::Text ? value.as_text() : Text(value_to_text(value, context.cancel))) {}
  operator std::string_view() const noexcept { return text_; }
  const Text& text() const noexcept { return text_; }

 private:
  Text text_;
};

int64_t integer_argument(const Value& value) {
  if (value.tag() != ValueTag::Integer) throw type_mismatch("INTEGER", value);
  return value.as_integer();
}

struct Window {
  size_t skip;
  size_t take;
};

// Which of `size` elements SUBSTR takes. Positions count from 1, negative ones from the end; position 0 lies
// before the first element, and a negative length takes what stands before the position.
Window substr_window(int64_t size, int64_t start, int64_t length) noexcept {
  int64_t skip = 0;
  if (start < 0) {
    const int64_t position = start + size;
    if (position >= 0)
      skip = position;
    else if (length < 0)
      return {0, 0};
    else
      length = std::max<int64_t>(length + position, 0);
  } else if (start > 0) {
    skip = start - 1;
  } else if (length > 0) {
    --length;
  }
  if (length < 0) {
    const int64_t before = length < -skip ? skip : -length;
    skip -= before;
    length = before;
  }
  skip = std::min(skip, size);
  return {static_cast<size_t>(skip), static_cast<size_t>(std::min(size - skip, length))};
}

// Like `text.find(wanted)`, but in linear time, which that does not promise, and stretch by stretch.
size_t find_text(std::string_view text, std::string_view wanted, const CancelFlag* cancel) {
  if (wanted.empty()) return 0;
  const size_t stride = std::max<size_t>(wanted.size(), unless_eager(64 << 10, 4));
  for (size_t begin = 0; begin + wanted.size() <= text.size(); begin += stride) {
    poll_cancel(cancel);
    const std::string_view stretch = text.substr(begin, stride + wanted.size() - 1);
    if (const void* found = memmem(stretch.data(), stretch.size(), wanted.data(), wanted.size()))
      return static_cast<const char*>(found) - text.data();
  }
  return std::string_view::npos;
}

enum class End { Left, Right, Both };

std::string_view trim(std::string_view text, std::string_view set, End end, const CancelFlag* cancel) {
  const auto in_set = [&](std::string_view character) {
    poll_cancel(cancel);
    return set.find(character) != std::string_view::npos;
  };
  while (end != End::Right && !text.empty()) {
    const std::string_view first = text.substr(0, byte_offset(text, 1));
    if (!in_set(first)) break;
    text.remove_prefix(first.size());
  }
  while (end != End::Left && !text.empty()) {
    size_t begin = text.size() - 1;
    while (begin > 0 && (static_cast<unsigned char>(text[begin]) & 0xC0) == 0x80) --begin;
    if (!in_set(text.substr(begin))) break;
    text.remove_suffix(text.size() - begin);
  }
  return text;
}

Value sql_trim_at(Arguments arguments, const StatementContext& context, End end) {
  const TextArgument text(arguments[0], context);
  if (arguments.size() < 2) return Value::text(trim(text, " ", end, context.cancel));
  return Value::text(trim(text, TextArgument(arguments[1], context), end, context.cancel));
}

int64_t count_lexemes(std::string_view document, const CancelFlag* cancel) {
  poll_cancel(cancel);
  CancelTicker ticker(cancel);
  TsVectorReader reader(document);
  int64_t count = 0;
  for (; reader.next_lexeme(); ++count) ticker.tick();
  return count;
}

}  // namespace

Value sql_upper(Arguments arguments, const StatementContext& context) {
  return Value::text(ascii_upper(TextArgument(arguments[0], context)));
}

Value sql_lower(Arguments arguments, const StatementContext& context) {
  return Value::text(ascii_lower(TextArgument(arguments[0], context)));
}

Value sql_length(Arguments arguments, const StatementContext& context) {
  const Value& value = arguments[0];
  if (value.tag() == ValueTag::Blob) return Value::integer(static_cast<int64_t>(value.as_bytes().size()));
  if (value.tag() == ValueTag::TsVector)
    return Value::integer(count_lexemes(value.as_bytes(), context.cancel));
  return Value::integer(static_cast<int64_t>(count_scalars(TextArgument(value, context))));
}

Value sql_substr(Arguments arguments, const StatementContext& context) {
  const int64_t start = integer_argument(arguments[1]);
  const int64_t length =
      arguments.size() > 2 ? integer_argument(arguments[2]) : std::numeric_limits<int64_t>::max();
  if (arguments[0].tag() == ValueTag::Blob) {
    const std::string_view bytes = arguments[0].as_bytes();
    const auto [skip, take] = substr_window(static_cast<int64_t>(bytes.size()), start, length);
    return Value::blob(bytes.substr(skip, take));
  }
  const TextArgument argument(arguments[0], context);
  std::string_view text = argument;
  const auto [skip, take] = substr_window(static_cast<int64_t>(count_scalars(text)), start, length);
  text.remove_prefix(byte_offset(text, skip));
  return Value::text(text.substr(0, byte_offset(text, take)));
}

Value sql_trim(Arguments arguments, const StatementContext& context) {
  return sql_trim_at(arguments, context, End::Both);
}
Value sql_ltrim(Arguments arguments, const StatementContext& context) {
  return sql_trim_at(arguments, context, End::Left);
}
Value sql_rtrim(Arguments arguments, const StatementContext& context) {
  return sql_trim_at(arguments, context, End::Right);
}

Value sql_instr(Arguments arguments, const StatementContext& context) {
  const TextArgument text(arguments[0], context), wanted(arguments[1], context);
  const size_t offset = find_text(text, wanted, context.cancel);
  if (offset == std::string_view::npos) return Value::integer(0);
  return Value::integer(static_cast<int64_t>(count_scalars(std::string_view(text).substr(0, offset))) + 1);
}

Value sql_replace(Arguments arguments, const StatementContext& context) {
  const TextArgument text(arguments[0], context), from(arguments[1], context);
  const std::string_view wanted = from;
  if (wanted.empty()) return Value::text(text.text());
  if (arguments[2].is_null()) return Value();
  const TextArgument to(arguments[2], context);

  std::string result;
  std::string_view rest = text;
  for (size_t found; (found = find_text(rest, wanted, context.cancel)) != std::string_view::npos;
       rest.remove_prefix(found + wanted.size()))
    result.append(rest.substr(0, found)).append(to);
  return Value::text(result.append(rest));
}

Value sql_concat(Arguments arguments, const StatementContext& context) {
  std::string result;
  for (const Value& argument : arguments)
    if (!argument.is_null()) result.append(TextArgument(argument, context));
  return Value::text(result);
}

Value sql_hex(Arguments arguments, const StatementContext& context) {
  const Value& value = arguments[0];
  const bool is_text = value.tag() == ValueTag::Text;
  return Value::text(value_to_text(is_text ? Value::blob(value.as_text()) : value, context.cancel));
}

Value sql_typeof(Arguments arguments, const StatementContext&) {
  return Value::text(ascii_lower(tag_name(arguments[0].tag())));
}

}  // namespace vorlane
