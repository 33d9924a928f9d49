#include "sql/planner/indexed_search.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "sql/encoding/postings.h"
#include "sql/fts/analyze.h"
#include "sql/fts/constructors.h"
#include "sql/json/convert.h"
#include "sql/json/gin.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/simple_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

using Columns = std::span<const KnownColumn>;

// Whether every document that matches has some lexeme of the query.
bool needs_lexeme(const TsQuery& query) {
  if (query.kind == TsQuery::Not) return false;
  if (query.kind == TsQuery::And) return std::ranges::any_of(query.operands, needs_lexeme);
  return std::ranges::all_of(query.operands, needs_lexeme);
}

// With other operators within a phrase it fails for every document.
bool has_plain_phrases(const TsQuery& query, bool in_phrase = false) {
  if (in_phrase && query.kind != TsQuery::Phrase && query.kind != TsQuery::Lexeme) return false;
  in_phrase |= query.kind == TsQuery::Phrase;
  return std::ranges::all_of(query.operands,
                             [&](const TsQuery& operand) { return has_plain_phrases(operand, in_phrase); });
}

// No text has such words, but the posting of a shorter one may go on like this with the key of its row.
bool has_separator(const TsQuery& query) {
  return query.text.find(kPostingSeparator) != std::string::npos ||
         std::ranges::any_of(query.operands, has_separator);
}

// The left side of a search.
struct SearchedDocument {
  KnownColumn column;
  TsConfig config = TsConfig::English;  // that makes lexemes of a TEXT
};

const KnownColumn* find_column(const Expr& expr, Columns columns) {
  const auto* column = expr.as<InputRefExpr>();
  const bool is_known = column != nullptr && column->index < columns.size();
  return is_known && columns[column->index].table != nullptr ? &columns[column->index] : nullptr;
}

const Value* find_text(const Expr& expr) {
  const auto* literal = expr.as<LiteralExpr>();
  return literal != nullptr && literal->value.tag() == ValueTag::Text ? &literal->value : nullptr;
}

ValueTag type_of(const KnownColumn& column) { return column.table->columns[column.position].data_type.tag; }

// Else it is a TEXT, of which `@@` makes one.
bool is_tsvector(const Expr& expr, const SearchedDocument& document) {
  return expr.as<FunctionExpr>() || type_of(document.column) == ValueTag::TsVector;
}

// Fails on a configuration that there is not.
std::optional<SearchedDocument> find_document(const Expr& document, Columns columns) {
  if (const KnownColumn* column = find_column(document, columns)) return SearchedDocument{*column};
  const auto* function = document.as<FunctionExpr>();
  if (function == nullptr) return std::nullopt;
  const std::vector<Expr>& args = function->call->args;
  if (function->call->name != "TO_TSVECTOR" || args.empty() || args.size() > 2) return std::nullopt;
  const KnownColumn* column = find_column(args.back(), columns);
  if (column == nullptr || type_of(*column) != ValueTag::Text) return std::nullopt;
  if (args.size() == 1) return SearchedDocument{*column};
  const Value* config = find_text(args.front());
  return config ? std::optional(SearchedDocument{*column, parse_ts_config(config->as_text())}) : std::nullopt;
}

// A search that an index answers.
struct Search {
  const IndexDef& index;
  const SearchedDocument document;
  const Value value = {};    // of a GIN index: the document that must be contained
  const TsQuery query = {};  // of a text index
};

bool answers(const IndexDef& index, BinOp op, const SearchedDocument& document) {
  const auto* key = index.keys.empty() ? nullptr : std::get_if<KeyColumn>(&index.keys.front());
  if (key == nullptr || key->position != document.column.position || index.predicate || !index.is_current())
    return false;
  if (op == BinOp::JsonContains) return std::holds_alternative<GinKind>(index.kind);
  const auto* fts = std::get_if<FtsKind>(&index.kind);
  return fts != nullptr && (type_of(document.column) != ValueTag::Text ||
                            fts->config_id == static_cast<uint8_t>(document.config));
}

// `value` is what the right side gives. Fails where the search itself does.
std::optional<Search> find_search(const BinaryExpr& search, Columns columns, Value value) {
  const auto document = find_document(*search.left, columns);
  if (!document) return std::nullopt;
  const std::vector<IndexDef>& indexes = document->column.table->indexes;
  const auto index =
      std::ranges::find_if(indexes, [&](const IndexDef& one) { return answers(one, search.op, *document); });
  if (index == indexes.end()) return std::nullopt;
  if (search.op == BinOp::JsonContains) return Search{*index, *document, std::move(value)};
  if (value.tag() == ValueTag::Text)
    value = eval_plainto_tsquery(TsConfig::English, value.as_text(), nullptr);
  if (value.tag() != ValueTag::TsQuery) return std::nullopt;
  return Search{.index = *index, .document = *document, .query = TsQuery::decode(value.as_bytes())};
}

// See `is_safe_search`.
bool is_safe(const Search& search) {
  return std::holds_alternative<GinKind>(search.index.kind) ? holds_json(search.value)
                                                            : has_plain_phrases(search.query);
}

// Whether the document has a number that JSON texts write in several ways: any but an integer other than 0.
bool has_ambiguous_number(const JsonValue& value) {
  if (value.kind() == JsonValue::Array) return std::ranges::any_of(value.array(), has_ambiguous_number);
  if (value.kind() == JsonValue::Object)
    return std::ranges::any_of(value.object(), has_ambiguous_number, &JsonMember::value);
  return value.kind() == JsonValue::Number && value.integer<int64_t>().value_or(0) == 0;
}

// The terms that a document has if it contains this one. Between JSON and JSONB, `@>` compares numbers as
// JSONB holds them; the terms have them as the column does.
std::optional<TsQuery> find_terms(const Search& search, const CancelFlag* cancel) {
  Value value = search.value;
  if (type_of(search.document.column) == ValueTag::Jsonb)
    value = try_as_jsonb(value, cancel).value_or(value);
  else if (value.tag() == ValueTag::Jsonb && has_ambiguous_number(parse_json_operand(value, cancel)))
    return std::nullopt;
  const GinOpClass op_class = std::get<GinKind>(search.index.kind).op_class;
  std::vector<TsQuery> terms;
  // The terms of members and elements say more than those of the keys alone.
  for (const std::string& term : gin_index_terms(value, op_class, cancel))
    if (op_class != GinOpClass::JsonbOps || term.front() != kGinKeyTerm)
      terms.push_back(TsQuery::lexeme(term));
  if (terms.empty()) return std::nullopt;
  return TsQuery::join_all(TsQuery::And, std::move(terms));
}

std::optional<AccessPath> plan_search(const Search& search, const CancelFlag* cancel) {
  AccessPath path{.kind = AccessPath::InvertedScan, .index = &search.index};
  if (std::holds_alternative<GinKind>(search.index.kind)) {
    auto terms = find_terms(search, cancel);
    if (!terms) return std::nullopt;
    path.terms = *std::move(terms);
    return path;
  }
  if (!needs_lexeme(search.query) || !has_plain_phrases(search.query) || has_separator(search.query))
    return std::nullopt;
  path.terms = search.query;
  return path;
}

// Whether the terms tell the positions of the lexeme in each row on their path.
bool has_lexeme(const TsQuery& terms, const TsQuery& lexeme) {
  if (terms.kind == TsQuery::Lexeme) return terms.prefix == lexeme.prefix && terms.text == lexeme.text;
  return std::ranges::any_of(terms.operands,
                             [&](const TsQuery& operand) { return has_lexeme(operand, lexeme); });
}

}  // namespace

bool answers_searches(const IndexDef& index) noexcept { return std::holds_alternative<FtsKind>(index.kind); }

bool has_beginning(const TsQuery& query) {
  return query.prefix || std::ranges::any_of(query.operands, has_beginning);
}

bool is_search(const Expr& condition) noexcept {
  const auto* binary = condition.as<BinaryExpr>();
  return binary != nullptr && (binary->op == BinOp::JsonPathMatch || binary->op == BinOp::JsonContains);
}

std::optional<AccessPath> plan_search(const Expr& condition, const TableSchema& table,
                                      const StatementContext& context) {
  if (!is_search(condition)) return std::nullopt;
  Expr bound = bind_to_run(condition, table, context);
  const auto* search = bound.as<BinaryExpr>();
  auto value = search != nullptr ? constant_value(*search->right, context) : std::nullopt;
  if (!value) return std::nullopt;
  try {
    const auto found = find_search(*search, known_columns(table), *std::move(value));
    auto path = found ? plan_search(*found, context.cancel) : std::nullopt;
    if (!path || !search->right->as<LiteralExpr>() || !is_safe(*found)) return path;
    path->comes_first = true;
    if (answers_searches(*path->index)) path->answered = Answered(std::move(bound));
    return path;
  } catch (const SqlError&) {  // the condition itself fails on these values, or gives no row
    return std::nullopt;
  }
}

bool is_safe_search(const BinaryExpr& search, Columns columns) {
  const auto* value = search.right->as<LiteralExpr>();
  if (value == nullptr || columns.empty()) return false;
  try {
    const auto found = find_search(search, columns, value->value);
    return found && is_safe(*found);
  } catch (const SqlError&) {  // so does the search itself
    return false;
  }
}

std::optional<TsQuery> find_ranked_query(const Expr& rank, const TableSchema& table, const AccessPath& path,
                                         const StatementContext& context) {
  const Expr bound = bind_to_run(rank, table, context);
  const auto* function = bound.as<FunctionExpr>();
  if (function == nullptr || function->call->name != "TS_RANK" || function->call->args.size() != 2)
    return std::nullopt;
  try {
    const Expr& ranked = function->call->args.front();
    const auto document = find_document(ranked, known_columns(table));
    if (!document || !is_tsvector(ranked, *document) ||
        !answers(*path.index, BinOp::JsonPathMatch, *document))
      return std::nullopt;
    const auto value = constant_value(function->call->args.back(), context);
    if (!value || value->tag() != ValueTag::TsQuery) return std::nullopt;
    TsQuery query = TsQuery::decode(value->as_bytes());
    bool has_all = true;
    for_each_wanted_lexeme(query, [&](const TsQuery& lexeme) { has_all &= has_lexeme(path.terms, lexeme); });
    return has_all ? std::optional(std::move(query)) : std::nullopt;
  } catch (const SqlError&) {  // so does the call itself, for the first row
    return std::nullopt;
  }
}

}  // namespace vorlane
