#include "sql/parser/parse_type.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/ascii.h"

namespace vorlane {
namespace {

using K = Keyword;
using Tag = ValueTag;

struct TypeName {
  std::string_view name;
  std::optional<ValueTag> tag;  // none for a type that the engine lacks
};

// Sorted by name.
constexpr TypeName kTypes[] = {
    {"BIGINT", Tag::Integer},
    {"BINARY", {}},
    {"BLOB", Tag::Blob},
    {"BOOL", Tag::Boolean},
    {"BOOLEAN", Tag::Boolean},
    {"BYTEA", Tag::Blob},
    {"BYTES", {}},
    {"CHAR", Tag::Text},
    {"CHARACTER", Tag::Text},
    {"CLOB", {}},
    {"DATE", Tag::Date},
    {"DATETIME", {}},
    {"DEC", {}},
    {"DECIMAL", {}},
    {"DOUBLE", Tag::Real},
    {"ENUM", {}},
    {"FLOAT", Tag::Real},
    {"FLOAT32", {}},
    {"FLOAT4", Tag::Real},
    {"FLOAT64", Tag::Real},
    {"FLOAT8", {}},
    {"HUGEINT", {}},
    {"INT", Tag::Integer},
    {"INT128", {}},
    {"INT16", {}},
    {"INT2", Tag::Integer},
    {"INT256", {}},
    {"INT32", {}},
    {"INT4", Tag::Integer},
    {"INT64", {}},
    {"INT8", Tag::Integer},
    {"INTEGER", Tag::Integer},
    {"INTERVAL", Tag::Interval},
    {"JSON", Tag::Json},
    {"JSONB", Tag::Jsonb},
    {"LONGTEXT", {}},
    {"MEDIUMINT", {}},
    {"MEDIUMTEXT", {}},
    {"NUMERIC", {}},
    {"NVARCHAR", {}},
    {"REAL", Tag::Real},
    {"REGCLASS", {}},
    {"SMALLINT", Tag::Integer},
    {"STRING", Tag::Text},
    {"TEXT", Tag::Text},
    {"TIME", Tag::Time},
    {"TIMESTAMP", Tag::Timestamp},
    {"TIMESTAMPTZ", Tag::Timestamp},
    {"TIMESTAMP_NTZ", {}},
    {"TIMETZ", Tag::Time},
    {"TINYINT", Tag::Integer},
    {"TINYTEXT", {}},
    {"TSQUERY", Tag::TsQuery},
    {"TSVECTOR", Tag::TsVector},
    {"UINT16", {}},
    {"UINT32", {}},
    {"UINT64", {}},
    {"UINT8", {}},
    {"UUID", {}},
    {"VARBINARY", {}},
    {"VARCHAR", Tag::Text},
};
static_assert(std::ranges::is_sorted(kTypes, {}, &TypeName::name));

const TypeName* find_type(std::string_view word) noexcept {
  const std::string name = ascii_upper(word);
  const auto found = std::ranges::lower_bound(kTypes, std::string_view(name), {}, &TypeName::name);
  return found != std::end(kTypes) && found->name == name ? found : nullptr;
}

// The modifiers in parentheses, such as (10,2), as texts.
std::vector<std::string> parse_modifiers(Parser& parser) {
  std::vector<std::string> modifiers;
  if (!parser.at('(')) return modifiers;
  parser.attach_next();
  parser.expect('(');
  do {
    if (!modifiers.empty()) parser.attach_next();
    const size_t begin = parser.position();
    if (parser.accept('-') || parser.accept('+')) parser.attach_next();
    if (!parser.at_name() && parser.next().kind != Token::Number && parser.next().kind != Token::Text)
      parser.fail("a modifier of the type");
    parser.take();
    modifiers.push_back(parser.rendering(begin));
  } while (parser.accept(','));
  parser.expect(')');
  return modifiers;
}

DataType parse_vector_type(Parser& parser) {
  const std::vector<std::string> modifiers = parse_modifiers(parser);
  const auto refuse = [&](std::string text) { parser.refuse(SqlError(SqlError::Parse, std::move(text))); };
  if (modifiers.size() != 1) {
    refuse("VECTOR requires exactly one dimension argument");
    return {};
  }
  const std::string& text = modifiers.front();
  uint16_t dimension = 0;
  const char* begin = text.data() + (text.front() == '+' ? 1 : 0);
  const char* end = text.data() + text.size();
  if (const auto [stop, error] = std::from_chars(begin, end, dimension); error != std::errc() || stop != end)
    refuse(fmt::format("VECTOR dimension must be a positive integer, got '{}'", text));
  else if (dimension == 0)
    refuse("VECTOR dimension must be >= 1");
  return {ValueTag::Vector, dimension};
}

bool accept_interval_field(Parser& parser) {
  return parser.accept(K::Year) || parser.accept(K::Month) || parser.accept(K::Day) ||
         parser.accept(K::Hour) || parser.accept(K::Minute) || parser.accept(K::Second);
}

// The words that a type of two or more words goes on with; a precision may stand before them.
void parse_type_words(Parser& parser, Tag tag) {
  if (tag == Tag::Time || tag == Tag::Timestamp) {
    if (!parser.accept(K::With, K::Time, K::Zone)) parser.accept(K::Without, K::Time, K::Zone);
  } else if (tag == Tag::Interval && accept_interval_field(parser) && parser.accept(K::To)) {
    if (!accept_interval_field(parser)) parser.fail("a field of the interval");
  }
}

}  // namespace

bool is_type_name(std::string_view word) noexcept { return find_type(word) != nullptr; }

DataType parse_type(Parser& parser) {
  const size_t begin = parser.position();
  if (!parser.at_name()) parser.fail("a type");
  const Keyword word = parser.next().keyword();
  const TypeName* type = find_type(parser.next_text());
  const std::string name = parser.take_object_name();
  if (equals_ignore_case(name, "vector")) return parse_vector_type(parser);

  bool exists = type != nullptr && type->tag;
  if (type != nullptr) parser.mark_keyword();
  if (word == K::Double) parser.accept(K::Precision);
  if ((word == K::Char || word == K::Character) && parser.accept(K::Varying)) exists = false;
  if (exists) parse_type_words(parser, *type->tag);
  parse_modifiers(parser);
  if (exists) parse_type_words(parser, *type->tag);
  if (parser.accept(K::Unsigned)) exists = false;
  while (parser.at('[')) {
    parser.skip_group();
    exists = false;
  }
  if (exists) return *type->tag;
  parser.refuse("data type: ", begin);
  return {};
}

Collation parse_collation(Parser& parser) {
  const std::string name = parser.take_object_name();
  if (equals_ignore_case(name, "binary")) return Collation::Binary;
  if (equals_ignore_case(name, "nocase")) return Collation::NoCase;
  if (equals_ignore_case(name, "rtrim")) return Collation::Rtrim;
  parser.refuse(fmt::format("collation '{}' not supported (BINARY/NOCASE/RTRIM only)", name));
  return Collation::Binary;
}

}  // namespace vorlane
