#include "sql/encoding/postings.h"

#include <gtest/gtest.h>

#include "sql/fts/tsvector.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

using namespace std::string_literals;

TEST(Postings, OfTextAndDocuments) {
  TsVector document;
  document.add_position("a", 3, 3);
  document.add_position("a", 1, 0);
  document.add_lexeme("b");
  std::string long_text;
  for (int i = 1; i < 16'384; ++i) long_text += "the ";

  const struct {
    Value value;
    uint8_t config;
    std::vector<IndexTerm> terms;
  } cases[] = {
      {Value(), 1, {}},
      {Value::text("fat cats sat, fat"), 1, {{"cat", "\2\0"s}, {"fat", "\1\0\4\0"s}, {"sat", "\3\0"s}}},
      {Value::text("the"), 1, {}},
      {Value::text("the"), 0, {{"the", "\1\0"s}}},
      {Value::text(long_text + "cat cat"), 1, {{"cat", "\0\0"s}}},
      {Value::tsvector(document.encode(nullptr)), 0, {{"a", "\1\0\3\xC0"s}, {"b", ""}}},
  };
  for (const auto& [value, config, terms] : cases) EXPECT_EQ(fts_index_terms(value, config, nullptr), terms);
  EXPECT_EQ(make_posting_key("cat", "\4key"), "cat\x1F\4key");
}

TEST(Postings, RefuseWhatHasNoWords) {
  const auto message = [](const Value& value, uint8_t config) -> std::string {
    try {
      fts_index_terms(value, config, nullptr);
      return "";
    } catch (const SqlError& error) {
      return error.what();
    }
  };
  EXPECT_EQ(message(Value(), 2), "invalid value: unknown FTS config_id: 2");
  EXPECT_EQ(message(Value::integer(1), 1), "invalid value: FTS index requires TEXT or TSVECTOR, got INTEGER");
  EXPECT_EQ(message(Value::tsvector(""), 1), "invalid value: empty tsvector");
}

}  // namespace
}  // namespace vorlane
