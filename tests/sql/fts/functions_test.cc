#include "sql/fts/functions.h"

#include <gtest/gtest.h>

#include <vector>

#include "fts_testing.h"
#include "sql/fts/constructors.h"

namespace vorlane {
namespace {

Value text(std::string_view value) { return Value::text(value); }

TEST(FtsConstructors, ReadText) {
  std::string words;
  for (int i = 0; i < 64; ++i) words += "w ";
  const struct {
    const char* function;
    std::vector<Value> arguments;
    std::string outcome;
  } cases[] = {
      {"TO_TSVECTOR", {text("Fat cats ate 2 fat rats")}, "'2':4 'ate':3 'cat':2 'fat':1,5 'rat':6"},
      {"TO_TSVECTOR", {text("simple"), text("The Cats")}, "'cats':2 'the':1"},
      {"TO_TSVECTOR", {text("english"), Value()}, "NULL"},
      {"TO_TSVECTOR", {}, "invalid value: to_tsvector requires 1 or 2 arguments"},
      {"TO_TSVECTOR", {text("french"), text("x")}, "unsupported: unknown text search configuration: french"},
      {"TO_TSVECTOR",
       {Value::integer(5), Value::integer(5)},
       "type mismatch: expected TEXT (config), got INTEGER"},
      {"TO_TSVECTOR", {text("english"), Value::real(5)}, "type mismatch: expected TEXT, got REAL"},
      {"TO_TSQUERY", {text("Fat & Rats:*B")}, "'fat' & 'rat':*B"},
      {"TO_TSQUERY", {text("the & cat")}, "invalid value: tsquery: lexeme 'the' is a stop-word"},
      {"TO_TSQUERY", {text("simple"), text("the & cat")}, "'the' & 'cat'"},
      {"PLAINTO_TSQUERY", {text("The fat & rats, cat")}, "'fat' & 'rat' & 'cat'"},
      {"PLAINTO_TSQUERY",
       {text("the and of")},
       "invalid value: tsquery would be empty (input had only stop-words?)"},
      {"PHRASETO_TSQUERY", {text("the cat sat on the mat")}, "'cat' <-> 'sat' <3> 'mat'"},
      {"PHRASETO_TSQUERY", {text("")}, "invalid value: tsquery would be empty (input had only stop-words?)"},
      {"PHRASETO_TSQUERY",
       {text(words + "w")},
       "invalid value: tsquery exceeds the complexity limit (4096 nodes, depth 64)"},
      {"WEBSEARCH_TO_TSQUERY",
       {text("fat rats or \"lazy dog\" -cat")},
       "('fat' & 'rat' | 'lazi' <-> 'dog' & !'cat')"},
      {"WEBSEARCH_TO_TSQUERY", {text("\"the of\" the cat -\"a fat rat")}, "'cat' & !'fat' <-> 'rat'"},
      {"WEBSEARCH_TO_TSQUERY", {text("milk, e-mail & -c++")}, "'milk' & 'e' <-> 'mail' & !'c'"},
      {"WEBSEARCH_TO_TSQUERY",
       {text("“lazy dogs” 猫\u3000－茶\u00A0tea")},
       "'lazi' <-> 'dog' & '猫' & !'茶' & 'tea'"},
      {"TO_TSVECTOR", {text("J\u030Cana")}, "'j\u030Cana':1"},  // the small letter exists in one piece, too
      {"WEBSEARCH_TO_TSQUERY", {text("J\u030Cana")}, "'j\u030Cana'"},
      {"WEBSEARCH_TO_TSQUERY",
       {text(" -OR ")},
       "invalid value: tsquery would be empty (input had only stop-words?)"},
  };
  for (const auto& [function, arguments, expected] : cases) {
    const auto kind = fts_function_kind(function);
    ASSERT_TRUE(kind);
    EXPECT_EQ(outcome([&] { return show(eval_fts_constructor(*kind, arguments, nullptr)); }), expected);
  }
  EXPECT_NO_THROW(eval_phraseto_tsquery(TsConfig::English, words, nullptr));
  EXPECT_FALSE(fts_function_kind("to_tsquery"));
}

TEST(FtsFunctions, Evaluate) {
  const Value document = make_document("cat:1,3A dog:2 emu");
  const Value cat = make_query("cat");
  const Value list = Value::array({text("cat"), Value(), text("emu")});
  const struct {
    Value (*function)(std::span<const Value>, const CancelFlag*);
    std::vector<Value> arguments;
    const char* outcome;
  } cases[] = {
      {eval_strip, {document}, "'cat' 'dog' 'emu'"},
      {eval_strip, {Value()}, "NULL"},
      {eval_strip, {}, "invalid value: strip requires 1 argument(s), got 0"},
      {eval_strip, {cat}, "type mismatch: expected TSVECTOR, got TSQUERY"},
      {eval_setweight, {document, text("b")}, "'cat':1B,3B 'dog':2B 'emu'"},
      {eval_setweight, {make_document("x:3A,3C,4"), text("D")}, "'x':3,4"},
      {eval_setweight, {document, text("C"), list}, "'cat':1C,3C 'dog':2 'emu'"},
      {eval_setweight, {document, text("A"), Value()}, "NULL"},
      {eval_setweight, {document, text("x")}, "invalid value: unrecognized weight: 120"},
      {eval_setweight, {document, text("")}, "invalid value: unrecognized weight: 0"},
      {eval_setweight, {document, text("ab")}, "invalid value: unrecognized weight: 97"},
      {eval_setweight, {document}, "invalid value: setweight requires 2 argument(s), got 1"},
      {eval_setweight, {document, text("A"), text("cat")}, "type mismatch: expected TEXT[], got TEXT"},
      {eval_setweight,
       {document, text("A"), Value::array({Value::integer(5)})},
       "type mismatch: expected TEXT[], got INTEGER"},
      {eval_numnode, {make_query("!a & (b | c)")}, "Integer(6)"},
      {eval_numnode, {document}, "type mismatch: expected TSQUERY, got TSVECTOR"},
      {eval_ts_lexize, {text("english"), text("Running")}, "run"},
      {eval_ts_lexize, {text("english"), text("The")}, "NULL"},
      {eval_ts_lexize, {text("simple"), text("Running")}, "running"},
      {eval_ts_lexize,
       {text("french"), Value::integer(5)},
       "unsupported: unknown text search configuration: french"},
      {eval_ts_lexize,
       {text("english"), Value::integer(5)},
       "type mismatch: expected TEXT (word), got INTEGER"},
      {eval_ts_lexize, {text("a")}, "invalid value: ts_lexize requires 2 arguments (config, word)"},
      {eval_ts_headline, {text("The fat Cats, sat"), cat}, "The fat <b>Cats</b>, sat"},
      {eval_ts_headline,
       {text("the cat and the dog"), make_query("the & cat & !dog")},
       "the <b>cat</b> and the dog"},
      {eval_ts_headline, {text("simple"), text("cat cats"), cat, text("MaxWords=2")}, "<b>cat</b> cats"},
      {eval_ts_headline, {Value::integer(5), cat}, "type mismatch: expected TEXT, got non-text"},
      {eval_ts_headline, {text("a"), text("a")}, "type mismatch: expected TSQUERY, got non-tsquery"},
      {eval_ts_headline, {text("a")}, "invalid value: ts_headline requires 2 to 4 arguments"},
      {eval_ts_rank, {document, make_query("z"), Value::integer(1)}, "Real(0.0)"},
      {eval_ts_rank, {document, cat, Value()}, "NULL"},
      {eval_ts_rank, {document, cat, Value::real(1.5)}, "type mismatch: expected INTEGER (norm), got REAL"},
      {eval_ts_rank_cd, {document, cat}, "Real(1.0)"},
      {eval_ts_rank_cd, {document, cat, cat, cat}, "invalid value: ts_rank_cd requires 2 or 3 arguments"},
  };
  for (const auto& [function, arguments, expected] : cases)
    EXPECT_EQ(outcome([&] { return show(function(arguments, nullptr)); }), expected);
}

}  // namespace
}  // namespace vorlane
