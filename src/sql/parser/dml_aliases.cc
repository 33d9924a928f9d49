#include "sql/parser/dml_aliases.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/ascii.h"
#include "sql/parser/qualifiers.h"
#include "sql/tree/expr_text.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The part of the statement that a reference stands in.
enum class Clause : uint8_t { Where, Set, Returning, OnConflict, InsertSource };

std::vector<FromItem*> sources_of(SelectStmt& select) {
  std::vector<FromItem*> sources;
  if (!select.from.name.empty()) sources.push_back(&select.from);
  for (JoinClause& join : select.joins) sources.push_back(&join.source);
  return sources;
}

class AliasResolver {
 public:
  AliasResolver(std::string_view table, std::string_view alias)
      : table_(ascii_lower(table)), alias_(ascii_lower(alias)) {}

  void enter(Clause clause) noexcept { clause_ = clause; }

  // Each resolves the references in and below its node.
  void operator()(Expr& expr);
  void operator()(SelectStmt& select) { resolve_select(select, Use::Columns); }
  void operator()(SelectBody& body);
  void operator()(SelectQuery& query) { for_each_child(query, *this); }
  void resolve_select_list(std::vector<SelectColumn>& columns);
  template <class Part>
  void resolve_parts(Part& part) {
    for_each_child(part, *this);
  }

 private:
  // How references to a source of an open SELECT are written.
  struct Source {
    std::string name;
    std::string qualifier;
  };
  using Scope = std::vector<Source>;

  // What a subquery is asked for.
  enum class Use : uint8_t { Columns, Existence };

  void resolve_column(Expr& expr);
  void resolve_select(SelectStmt& select, Use use);
  void check_joined_wildcard(const SelectStmt& select, Use use) const;
  void resolve_derived_table(DerivedTable& table);
  void declare(FromItem& source, bool target_is_used);
  std::string new_qualifier();
  bool uses_target(const SelectStmt& select) const;
  bool is_taken(std::string_view name) const noexcept;

  std::string table_;
  std::string alias_;
  Clause clause_ = Clause::Where;
  std::vector<Scope> scopes_;       // of the SELECTs around the reference, the innermost last
  std::set<std::string> reserved_;  // qualifiers that a new one must not meet
  size_t counter_ = 0;
};

[[noreturn]] void throw_not_found(const QualifiedColumnExpr& column) {
  throw SqlError(SqlError::ColumnNotFound, fmt::format("{}.{}", column.table.view(), column.column.view()));
}

// --- References.

void AliasResolver::operator()(Expr& expr) {
  if (expr.kind() == ExprKind::QualifiedColumn)
    resolve_column(expr);
  else if (auto* exists = expr.as<ExistsExpr>())
    resolve_select(*exists->subquery, Use::Existence);
  else
    for_each_child(expr, *this);
}

void AliasResolver::resolve_column(Expr& expr) {
  auto& column = *expr.as<QualifiedColumnExpr>();
  const std::string_view qualifier = column.table;
  for (auto scope = scopes_.rbegin(); scope != scopes_.rend(); ++scope)
    for (const Source& source : *scope)
      if (names_relation(source.name, qualifier)) {
        column.table = source.qualifier;
        return;
      }

  const bool is_alias = qualifier == alias_;
  if (clause_ == Clause::InsertSource) {  // the target cannot be seen from there
    if (is_alias) throw_not_found(column);
    return;
  }
  if (is_alias) {
    if (clause_ == Clause::OnConflict && alias_ == "excluded")
      throw SqlError(SqlError::AmbiguousColumn,
                     fmt::format("{}.{}", column.table.view(), column.column.view()));
    if (scopes_.empty())
      expr = ColumnExpr{Text(column.column)};
    else
      column.table = table_;
    return;
  }
  const bool is_pseudo_table =
      qualifier == "old" || qualifier == "new" || (qualifier == "excluded" && clause_ == Clause::OnConflict);
  if (!is_pseudo_table) throw_not_found(column);
}

// An item without an alias keeps the name that its text gave it.
void AliasResolver::resolve_select_list(std::vector<SelectColumn>& columns) {
  for (SelectColumn& item : columns) {
    if (item.kind != SelectColumn::Expression) continue;
    const std::string name = item.alias ? std::string() : expr_to_sql(item.expr);
    (*this)(item.expr);
    if (!item.alias && expr_to_sql(item.expr) != name) item.alias = name;
  }
}

// --- Subqueries.

void AliasResolver::resolve_select(SelectStmt& select, Use use) {
  if (clause_ == Clause::Returning || clause_ == Clause::OnConflict)
    throw SqlError(SqlError::Unsupported, "subqueries in RETURNING or ON CONFLICT expressions");
  const std::vector<FromItem*> sources = sources_of(select);
  for (const FromItem* source : sources) reserved_.insert(ascii_lower(source->qualifier()));

  const bool target_is_used = uses_target(select);
  scopes_.emplace_back();
  if (select.from.json_table) (*this)(select.from.json_table->source);
  for (size_t i = 0; i < sources.size(); ++i) {
    declare(*sources[i], target_is_used);
    if (i > 0) resolve_parts(select.joins[i - 1].on_clause);
  }
  check_joined_wildcard(select, use);

  resolve_select_list(select.columns);
  resolve_parts(select.where_clause);
  resolve_parts(select.group_by);
  resolve_parts(select.having);
  resolve_parts(select.order_by);
  resolve_parts(select.limit);
  resolve_parts(select.offset);
  scopes_.pop_back();
}

// The `*` of a join names its columns after their sources, and would show the new names.
void AliasResolver::check_joined_wildcard(const SelectStmt& select, Use use) const {
  const bool has_wildcard = std::ranges::any_of(
      select.columns, [](const SelectColumn& item) { return item.kind == SelectColumn::AllColumns; });
  if (select.joins.empty() || !has_wildcard) return;
  for (const Source& source : scopes_.back())
    if (source.name != source.qualifier && (use == Use::Columns || is_taken(source.name)))
      throw SqlError(SqlError::Unsupported,
                     "joined wildcard projection whose source qualifier captures a DML target alias");
}

void AliasResolver::operator()(SelectBody& body) {
  if (!body.is_dml())
    for_each_child(body, *this);
  else if (clause_ != Clause::InsertSource)
    throw SqlError(SqlError::Unsupported, "DML source inside a target-alias expression");
}

// A derived table does not see its neighbours, unless it is LATERAL.
void AliasResolver::resolve_derived_table(DerivedTable& table) {
  if (table.lateral) return (*this)(table.query);
  Scope neighbours = std::move(scopes_.back());
  scopes_.pop_back();
  (*this)(table.query);
  scopes_.push_back(std::move(neighbours));
}

// A source gets a new name when it would capture references to the target, which bear the name of its table.
void AliasResolver::declare(FromItem& source, bool target_is_used) {
  if (source.subquery) resolve_derived_table(*source.subquery);
  resolve_parts(source.args);

  const std::string name = ascii_lower(source.qualifier());
  const bool captures = is_taken(name) || (target_is_used && names_relation(name, table_));
  const std::string qualifier = captures ? new_qualifier() : name;
  for (const Source& declared : scopes_.back())
    if (declared.name == name)
      throw SqlError(SqlError::Unsupported, fmt::format("duplicate source qualifier '{}'", name));
  scopes_.back().push_back({name, qualifier});
  if (qualifier == name) return;
  if (source.subquery)
    source.name = qualifier;
  else
    source.alias = qualifier;
}

std::string AliasResolver::new_qualifier() {
  for (;;) {
    std::string made = fmt::format("__vorlane_dml_scope_{}", counter_++);
    if (reserved_.insert(made).second) return made;
  }
}

bool AliasResolver::uses_target(const SelectStmt& select) const {
  return clause_ != Clause::InsertSource && any_expr(select, [this](const Expr& expr) {
           const auto* column = expr.as<QualifiedColumnExpr>();
           return column != nullptr && column->table.view() == alias_;
         });
}

// Whether the statement itself has a meaning for the name.
bool AliasResolver::is_taken(std::string_view name) const noexcept {
  return clause_ != Clause::InsertSource &&
         (name == alias_ || name == "old" || name == "new" || name == "excluded");
}

}  // namespace

void resolve_target_alias(InsertStmt& insert, std::string_view alias) {
  AliasResolver resolver(insert.table, alias);
  resolver.enter(Clause::InsertSource);
  resolver.resolve_parts(insert.source);
  resolver.enter(Clause::OnConflict);
  resolver.resolve_parts(insert.on_conflict);
  resolver.enter(Clause::Returning);
  if (insert.returning) resolver.resolve_select_list(*insert.returning);
}

void resolve_target_alias(UpdateStmt& update, std::string_view alias) {
  AliasResolver resolver(update.table, alias);
  resolver.enter(Clause::Set);
  resolver.resolve_parts(update.assignments);
  resolver.enter(Clause::Where);
  resolver.resolve_parts(update.where_clause);
  resolver.enter(Clause::Returning);
  if (update.returning) resolver.resolve_select_list(*update.returning);
}

void resolve_target_alias(DeleteStmt& deletion, std::string_view alias) {
  AliasResolver resolver(deletion.table, alias);
  resolver.resolve_parts(deletion.where_clause);
  resolver.enter(Clause::Returning);
  if (deletion.returning) resolver.resolve_select_list(*deletion.returning);
}

}  // namespace vorlane
