#include "sql/executor/write/trigger_action.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "base/eager.h"
#include "sql/eval/eval.h"
#include "sql/executor/query.h"
#include "sql/executor/select/select_plan.h"
#include "sql/executor/write/delete.h"
#include "sql/executor/write/insert.h"
#include "sql/executor/write/update.h"
#include "sql/parser/parse.h"
#include "sql/tree/changed_names.h"
#include "sql/tree/debug_text.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {

// The trees of a trigger's texts, made when it first fires.
struct ParsedTrigger {
  explicit ParsedTrigger(const TriggerDef& trigger) {
    if (trigger.when_sql) when = parse_stored_expression(*trigger.when_sql);
    if (!trigger.body_sql.empty()) body = parse_sql_multi(trigger.body_sql, TextOrigin::Engine);
  }

  std::optional<Expr> when;
  std::vector<Statement> body;
};

namespace {

// Triggers that fire each other branch out without bound, and so would what they keep.
constexpr int kMaxKeepingDepth = unless_eager(4, 1);

// A name without OLD or NEW means the row as it is now, or as it was last.
bool holds(const Expr& when, const StatementContext& context) {
  const TriggerRows* const rows = context.trigger_rows;
  if (rows == nullptr) return is_true(eval_constant(when, context));
  const Row& row = rows->new_row != nullptr ? *rows->new_row : *rows->old_row;
  return is_true(eval_expr(when, {.statement = context, .scope = *rows->columns, .row = row}));
}

// The change would go to whatever else has that name.
void refuse_changed_transition_tables(const CteMap& tables, const Statement& statement) {
  if (tables.empty()) return;
  for (const std::string_view name : find_changed_names(statement))
    if (tables.find(ascii_lower(name)) != nullptr)
      throw SqlError(SqlError::Unsupported, fmt::format("cannot modify transition table '{}'", name));
}

PreparedChange prepare_in(const QueryContext& inside, const Statement& statement) {
  if (const auto* insert = statement.as<InsertStmt>()) return prepare_insert(inside, *insert);
  if (const auto* update = statement.as<UpdateStmt>()) return prepare_update(inside, *update);
  if (const auto* deletion = statement.as<DeleteStmt>()) return prepare_delete(inside, *deletion);
  if (const auto* query = statement.as<SelectQuery>())
    return [&inside, query] { return execute_query(inside, *query); };
  throw SqlError(SqlError::Unsupported, fmt::format("trigger body cannot execute {}", debug_text(statement)));
}

// A statement of a body, whose blocks are planned by the first row that comes to them.
struct BodyStatement {
  BodyStatement(const QueryContext& inside, const Statement& statement) : plans(statement), queries(inside) {
    queries.plans = &plans;
    run = prepare_in(queries, statement);
  }

  SelectPlans plans;
  QueryContext queries;
  PreparedChange run;
};

PreparedChange prepare(const QueryContext& inside, const Statement& statement) {
  refuse_changed_transition_tables(inside.ctes, statement);
  return [prepared = std::make_shared<BodyStatement>(inside, statement)] { return prepared->run(); };
}

}  // namespace

void TriggerAction::run() {
  if (parsed_ == nullptr) parsed_ = &trigger_.attachments.get<ParsedTrigger>(trigger_);
  if (parsed_->when && !holds(*parsed_->when, inside_.context)) return;
  for (size_t i = 0; i < parsed_->body.size(); ++i) {
    if (i == prepared_.size()) prepared_.push_back(prepare(inside_, parsed_->body[i]));
    prepared_[i]();
  }
  if (inside_.trigger_depth > kMaxKeepingDepth) prepared_.clear();
}

}  // namespace vorlane
