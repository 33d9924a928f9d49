#include "sql/parser/parse_table.h"

#include <fmt/format.h>
#include <tsl/robin_map.h>

#include <algorithm>
#include <iterator>

#include "base/ascii.h"
#include "sql/parser/parse_condition.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_query.h"
#include "sql/parser/parse_type.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

// --- Parts that columns and tables share.

std::vector<std::string> parse_lower_names(Parser& parser) {
  std::vector<std::string> names;
  parser.expect('(');
  do names.push_back(ascii_lower(parser.take_name()));
  while (parser.accept(','));
  parser.expect(')');
  return names;
}

// The condition behind CHECK, in its parentheses.
StoredExpr parse_check(Parser& parser) {
  parser.expect('(');
  StoredExpr condition = parse_stored_expr(parser);
  check_condition(parser, condition.expr);
  parser.expect(')');
  if (expr_has_subquery(condition.expr)) parser.refuse("subquery in CHECK constraint");
  return condition;
}

// What may follow UNIQUE.
void parse_null_distinction(Parser& parser) {
  if (parser.accept(K::Nulls, K::Not, K::Distinct)) parser.refuse("UNIQUE NULLS NOT DISTINCT");
  parser.accept(K::Nulls, K::Distinct);
}

ReferentialAction parse_referential_action(Parser& parser) {
  if (parser.accept(K::Restrict)) return ReferentialAction::Restrict;
  if (parser.accept(K::Cascade)) return ReferentialAction::Cascade;
  if (parser.accept(K::Set, K::Null)) return ReferentialAction::SetNull;
  if (parser.accept(K::Set, K::Default)) return ReferentialAction::SetDefault;
  parser.expect(K::No, K::Action);
  return ReferentialAction::NoAction;
}

// Behind REFERENCES. MATCH and ENFORCED change nothing.
ForeignKeyDef parse_references(Parser& parser, std::vector<std::string> columns) {
  ForeignKeyDef key;
  key.columns = std::move(columns);
  key.foreign_table = ascii_lower(parser.take_object_name());
  if (parser.at('(')) key.referred_columns = parse_lower_names(parser);
  for (;;) {
    if (parser.accept(K::On, K::Delete))
      key.on_delete = parse_referential_action(parser);
    else if (parser.accept(K::On, K::Update))
      key.on_update = parse_referential_action(parser);
    else if (parser.accept(K::Deferrable))
      key.deferrable = true;
    else if (parser.accept(K::Not, K::Deferrable))
      key.deferrable = false;
    else if (parser.accept(K::Initially, K::Deferred))
      key.initially_deferred = true;
    else if (parser.accept(K::Match))
      parser.take_name();
    else if (!parser.accept(K::Initially, K::Immediate) && !parser.accept(K::Enforced) &&
             !parser.accept(K::Not, K::Enforced))
      return key;
  }
}

// --- Columns.

class ColumnParser {
 public:
  explicit ColumnParser(Parser& parser) : parser_(parser) {}

  ColumnDefinition parse() {
    column_.name = parser_.take_name();
    column_.data_type = parse_type(parser_);
    while (parse_option() || skip_option()) {
    }
    if (column_.generated) {
      if (column_.default_value) parser_.refuse("DEFAULT and GENERATED cannot be combined");
      if (column_.is_primary_key) parser_.refuse("GENERATED column cannot be PRIMARY KEY");
    }
    resolve_collation();
    return std::move(definition_);
  }

 private:
  // Every CHECK and every REFERENCES counts; of two other options of one kind, the later one.
  bool parse_option() {
    std::optional<std::string> name;
    if (parser_.accept(K::Constraint)) name = parser_.take_name();
    if (parser_.accept(K::Null)) {
      column_.nullable = true;
    } else if (parser_.accept(K::Not, K::Null)) {
      column_.nullable = false;
    } else if (parser_.accept(K::Primary, K::Key)) {
      column_.is_primary_key = true;
      column_.nullable = false;
      if (!parser_.accept(K::Asc)) parser_.accept(K::Desc);
    } else if (parser_.accept(K::Unique)) {
      definition_.unique = true;
      parse_null_distinction(parser_);
    } else if (parser_.accept(K::Default)) {
      column_.default_value = parse_stored_default(parser_);
    } else if (parser_.accept(K::Check)) {
      add_check({std::move(name), parse_check(parser_)});
    } else if (parser_.accept(K::References)) {
      definition_.foreign_keys.push_back(parse_references(parser_, {ascii_lower(column_.name)}));
      definition_.foreign_keys.back().name = std::move(name);
    } else if (parser_.accept(K::Collate)) {
      collation_ = parse_collation(parser_);
    } else if (parser_.at(K::Generated) || parser_.at(K::As, '(')) {
      parse_generated();
    } else if (name) {
      parser_.fail("a constraint");
    } else {
      return false;
    }
    return true;
  }

  void add_check(TableCheckConstraint check) {
    if (column_.check) return definition_.further_checks.push_back(std::move(check));
    column_.check = std::move(check.condition);
    column_.check_name = std::move(check.name);
  }

  // Options that other systems know and that change nothing here.
  bool skip_option() {
    if (parser_.accept(K::Autoincrement) || parser_.accept(K::AutoIncrement)) return true;
    if (parser_.accept(K::Comment) || parser_.accept(K::Character, K::Set)) {
      parser_.skip_token();
      return true;
    }
    if (parser_.accept(K::On, K::Update)) {
      parse_expr(parser_);
      return true;
    }
    return false;
  }

  void parse_generated() {
    if (parser_.accept(K::Generated) && !parser_.accept(K::Always)) parser_.expect(K::By, K::Default);
    parser_.expect(K::As);
    if (parser_.accept(K::Identity)) {
      if (parser_.at('(')) parser_.skip_group();
      parser_.refuse("identity columns not yet supported; use INTEGER PRIMARY KEY for autoincrement");
      return;
    }
    parser_.expect('(');
    StoredExpr value = parse_stored_expr(parser_);
    parser_.expect(')');
    if (const auto problem = check_aggregates_and_windows(value.expr, "GENERATED")) parser_.refuse(*problem);
    if (expr_has_subquery(value.expr)) parser_.refuse("subquery in GENERATED expression");
    if (const auto problem = check_volatile_and_time_zone(value.expr, "GENERATED expression"))
      parser_.refuse(*problem);
    column_.generated = std::move(value);
    column_.generated_kind = parser_.accept(K::Stored) ? GeneratedKind::Stored : GeneratedKind::Virtual;
    parser_.accept(K::Virtual);
  }

  void resolve_collation() {
    const bool is_interval = column_.data_type.tag == ValueTag::Interval;
    if (is_interval && collation_)
      parser_.refuse(fmt::format("collations are not supported by type {}", column_.data_type.to_string()));
    column_.collation = is_interval ? Collation::IntervalLength : collation_.value_or(Collation::Binary);
  }

  Parser& parser_;
  ColumnDefinition definition_;
  ColumnSpec& column_ = definition_.column;
  std::optional<Collation> collation_;
};

// --- Tables.

template <class Item>
void append(std::vector<Item>& list, std::vector<Item>& more) {
  std::move(more.begin(), more.end(), std::back_inserter(list));
}

class TableParser {
 public:
  explicit TableParser(Parser& parser) : parser_(parser) {}

  CreateTableStmt parse(bool temporary) {
    table_.temporary = temporary;
    table_.if_not_exists = parser_.accept(K::If, K::Not, K::Exists);
    table_.name = parser_.take_object_name();
    if (parser_.accept('(')) {
      do {
        if (!parse_constraint()) add_column(parse_column_definition(parser_));
      } while (parser_.accept(','));
      parser_.expect(')');
    }
    while (parse_option()) parser_.accept(',');
    add_constraints();
    return std::move(table_);
  }

 private:
  void add_column(ColumnDefinition definition) {
    const std::string& name = definition.column.name;
    if (definition.column.is_primary_key)
      table_.primary_key.push_back(name);
    else if (definition.unique)
      table_.unique_indices.push_back({{}, {ascii_lower(name)}});
    append(table_.check_constraints, definition.further_checks);
    append(table_.foreign_keys, definition.foreign_keys);
    table_.columns.push_back(std::move(definition.column));
  }

  // A constraint of the table, or nothing when a column comes next.
  bool parse_constraint() {
    std::optional<std::string> name;
    if (parser_.accept(K::Constraint)) name = parser_.take_name();
    if (parser_.accept(K::Primary, K::Key)) {
      for (std::string& key : parse_key_list()) primary_key_.push_back(std::move(key));
    } else if (parser_.accept(K::Foreign, K::Key)) {
      std::vector<std::string> columns = parse_lower_names(parser_);
      parser_.expect(K::References);
      foreign_keys_.push_back(parse_references(parser_, std::move(columns)));
      foreign_keys_.back().name = std::move(name);
    } else if (parser_.at(K::Check, '(')) {
      parser_.accept(K::Check);
      table_.check_constraints.push_back({std::move(name), parse_check(parser_)});
    } else if (parser_.at(K::Unique, '(') || parser_.at(K::Unique, K::Nulls)) {
      parser_.accept(K::Unique);
      parse_null_distinction(parser_);
      std::vector<std::string> columns = parse_key_list();
      for (std::string& column : columns) column = ascii_lower(column);
      unique_indices_.push_back({std::move(name), std::move(columns)});
    } else if (name) {
      parser_.fail("a constraint");
    } else {
      return false;
    }
    return true;
  }

  // The columns of a key, in their own letter case. Their order within the index is not ours to choose.
  std::vector<std::string> parse_key_list() {
    std::vector<std::string> columns;
    parser_.expect('(');
    do {
      if (parser_.at_name() && parser_.next(1).symbol() != '(' && parser_.next(1).symbol() != '.') {
        columns.push_back(parser_.take_name());
      } else {
        parse_expr(parser_);
        parser_.refuse("expression in UNIQUE or PRIMARY KEY constraint");
      }
      if (!parser_.accept(K::Asc)) parser_.accept(K::Desc);
    } while (parser_.accept(','));
    parser_.expect(')');
    return columns;
  }

  // What may stand behind the columns. Only STRICT says something that the engine knows.
  bool parse_option() {
    if (parser_.accept(K::Strict)) {
      table_.strict = true;
    } else if (parser_.accept(K::With) || parser_.accept(K::Inherits)) {
      parser_.skip_group();
    } else if (parser_.accept(K::Partition, K::By)) {
      parser_.take_name();
      parser_.skip_group();
    } else if (parser_.accept(K::Tablespace)) {
      parser_.take_name();
    } else if (parser_.accept(K::On, K::Commit)) {
      while (parser_.at_name()) parser_.take();
    } else if (parser_.accept(K::As) || at_query(parser_)) {
      parse_query(parser_);
      if (!table_.columns.empty()) parser_.refuse("CREATE TABLE with both columns and a query");
    } else if (parser_.at_name() && parser_.next(1).symbol() == '=') {
      parser_.take();
      parser_.take();
      parser_.skip_token();
    } else {
      return parser_.accept(K::Without, K::Rowid);
    }
    return true;
  }

  // Constraints count behind what the columns say about themselves, wherever they stand.
  void add_constraints() {
    if (!primary_key_.empty()) mark_primary_key();
    append(table_.primary_key, primary_key_);
    append(table_.foreign_keys, foreign_keys_);
    append(table_.unique_indices, unique_indices_);
  }

  void mark_primary_key() {
    tsl::robin_map<std::string, ColumnSpec*> columns;
    for (ColumnSpec& column : table_.columns) columns.emplace(ascii_lower(column.name), &column);
    for (const std::string& name : primary_key_) {
      const auto found = columns.find(ascii_lower(name));
      if (found == columns.end()) continue;
      found->second->nullable = false;
      found->second->is_primary_key = true;
    }
  }

  Parser& parser_;
  CreateTableStmt table_;
  std::vector<std::string> primary_key_;
  std::vector<ForeignKeyDef> foreign_keys_;
  std::vector<UniqueIndexDef> unique_indices_;
};

}  // namespace

ColumnDefinition parse_column_definition(Parser& parser) { return ColumnParser(parser).parse(); }

CreateTableStmt parse_create_table(Parser& parser, bool temporary) {
  return TableParser(parser).parse(temporary);
}

}  // namespace vorlane
