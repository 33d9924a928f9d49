#include "sql/parser/qualifiers.h"

#include <fmt/format.h>

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "sql/tree/expr_text.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Names of relations as they can be referred to. They lie in the statement, which keeps them.
using Relations = std::vector<std::string_view>;

class QualifierResolver {
 public:
  explicit QualifierResolver(TextOrigin origin) : origin_(origin) {}

  // Each resolves the qualifiers in and below its node.
  void operator()(Expr& expr);
  void operator()(SelectStmt& select);
  void operator()(SelectBody& body) {
    std::visit([this](auto& boxed) { (*this)(*boxed); }, body.node);
  }
  void operator()(SelectQuery& query) { for_each_child(query, *this); }
  void operator()(CompoundSelect& compound) { for_each_child(compound, *this); }
  void operator()(InsertStmt& insert);
  void operator()(UpdateStmt& update);
  void operator()(DeleteStmt& deletion);
  void operator()(CreateTriggerStmt& trigger);
  void operator()(Statement& statement);

 private:
  // One more level of relations, for as long as it lives.
  class Visible {
   public:
    Visible(QualifierResolver& resolver, Relations relations) : resolver_(resolver) {
      resolver_.levels_.push_back(std::move(relations));
    }
    ~Visible() { resolver_.levels_.pop_back(); }
    Visible(const Visible&) = delete;
    Visible& operator=(const Visible&) = delete;

   private:
    QualifierResolver& resolver_;
  };

  template <class Part>
  void resolve_parts(Part& part) {
    for_each_child(part, *this);
  }
  void resolve_select_list(std::vector<SelectColumn>& columns);
  void resolve_returning(std::optional<std::vector<SelectColumn>>& returning, std::string_view table);
  void resolve_column(QualifiedColumnExpr& column);
  void rename(QualifiedColumnExpr& column, std::string_view relation);
  void report(SqlError::Kind kind, const QualifiedColumnExpr& column) const;
  static bool is_old_or_new(std::string_view name) noexcept { return name == "old" || name == "new"; }

  // A select item without an alias, and the name that its text gave it, once that text has changed.
  struct NamedItem {
    const Expr* expr = nullptr;
    std::optional<std::string> name;
  };

  TextOrigin origin_;
  std::vector<Relations> levels_;  // of the queries around the reference, the innermost last
  bool sees_old_and_new_ = false;
  bool is_in_row_trigger_ = false;  // where a source cannot take the names of these rows
  NamedItem item_;
};

// --- References.

void QualifierResolver::operator()(Expr& expr) {
  if (auto* column = expr.as<QualifiedColumnExpr>())
    resolve_column(*column);
  else
    for_each_child(expr, *this);
}

void QualifierResolver::resolve_column(QualifiedColumnExpr& column) {
  const std::string_view qualifier = column.table;
  for (auto level = levels_.rbegin(); level != levels_.rend(); ++level) {
    const std::string_view* found = nullptr;
    for (const std::string_view& relation : *level) {
      if (!names_relation(relation, qualifier)) continue;
      if (found != nullptr) return report(SqlError::AmbiguousColumn, column);
      found = &relation;
    }
    if (found == nullptr) continue;
    if (is_in_row_trigger_ && is_old_or_new(qualifier)) return report(SqlError::AmbiguousColumn, column);
    return rename(column, *found);
  }
  if (!sees_old_and_new_ || !is_old_or_new(qualifier)) report(SqlError::ColumnNotFound, column);
}

void QualifierResolver::rename(QualifiedColumnExpr& column, std::string_view relation) {
  if (relation.size() == column.table.size()) return;  // the same but for letter case
  if (item_.expr != nullptr && !item_.name) item_.name = expr_to_sql(*item_.expr);
  column.table = ascii_lower(relation);
}

void QualifierResolver::report(SqlError::Kind kind, const QualifiedColumnExpr& column) const {
  if (origin_ == TextOrigin::User)
    throw SqlError(kind, fmt::format("{}.{}", column.table.view(), column.column.view()));
}

void QualifierResolver::resolve_select_list(std::vector<SelectColumn>& columns) {
  for (SelectColumn& column : columns) {
    if (column.kind != SelectColumn::Expression) continue;
    NamedItem outer = std::exchange(item_, {column.alias ? nullptr : &column.expr, {}});
    (*this)(column.expr);
    if (item_.name && expr_to_sql(column.expr) != *item_.name) column.alias = std::move(item_.name);
    item_ = std::move(outer);
  }
}

// --- Queries.

void QualifierResolver::operator()(SelectStmt& select) {
  Relations relations;
  resolve_parts(select.from);
  if (!select.from.name.empty()) relations.push_back(select.from.qualifier());

  for (JoinClause& join : select.joins) {
    if (join.source.args || join.source.is_lateral()) {
      const Visible neighbours(*this, relations);
      resolve_parts(join.source);
    } else {
      resolve_parts(join.source);
    }
    relations.push_back(join.source.qualifier());
    const Visible joined(*this, relations);  // what comes later has no row yet
    resolve_parts(join.on_clause);
  }

  const Visible all(*this, std::move(relations));
  resolve_select_list(select.columns);
  resolve_parts(select.where_clause);
  resolve_parts(select.group_by);
  resolve_parts(select.having);
  resolve_parts(select.order_by);
  resolve_parts(select.limit);
  resolve_parts(select.offset);
}

// --- Statements that change rows.

void QualifierResolver::resolve_returning(std::optional<std::vector<SelectColumn>>& returning,
                                          std::string_view table) {
  if (!returning) return;
  const Visible target(*this, {table});
  const bool outer = std::exchange(sees_old_and_new_, true);
  resolve_select_list(*returning);
  sees_old_and_new_ = outer;
}

void QualifierResolver::operator()(InsertStmt& insert) {
  resolve_parts(insert.source);
  if (insert.on_conflict) {
    const Visible target(*this, {insert.table, "excluded"});
    resolve_parts(insert.on_conflict);
  }
  resolve_returning(insert.returning, insert.table);
}

void QualifierResolver::operator()(UpdateStmt& update) {
  {
    const Visible target(*this, {update.table});
    resolve_parts(update.assignments);
    resolve_parts(update.where_clause);
  }
  resolve_returning(update.returning, update.table);
}

void QualifierResolver::operator()(DeleteStmt& deletion) {
  {
    const Visible target(*this, {deletion.table});
    resolve_parts(deletion.where_clause);
  }
  resolve_returning(deletion.returning, deletion.table);
}

void QualifierResolver::operator()(CreateTriggerStmt& trigger) {
  sees_old_and_new_ = true;
  resolve_parts(trigger.when);
  is_in_row_trigger_ = trigger.granularity == TriggerGranularity::ForEachRow;
  for (Statement& statement : trigger.body) (*this)(statement);
}

void QualifierResolver::operator()(Statement& statement) {
  if (auto* explain = statement.as<ExplainStmt>())
    (*this)(*explain->inner);
  else if (auto* query = statement.as<SelectQuery>())
    (*this)(*query);
  else if (auto* insert = statement.as<InsertStmt>())
    (*this)(*insert);
  else if (auto* update = statement.as<UpdateStmt>())
    (*this)(*update);
  else if (auto* removal = statement.as<DeleteStmt>())
    (*this)(*removal);
  else if (auto* view = statement.as<CreateMatviewStmt>())
    (*this)(view->select_parsed);
  else if (auto* trigger = statement.as<CreateTriggerStmt>())
    (*this)(*trigger);
}

}  // namespace

bool names_relation(std::string_view relation, std::string_view qualifier) noexcept {
  return equals_ignore_case(relation, qualifier) ||
         (relation.size() > qualifier.size() && relation[relation.size() - qualifier.size() - 1] == '.' &&
          equals_ignore_case(relation.substr(relation.size() - qualifier.size()), qualifier));
}

void resolve_qualifiers(Statement& statement, TextOrigin origin) { QualifierResolver{origin}(statement); }

}  // namespace vorlane
