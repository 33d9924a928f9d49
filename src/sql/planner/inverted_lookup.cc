#include "sql/planner/inverted_lookup.h"

#include <algorithm>
#include <set>

#include "sql/encoding/postings.h"
#include "sql/eval/bind_names.h"
#include "sql/fts/analyze.h"
#include "sql/fts/tsquery.h"
#include "sql/json/convert.h"
#include "sql/json/gin.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/safe_condition.h"
#include "sql/schema/table_scope.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

bool is_exact_lexeme(const TsQuery& query) { return query.kind == TsQuery::Lexeme && !query.prefix; }

// Collects lexemes that every matching document has. False when the query asks for none in particular.
bool add_required_lexemes(const TsQuery& query, std::set<std::string>& lexemes) {
  if (is_exact_lexeme(query)) {
    lexemes.insert(query.text);
    return true;
  }
  if (query.kind != TsQuery::And && query.kind != TsQuery::Phrase) return false;
  const bool left = add_required_lexemes(query.operands[0], lexemes);
  const bool right = add_required_lexemes(query.operands[1], lexemes);
  return query.kind == TsQuery::And ? left || right : left && right;
}

// Whether documents match as soon as they have the lexemes, wherever these stand.
bool asks_for_lexemes_only(const TsQuery& query) {
  if (query.kind == TsQuery::And) return std::ranges::all_of(query.operands, asks_for_lexemes_only);
  return is_exact_lexeme(query) && query.weights == 0;
}

bool is_plain_phrase(const TsQuery& query) {
  if (query.kind == TsQuery::Phrase) return std::ranges::all_of(query.operands, is_plain_phrase);
  return is_exact_lexeme(query);
}

// Whether the positions of the required lexemes tell which documents match.
bool asks_for_positions_only(const TsQuery& query) {
  if (query.kind == TsQuery::And) return std::ranges::all_of(query.operands, asks_for_positions_only);
  return is_plain_phrase(query);
}

// The column in which a condition searches.
struct SearchedColumn {
  const TableColumn& column;
  TsConfig config = TsConfig::English;  // that makes lexemes of a TEXT
};

// `body`, or `to_tsvector('simple', body)` over a TEXT. Fails on a configuration that there is not.
std::optional<SearchedColumn> find_searched_column(const Expr& document, const TableSchema& table,
                                                   const StatementContext& context) {
  const auto column_of = [&](const Expr& expr) {
    const uint32_t position = named_position(expr, table_scope(table), SuppliedRows::of(context));
    return position < table.columns.size() ? &table.columns[position] : nullptr;
  };
  if (const TableColumn* column = column_of(document)) return SearchedColumn{*column};

  const auto* function = document.as<FunctionExpr>();
  if (function == nullptr || function->call->name != "TO_TSVECTOR") return std::nullopt;
  const std::vector<Expr>& args = function->call->args;
  const TableColumn* column = args.size() == 1 || args.size() == 2 ? column_of(args.back()) : nullptr;
  if (column == nullptr || column->data_type.tag != ValueTag::Text) return std::nullopt;
  if (args.size() == 1) return SearchedColumn{*column};
  const auto config = constant_value(args.front(), context);
  if (!config || config->tag() != ValueTag::Text) return std::nullopt;
  return SearchedColumn{*column, parse_ts_config(config->as_text())};
}

bool holds_matched_lexemes(const FtsKind& kind, const SearchedColumn& searched) {
  return searched.column.data_type.tag != ValueTag::Text ||
         kind.config_id == static_cast<uint8_t>(searched.config);
}

std::optional<InvertedLookup> look_up_query(const IndexDef& index, const Value& value) {
  if (value.tag() != ValueTag::TsQuery) return std::nullopt;
  const TsQuery query = TsQuery::decode(value.as_bytes());
  std::set<std::string> lexemes;
  if (!add_required_lexemes(query, lexemes)) return std::nullopt;
  InvertedLookup lookup{&index, {lexemes.begin(), lexemes.end()}, asks_for_positions_only(query)};
  if (lookup.is_exact && !asks_for_lexemes_only(query)) lookup.positional_query = value;
  return lookup;
}

// Whether the document has a number that JSON texts write in several ways: any but an integer other than 0.
bool has_ambiguous_number(const JsonValue& value) {
  if (value.kind() == JsonValue::Array) return std::ranges::any_of(value.array(), has_ambiguous_number);
  if (value.kind() == JsonValue::Object)
    return std::ranges::any_of(value.object(), has_ambiguous_number, &JsonMember::value);
  return value.kind() == JsonValue::Number && value.integer<int64_t>().value_or(0) == 0;
}

// Between JSON and JSONB, `@>` compares numbers as JSONB holds them; the terms have them as the column does.
std::optional<InvertedLookup> look_up_document(const IndexDef& index, ValueTag column_type, Value value,
                                               const CancelFlag* cancel) {
  if (column_type == ValueTag::Jsonb)
    value = try_as_jsonb(value, cancel).value_or(value);
  else if (value.tag() == ValueTag::Jsonb && has_ambiguous_number(parse_json_operand(value, cancel)))
    return std::nullopt;
  const GinOpClass op_class = std::get<GinKind>(index.kind).op_class;
  std::vector<std::string> terms = gin_index_terms(value, op_class, cancel);
  // The terms of members and elements say more than those of the keys alone.
  if (op_class == GinOpClass::JsonbOps)
    std::erase_if(terms, [](const std::string& term) { return term.front() == kGinKeyTerm; });
  if (terms.empty()) return std::nullopt;
  return InvertedLookup{&index, std::move(terms), false};
}

bool is_over_column(const IndexDef& index, ColumnPosition column) {
  const auto* key = index.keys.empty() ? nullptr : std::get_if<KeyColumn>(&index.keys.front());
  return key != nullptr && key->position == column && !index.predicate;
}

// A condition that an index may answer.
struct Search {
  const IndexDef& index;
  ValueTag column_type;
  Value value;  // what is searched for
};

std::optional<Search> find_search(const Expr& condition, const TableSchema& table,
                                  const StatementContext& context) {
  const auto* binary = condition.as<BinaryExpr>();
  if (binary == nullptr || (binary->op != BinOp::JsonPathMatch && binary->op != BinOp::JsonContains))
    return std::nullopt;
  const auto searched = find_searched_column(*binary->left, table, context);
  if (!searched || (binary->op == BinOp::JsonContains && binary->left->as<FunctionExpr>()))
    return std::nullopt;
  for (const IndexDef& index : table.indexes) {
    if (!is_over_column(index, searched->column.position)) continue;
    const auto* fts = std::get_if<FtsKind>(&index.kind);
    const bool matches = binary->op == BinOp::JsonPathMatch
                             ? fts != nullptr && holds_matched_lexemes(*fts, *searched)
                             : std::holds_alternative<GinKind>(index.kind);
    if (!matches) continue;
    auto value = constant_value(*binary->right, context);
    if (!value) return std::nullopt;
    return Search{index, searched->column.data_type.tag, *std::move(value)};
  }
  return std::nullopt;
}

// False when documents that match need not have any lexeme.
bool add_postings(const TsQuery& query, const IndexDef& index, std::vector<PostingRange>& postings) {
  const auto add = [&](const TsQuery& operand) { return add_postings(operand, index, postings); };
  switch (query.kind) {
    case TsQuery::Lexeme:
      postings.push_back(
          {&index, KeyRange::starting_with(query.prefix ? query.text : make_posting_key(query.text, {}))});
      return true;
    case TsQuery::Or:
      return add(query.operands[0]) && add(query.operands[1]);
    case TsQuery::Not:
      return false;
    case TsQuery::Phrase:  // with other operators in it, it fails for a row
      return is_plain_phrase(query) && add(query.operands[0]);
    case TsQuery::And:
      break;
  }
  const size_t before = postings.size();
  if (add(query.operands[0])) return true;
  postings.resize(before, {&index, {}});
  return add(query.operands[1]);
}

bool add_postings(const Expr& condition, const TableSchema& table, const StatementContext& context,
                  std::vector<PostingRange>& postings) {
  const std::vector<const Expr*> disjuncts = split_disjuncts(condition);
  if (disjuncts.size() > 1)
    return std::ranges::all_of(
        disjuncts, [&](const Expr* part) { return add_postings(*part, table, context, postings); });
  const auto search = find_search(condition, table, context);
  return search && search->value.tag() == ValueTag::TsQuery &&
         add_postings(TsQuery::decode(search->value.as_bytes()), search->index, postings);
}

// A phrase fails in a text that is too long.
bool has_phrase(const TsQuery& query) {
  return query.kind == TsQuery::Phrase || std::ranges::any_of(query.operands, has_phrase);
}

bool is_safe_search(const Expr& condition, const TableSchema& table, const StatementContext& context) {
  try {
    const auto search = find_search(condition, table, context);
    if (!search) return false;
    if (std::holds_alternative<GinKind>(search->index.kind)) return holds_json(search->value);
    return search->value.tag() == ValueTag::TsQuery && !has_phrase(TsQuery::decode(search->value.as_bytes()));
  } catch (const SqlError&) {  // so does the condition itself
    return false;
  }
}

// Whether the expression gives the TSVECTOR whose lexemes are in the index.
bool is_indexed_document(const Expr& document, const TableSchema& table, const IndexDef& index,
                         const StatementContext& context) {
  const auto* fts = std::get_if<FtsKind>(&index.kind);
  const auto searched = find_searched_column(document, table, context);
  return fts != nullptr && searched && is_over_column(index, searched->column.position) &&
         holds_matched_lexemes(*fts, *searched) &&
         (document.as<FunctionExpr>() || searched->column.data_type.tag == ValueTag::TsVector);
}

bool scores_terms_only(const TsQuery& query, const std::vector<std::string>& terms) {
  bool are_terms = true;
  for_each_wanted_lexeme(query, [&](const TsQuery& lexeme) {
    are_terms &= !lexeme.prefix && std::ranges::binary_search(terms, lexeme.text);
  });
  return are_terms;
}

}  // namespace

std::optional<InvertedLookup> find_inverted_lookup(const Expr& condition, const TableSchema& table,
                                                   const StatementContext& context) {
  try {
    const auto search = find_search(condition, table, context);
    if (!search) return std::nullopt;
    return std::holds_alternative<FtsKind>(search->index.kind)
               ? look_up_query(search->index, search->value)
               : look_up_document(search->index, search->column_type, search->value, context.cancel);
  } catch (const SqlError&) {  // the condition itself fails on these values, or gives no row
    return std::nullopt;
  }
}

std::vector<PostingRange> find_postings(const Expr& condition, const TableSchema& table,
                                        const StatementContext& context) {
  std::vector<PostingRange> postings;
  try {
    if (!add_postings(condition, table, context, postings)) postings.clear();
  } catch (const SqlError&) {
    postings.clear();
  }
  return postings;
}

bool never_fails(const Expr& condition, const TableSchema& table, const StatementContext& context) {
  check_stack();
  const auto* binary = condition.as<BinaryExpr>();
  if (binary != nullptr && (binary->op == BinOp::And || binary->op == BinOp::Or))
    return never_fails(*binary->left, table, context) && never_fails(*binary->right, table, context);
  if (is_safe_search(condition, table, context)) return true;
  Expr folded = condition;
  fold_constants(folded, context);
  return is_safe_condition(folded);
}

std::optional<Expr> find_lexeme_search(const Expr& condition, const TableSchema& table,
                                       const StatementContext& context) {
  const auto lookup = find_inverted_lookup(condition, table, context);
  if (!lookup || !std::holds_alternative<FtsKind>(lookup->index->kind)) return std::nullopt;
  std::vector<TsQuery> lexemes;
  for (const std::string& term : lookup->terms) lexemes.push_back(TsQuery::lexeme(term));
  const TsQuery all = TsQuery::join_all(TsQuery::And, std::move(lexemes));
  return binary(*condition.as<BinaryExpr>()->left, BinOp::JsonPathMatch,
                LiteralExpr{Value::tsquery(all.encode())});
}

std::optional<TsQuery> find_ranked_query(const Expr& rank, const TableSchema& table, const IndexDef& index,
                                         const std::vector<std::string>& terms,
                                         const StatementContext& context) {
  const auto* function = rank.as<FunctionExpr>();
  if (function == nullptr || function->call->name != "TS_RANK" || function->call->args.size() != 2)
    return std::nullopt;
  try {
    if (!is_indexed_document(function->call->args.front(), table, index, context)) return std::nullopt;
    const auto value = constant_value(function->call->args.back(), context);
    if (!value || value->tag() != ValueTag::TsQuery) return std::nullopt;
    TsQuery query = TsQuery::decode(value->as_bytes());
    if (!scores_terms_only(query, terms)) return std::nullopt;
    return query;
  } catch (const SqlError&) {  // so does the call itself, for the first row
    return std::nullopt;
  }
}

}  // namespace vorlane
