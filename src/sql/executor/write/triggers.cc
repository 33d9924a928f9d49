#include "sql/executor/write/triggers.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/write/set_clause.h"
#include "sql/executor/write/trigger_action.h"
#include "sql/planner/table_columns.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr int kMaxTriggerDepth = 32;

bool share_a_name(const std::vector<std::string>& some, const std::vector<std::string>& others) {
  return std::ranges::find_first_of(some, others, equals_ignore_case) != some.end();
}

bool matches(const TriggerDef& trigger, const TriggerEvent& event) {
  return trigger.enabled && std::ranges::any_of(trigger.events, [&](const TriggerEvent& declared) {
           return declared.kind == event.kind &&
                  (declared.columns.empty() || share_a_name(declared.columns, event.columns));
         });
}

// In the order in which they fire.
using TriggerList = std::vector<const TriggerDef*>;

TriggerList find_matching(const Catalog& catalog, std::string_view name, const TriggerEvent& event) {
  TriggerList found;
  for (const TriggerPtr& trigger : catalog.get_triggers(name))
    if (matches(*trigger, event)) found.push_back(trigger.get());
  return found;
}

bool has_transition_tables(const TriggerList& triggers) {
  return std::ranges::any_of(triggers,
                             [](const TriggerDef* trigger) { return trigger->referencing.has_value(); });
}

// The rows of a statement as they were and as they are, for REFERENCING.
struct Transition {
  void add(const Row* old_row, const Row* new_row) {
    if (old_row != nullptr) old_rows.push_back(*old_row);
    if (new_row != nullptr) new_rows.push_back(*new_row);
  }

  std::vector<Row> old_rows;
  std::vector<Row> new_rows;
};

// A body sees neither the parameters of the statement that fires it, nor OLD and NEW of a trigger around
// that.
StatementContext body_context(StatementContext context, const TriggerRows* rows) {
  context.parameters = {};
  context.trigger_rows = rows;
  return context;
}

}  // namespace

// The triggers that match, and the surroundings in which their bodies run.
class Triggers::Matching {
 public:
  Matching(const QueryContext& outside, const TriggerList& triggers, const std::vector<SourceColumn>& columns,
           std::shared_ptr<const ColumnScope> scope)
      : columns_(columns),
        stored_texts_(outside.catalog),
        rows_{std::move(scope)},
        row_context_(body_context(outside.context, &rows_)),
        inside_(outside.txn, is_temp_table(triggers.front()->table) ? outside.catalog : stored_texts_.get(),
                row_context_, {.trigger_depth = outside.trigger_depth + 1}) {
    for (const TriggerDef* trigger : triggers) {
      if (trigger->granularity == TriggerGranularity::ForEachRow)
        for_rows_.emplace_back(inside_, *trigger);
      else
        (trigger->timing == TriggerTiming::Before ? before_statement_ : after_statement_).push_back(trigger);
    }
    keeps_rows_ = has_transition_tables(after_statement_);
  }

  bool fire_before_rows() const {
    return std::ranges::find(for_rows_, TriggerTiming::Before, &TriggerAction::timing) != for_rows_.end();
  }

  bool show_coming_rows() const { return has_transition_tables(before_statement_); }

  void fire_before_statement(const std::vector<TargetRow>& rows) {
    Transition coming;
    if (show_coming_rows())
      for (const TargetRow& row : rows) coming.add(&row.old_row, row.new_row_or_null());
    fire_for_statement(before_statement_, std::move(coming));
  }

  void fire_row(TriggerTiming timing, const Row* old_row, const Row* new_row) {
    if (keeps_rows_ && timing == TriggerTiming::After) changed_.add(old_row, new_row);
    rows_.old_row = old_row;
    rows_.new_row = new_row;
    for (TriggerAction& action : for_rows_)
      if (action.timing() == timing) fire(action);
  }

  void fire_after_statement() { fire_for_statement(after_statement_, std::exchange(changed_, {})); }

 private:
  void fire_for_statement(const TriggerList& triggers, Transition rows) {
    if (triggers.empty()) return;
    const auto old_table = std::make_shared<const Relation>(Relation{columns_, std::move(rows.old_rows)});
    const auto new_table = std::make_shared<const Relation>(Relation{columns_, std::move(rows.new_rows)});
    const StatementContext context = body_context(row_context_, nullptr);
    for (const TriggerDef* trigger : triggers) {
      QueryContext inside = inside_.with_context(context);
      if (const std::optional<TransitionTables>& names = trigger->referencing) {
        if (names->new_table_alias) inside.ctes.add(ascii_lower(*names->new_table_alias), new_table);
        if (names->old_table_alias) inside.ctes.add(ascii_lower(*names->old_table_alias), old_table);
      }
      TriggerAction action(inside, *trigger);
      fire(action);
    }
  }

  void fire(TriggerAction& action) const {
    if (inside_.trigger_depth > kMaxTriggerDepth)
      throw SqlError(SqlError::Unsupported,
                     fmt::format("trigger recursion limit ({}) exceeded", kMaxTriggerDepth));
    check_stack();
    action.run();
  }

  const std::vector<SourceColumn>& columns_;
  const StoredTextCatalog stored_texts_;
  TriggerRows rows_;
  const StatementContext row_context_;
  const QueryContext inside_;  // of the row triggers

  std::vector<TriggerAction> for_rows_;
  TriggerList before_statement_;
  TriggerList after_statement_;
  bool keeps_rows_ = false;  // in changed_, for one of the last
  Transition changed_;
};

void Triggers::Deleter::operator()(Matching* matching) const noexcept { delete matching; }

Triggers::Triggers(const QueryContext& queries, const TableSchema& table, TriggerEvent::Kind kind) {
  find(queries, table, {.kind = kind});
}

Triggers::Triggers(const QueryContext& queries, const TableSchema& table, const SetClause& set) {
  if (queries.catalog.get_triggers(table.name).empty()) return;
  TriggerEvent event{.kind = TriggerEvent::Update};
  for (const ColumnPosition column : set.touched_columns())
    event.columns.push_back(table.columns[column].name);
  find(queries, table, event);
}

Triggers::Triggers(const QueryContext& queries, const ViewDef& view, const std::vector<SourceColumn>& columns,
                   const TriggerEvent& event) {
  const TriggerList found = find_matching(queries.catalog, view.name, event);
  if (found.empty()) return;
  matching_.reset(new Matching(queries, found, columns, std::make_shared<ColumnScope>(scope_of(columns))));
}

void Triggers::find(const QueryContext& queries, const TableSchema& table, const TriggerEvent& event) {
  const TriggerList found = find_matching(queries.catalog, table.name, event);
  if (found.empty()) return;
  std::shared_ptr<const ColumnScope> kept_by_table(std::shared_ptr<void>(), &table_scope(table));
  matching_.reset(new Matching(queries, found, source_columns(table), std::move(kept_by_table)));
  fire_before_rows_ = matching_->fire_before_rows();
  show_coming_rows_ = matching_->show_coming_rows();
}

void Triggers::fire_before_statement(const std::vector<TargetRow>& rows) {
  matching_->fire_before_statement(rows);
}

void Triggers::fire_row(TriggerTiming timing, const Row* old_row, const Row* new_row) {
  matching_->fire_row(timing, old_row, new_row);
}

void Triggers::fire_after_statement() { matching_->fire_after_statement(); }

void check_writable(const Catalog& catalog, const ViewDef& view, TriggerEvent::Kind kind,
                    std::string_view written_name) {
  const TriggerList found = find_matching(catalog, view.name, {.kind = kind});
  if (std::ranges::find(found, TriggerTiming::InsteadOf, &TriggerDef::timing) == found.end())
    throw SqlError(SqlError::CannotModifyView, written_name);
}

}  // namespace vorlane
