#include "sql/fts/constructors.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "sql/fts/fold.h"
#include "sql/fts/match.h"
#include "sql/fts/tsquery.h"
#include "sql/fts/tsquery_parser.h"
#include "sql/fts/tsvector.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

using Constructor = Value (*)(TsConfig, std::string_view, const CancelFlag*);

struct ConstructorEntry {
  std::string_view name;
  Constructor construct;
};

// In the order of FtsConstructor.
constexpr std::array<ConstructorEntry, 5> kConstructors = {{
    {"TO_TSVECTOR", eval_to_tsvector},
    {"TO_TSQUERY", eval_to_tsquery},
    {"PLAINTO_TSQUERY", eval_plainto_tsquery},
    {"PHRASETO_TSQUERY", eval_phraseto_tsquery},
    {"WEBSEARCH_TO_TSQUERY", eval_websearch_to_tsquery},
}};

void require_text(const Value& value, const char* expected) {
  if (value.tag() != ValueTag::Text) throw type_mismatch(expected, value);
}

struct ConfiguredText {
  TsConfig config;
  std::string_view text;
};

// Nothing when one of the arguments is NULL.
std::optional<ConfiguredText> read_arguments(FtsConstructor kind, std::span<const Value> arguments) {
  if (arguments.empty() || arguments.size() > 2)
    throw invalid_value(ascii_lower(kConstructors[static_cast<size_t>(kind)].name) +
                        " requires 1 or 2 arguments");
  if (std::ranges::any_of(arguments, &Value::is_null)) return std::nullopt;
  if (arguments.size() == 2) require_text(arguments.front(), "TEXT (config)");
  require_text(arguments.back(), "TEXT");
  const TsConfig config =
      arguments.size() == 2 ? parse_ts_config(arguments.front().as_text()) : TsConfig::English;
  return ConfiguredText{config, arguments.back().as_text()};
}

[[noreturn]] void throw_empty_query() {
  throw invalid_value("tsquery would be empty (input had only stop-words?)");
}

// The operands of one AND or OR to be.
class Operands {
 public:
  void add(TsQuery operand) {
    if (list_.size() == TsQuery::kMaxNodes) throw_tsquery_too_complex();
    list_.push_back(std::move(operand));
  }

  bool empty() const { return list_.empty(); }

  // Joins them and is empty again.
  TsQuery join(TsQuery::Kind kind) {
    if (list_.empty()) throw_empty_query();
    return TsQuery::join_all(kind, std::exchange(list_, {}));
  }

 private:
  std::vector<TsQuery> list_;
};

Value make_query_value(const TsQuery& query) { return Value::tsquery(query.encode()); }

TsQuery make_phrase(TsConfig config, std::string_view text, const CancelFlag* cancel) {
  FtsTokenizer words(config, text, cancel);
  auto last = words.next();
  if (!last) throw_empty_query();
  TsQuery phrase = TsQuery::lexeme(last->lexeme);
  for (size_t depth = 2; const auto next = words.next(); ++depth) {
    if (depth > TsQuery::kMaxDepth) throw_tsquery_too_complex();
    const int distance = std::max(1, next->position - last->position);  // the last positions are all the same
    phrase =
        TsQuery::phrase(static_cast<uint16_t>(distance), std::move(phrase), TsQuery::lexeme(next->lexeme));
    last = next;
  }
  return phrase;
}

// Phones write quotation marks of their own, and Japanese keyboards spaces as wide as a letter.
std::string with_plain_marks(std::string_view typed, const CancelFlag* cancel) {
  std::string text = normalize_text(typed, cancel);
  for (const std::string_view quote : {"“", "”", "„", "«", "»"}) replace_each(text, quote, '"');
  return text;
}

// Reads what people type into a search engine: alternatives of items that must all hold.
class WebSearchReader {
 public:
  WebSearchReader(TsConfig config, std::string_view typed, const CancelFlag* cancel)
      : config_(config), text_(with_plain_marks(typed, cancel)), rest_(text_), cancel_(cancel) {}

  TsQuery read() {
    while (skip_space()) {
      poll_cancel(cancel_);
      const bool negated = take('-');
      if (take('"')) {
        add_phrase(take_until([](char c) { return c == '"'; }), negated);
        take('"');
        continue;
      }
      const std::string_view word = take_until(is_tsquery_space);
      if (equals_ignore_case(word, "or"))
        close_alternative();
      else if (word.empty())
        add(TsQuery::lexeme(word), negated);
      else
        add_phrase(word, negated);  // documents have `milk, e-mail` as three words without a comma, too
    }
    close_alternative();
    return alternatives_.join(TsQuery::Or);
  }

 private:
  // A phrase that cannot be searched for, such as one of stop words alone, counts as not written.
  void add_phrase(std::string_view text, bool negated) {
    try {
      add(make_phrase(config_, text, cancel_), negated);
    } catch (const SqlError&) {
    }
  }

  void add(TsQuery item, bool negated) {
    items_.add(negated ? TsQuery::negation(std::move(item)) : std::move(item));
  }

  void close_alternative() {
    if (!items_.empty()) alternatives_.add(items_.join(TsQuery::And));
  }

  // False at the end of the text.
  bool skip_space() {
    take_until([](char c) { return !is_tsquery_space(c); });
    return !rest_.empty();
  }

  bool take(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  template <class Ends>
  std::string_view take_until(Ends ends) {
    const auto end = std::find_if(rest_.begin(), rest_.end(), ends);
    const std::string_view taken(rest_.begin(), end);
    rest_.remove_prefix(taken.size());
    return taken;
  }

  const TsConfig config_;
  const std::string text_;
  std::string_view rest_;  // what has not been read yet
  const CancelFlag* cancel_;
  Operands items_;  // of the alternative being read
  Operands alternatives_;
};

}  // namespace

std::optional<FtsConstructor> fts_function_kind(std::string_view name) noexcept {
  const auto found = std::ranges::find(kConstructors, name, &ConstructorEntry::name);
  if (found == kConstructors.end()) return std::nullopt;
  return static_cast<FtsConstructor>(found - kConstructors.begin());
}

Value eval_fts_constructor(FtsConstructor kind, std::span<const Value> arguments, const CancelFlag* cancel) {
  const auto given = read_arguments(kind, arguments);
  return given ? kConstructors[static_cast<size_t>(kind)].construct(given->config, given->text, cancel)
               : Value();
}

Value eval_to_tsvector(TsConfig config, std::string_view text, const CancelFlag* cancel) {
  FtsTokenizer words(config, text, cancel);
  TsVector document;
  while (const auto word = words.next()) document.add_position(word->lexeme, word->position, 0);
  return Value::tsvector(document.encode(cancel));
}

Value eval_searched_tsvector(std::span<const Value> arguments, const Value& query, const CancelFlag* cancel) {
  const auto given = read_arguments(FtsConstructor::ToTsVector, arguments);
  if (!given) return {};
  if (query.tag() != ValueTag::TsQuery) return eval_to_tsvector(given->config, given->text, cancel);
  return make_searched_tsvector(given->config, given->text, query, cancel);
}

Value eval_to_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel) {
  TsQuery query = parse_tsquery(text, cancel);
  normalize_query_lexemes(query, config, cancel);
  return make_query_value(query);
}

Value eval_plainto_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel) {
  FtsTokenizer words(config, text, cancel);
  Operands lexemes;
  while (const auto word = words.next()) lexemes.add(TsQuery::lexeme(word->lexeme));
  return make_query_value(lexemes.join(TsQuery::And));
}

Value eval_phraseto_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel) {
  return make_query_value(make_phrase(config, text, cancel));
}

Value eval_websearch_to_tsquery(TsConfig config, std::string_view text, const CancelFlag* cancel) {
  return make_query_value(WebSearchReader(config, text, cancel).read());
}

}  // namespace vorlane
