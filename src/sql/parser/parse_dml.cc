#include "sql/parser/parse_dml.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/parser/dml_aliases.h"
#include "sql/parser/parse_condition.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/parse_from.h"
#include "sql/parser/parse_query.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

using K = Keyword;

// --- RETURNING.

SelectColumn parse_returning_item(Parser& parser, const std::optional<std::string>& alias) {
  if (const auto qualifier = accept_qualified_wildcard(parser)) {
    parse_wildcard_options(parser);
    SelectColumn item;
    if (alias && equals_ignore_case(*qualifier, *alias)) return item;
    if (equals_ignore_case(*qualifier, "old"))
      item.kind = SelectColumn::AllFromOld;
    else if (equals_ignore_case(*qualifier, "new"))
      item.kind = SelectColumn::AllFromNew;
    else
      parser.refuse(
          fmt::format("RETURNING {}.* — only old.* and new.* qualified wildcards allowed", *qualifier));
    return item;
  }
  SelectColumn item = parse_select_item(parser);
  if (const auto problem = check_aggregates_and_windows(item.expr, "RETURNING")) parser.refuse(*problem);
  return item;
}

std::optional<std::vector<SelectColumn>> parse_returning(Parser& parser,
                                                         const std::optional<std::string>& alias) {
  if (!parser.accept(K::Returning)) return std::nullopt;
  std::vector<SelectColumn> items;
  do items.push_back(parse_returning_item(parser, alias));
  while (parser.accept(','));
  return items;
}

// --- What the three statements share.

// The assignments behind SET. A tuple of columns is refused with this text.
std::vector<Assignment> parse_assignments(Parser& parser, const char* tuple_refusal) {
  std::vector<Assignment> assignments;
  do {
    Assignment assignment;
    if (parser.at('(')) {
      parser.skip_group();
      parser.refuse(tuple_refusal);
    } else {
      assignment.column = parser.take_object_name();
    }
    parser.expect('=');
    assignment.value = parse_expr(parser);
    assignments.push_back(std::move(assignment));
  } while (parser.accept(','));
  return assignments;
}

void refuse_subquery(Parser& parser, const Expr& expr, const char* place) {
  if (expr_has_subquery(expr)) parser.refuse(fmt::format("subqueries in {}", place));
}

// Resolves what refers to the target by its alias. That finds misplaced subqueries too, so they are looked
// for here only when there is no alias.
template <class Stmt>
void finish_scopes(Parser& parser, Stmt& statement, const std::optional<std::string>& alias) {
  if (parser.refused()) return;
  if (alias) {
    parser.value_or_refusal([&] { return resolve_target_alias(statement, *alias), 0; });
  } else if (statement.returning) {
    for (const SelectColumn& item : *statement.returning) refuse_subquery(parser, item.expr, "RETURNING");
  }
}

struct DmlTarget {
  std::string table;
  std::optional<std::string> alias;
};

DmlTarget parse_dml_target(Parser& parser, const char* statement) {
  FromItem item = parse_table_factor(parser);
  if (item.subquery || item.json_table) parser.refuse(fmt::format("non-table {} target", statement));
  if (item.args) parser.refuse(fmt::format("{} target function arguments", statement));
  while (at_join(parser)) {
    parse_join(parser);
    parser.refuse(fmt::format("{} with joined target", statement));
  }
  return {std::move(item.name), std::move(item.alias)};
}

// --- INSERT.

class InsertParser {
 public:
  explicit InsertParser(Parser& parser) : parser_(parser), refusals_(parser) {}

  InsertStmt parse() {
    parse_head();
    parse_target();
    skip_options();
    parse_source();
    if (parser_.accept(K::As)) {
      parser_.take_name();
      if (parser_.at('(')) parser_.skip_group();
      refusals_.note(kRowAlias, "INSERT proposed-row aliases");
    }
    if (parser_.accept(K::On)) parse_conflict_clause();
    insert_.returning = parse_returning(parser_, alias_);
    finish_scopes(parser_, insert_, alias_);
    return std::move(insert_);
  }

 private:
  // Of several refused clauses, the first of these is reported.
  enum Rank {
    kPolicy,
    kIgnore,
    kOverwrite,
    kReplace,
    kRowAlias,
    kSet,
    kPartition,
    kPriority,
    kSettings,
    kFormat
  };

  void parse_head() {
    if (parser_.accept(K::Replace))
      refusals_.note(kReplace, "REPLACE INTO");
    else
      parser_.expect(K::Insert);
    if (parser_.accept(K::LowPriority) || parser_.accept(K::HighPriority) || parser_.accept(K::Delayed))
      refusals_.note(kPriority, "INSERT priority");
    if (parser_.accept(K::Or)) {
      parser_.take_name();
      refusals_.note(kPolicy, "INSERT OR conflict policy");
    }
    if (parser_.accept(K::Ignore)) refusals_.note(kIgnore, "INSERT IGNORE");
    if (parser_.accept(K::Overwrite)) {
      parser_.accept(K::Into);
      refusals_.note(kOverwrite, "INSERT OVERWRITE");
    } else {
      parser_.expect(K::Into);
    }
  }

  void parse_target() {
    if (parser_.accept(K::Table, K::Function)) {
      parser_.take_object_name();
      parser_.skip_group();
      parser_.refuse("INSERT into non-table object");
      return;
    }
    insert_.table = ascii_lower(parser_.take_object_name());
    if (parser_.accept(K::As)) alias_ = parser_.take_name();
    if (!parser_.at('(') || parser_.at('(', K::Select) || parser_.at('(', K::With)) return;
    parser_.expect('(');
    do insert_.columns.push_back(ascii_lower(parser_.take_name()));
    while (parser_.accept(','));
    parser_.expect(')');
  }

  void skip_options() {
    if (parser_.accept(K::Partition)) {
      parser_.skip_group();
      if (parser_.at('(')) parser_.skip_group();
      refusals_.note(kPartition, "INSERT PARTITION");
    }
    if (parser_.accept(K::Settings)) {
      while (!parser_.at(K::Values) && !parser_.at(K::Select) && !parser_.at(K::Format)) parser_.skip_token();
      refusals_.note(kSettings, "INSERT SETTINGS");
    }
    if (parser_.accept(K::Format)) {
      parser_.skip_statement();
      refusals_.note(kFormat, "INSERT FORMAT");
    }
  }

  void parse_source() {
    if (parser_.accept(K::Default, K::Values)) {
      parser_.refuse(SqlError(SqlError::Parse, "INSERT requires VALUES or SELECT"));
      return;
    }
    if (parser_.accept(K::Set)) {
      parse_assignments(parser_, "tuple assignment");
      refusals_.note(kSet, "INSERT SET assignments");
      return;
    }
    if (parser_.refused() && parser_.at_end_of_query()) return;  // behind FORMAT

    SelectQuery query;
    parse_with_clause(parser_, query);
    if (parser_.accept(K::Values)) {
      if (!query.ctes.empty()) parser_.refuse("WITH on INSERT VALUES");
      insert_.source = parse_rows();
    } else {
      query.body = parse_query_body(parser_);
      insert_.source = std::move(query);
    }
  }

  std::vector<std::vector<Expr>> parse_rows() {
    std::vector<std::vector<Expr>> rows;
    size_t width = 0;  // of the last row, which the next one will have too
    do {
      std::vector<Expr>& row = rows.emplace_back();
      row.reserve(width);
      parser_.expect('(');
      do row.push_back(parse_expr(parser_));
      while (parser_.accept(','));
      parser_.expect(')');
      width = row.size();
    } while (parser_.accept(','));
    if (parser_.accept(K::Order, K::By)) {
      skip_clause(parser_);
      parser_.refuse("ORDER BY on INSERT VALUES");
    }
    while (parser_.accept(K::Limit) || parser_.accept(K::Offset)) {
      skip_clause(parser_);
      parser_.refuse("LIMIT/OFFSET on INSERT VALUES");
    }
    return rows;
  }

  // Behind ON.
  void parse_conflict_clause() {
    if (parser_.accept(K::Duplicate, K::Key, K::Update)) {
      parse_assignments(parser_, "tuple assignment");
      parser_.refuse(SqlError(SqlError::Parse, "ON DUPLICATE KEY UPDATE is MySQL-specific; use ON CONFLICT"));
      return;
    }
    parser_.expect(K::Conflict);
    OnConflictClause& clause = insert_.on_conflict.emplace();
    clause.target = parse_conflict_target();
    parser_.expect(K::Do);
    if (parser_.accept(K::Nothing)) return;
    parser_.expect(K::Update, K::Set);
    DoUpdate& update = clause.update.emplace();
    update.assignments = parse_assignments(parser_, "tuple assignment in ON CONFLICT");
    for (Assignment& assignment : update.assignments) assignment.column = ascii_lower(assignment.column);
    if (parser_.accept(K::Where)) update.where_clause = parse_condition(parser_);
    if (!alias_) refuse_subqueries(update);
  }

  std::optional<ConflictTarget> parse_conflict_target() {
    if (parser_.accept(K::On, K::Constraint)) {
      const std::string name = ascii_lower(parser_.take_name());
      if (parser_.at('.')) {
        while (parser_.accept('.')) parser_.take_name();
        parser_.refuse(SqlError(SqlError::Parse, "qualified constraint names not supported"));
      }
      return ConflictConstraint{name};
    }
    if (!parser_.accept('(')) return std::nullopt;
    ConflictColumns columns;
    do columns.names.push_back(ascii_lower(parser_.take_name()));
    while (parser_.accept(','));
    parser_.expect(')');
    return columns;
  }

  void refuse_subqueries(const DoUpdate& update) {
    for (const Assignment& assignment : update.assignments)
      refuse_subquery(parser_, assignment.value, "ON CONFLICT");
    if (update.where_clause) refuse_subquery(parser_, *update.where_clause, "ON CONFLICT");
  }

  Parser& parser_;
  ClauseRefusals refusals_;
  std::optional<std::string> alias_;
  InsertStmt insert_;
};

}  // namespace

InsertStmt parse_insert(Parser& parser) { return InsertParser(parser).parse(); }

UpdateStmt parse_update(Parser& parser) {
  ClauseRefusals refusals(parser);
  UpdateStmt update;
  parser.expect(K::Update);
  if (parser.accept(K::Or)) {
    parser.take_name();
    refusals.note(1, "UPDATE OR conflict policy");
  }
  DmlTarget target = parse_dml_target(parser, "UPDATE");
  update.table = std::move(target.table);
  parser.expect(K::Set);
  update.assignments = parse_assignments(parser, "tuple assignment");
  if (parser.accept(K::From)) {
    SelectStmt sources;
    parse_from(parser, sources);
    refusals.note(0, "UPDATE FROM");
  }
  if (parser.accept(K::Where)) update.where_clause = parse_condition(parser);
  update.returning = parse_returning(parser, target.alias);
  finish_scopes(parser, update, target.alias);
  return update;
}

DeleteStmt parse_delete(Parser& parser) {
  ClauseRefusals refusals(parser);
  DeleteStmt statement;
  parser.expect(K::Delete);
  if (!parser.at(K::From)) {
    while (parser.at_name() && !parser.at(K::From)) {
      parser.take_object_name();
      parser.accept(',');
    }
    refusals.note(0, "multi-target DELETE");
  }
  parser.expect(K::From);
  DmlTarget target = parse_dml_target(parser, "DELETE");
  statement.table = std::move(target.table);
  while (parser.accept(',')) {
    parse_table_factor(parser);
    parser.refuse("multi-table DELETE");
  }
  if (parser.accept(K::Using)) {
    SelectStmt sources;
    parse_from(parser, sources);
    refusals.note(1, "DELETE USING");
  }
  if (parser.accept(K::Where)) statement.where_clause = parse_condition(parser);
  statement.returning = parse_returning(parser, target.alias);
  finish_scopes(parser, statement, target.alias);
  return statement;
}

}  // namespace vorlane
