#include "sql/executor/explain/explain.h"

#include <fmt/format.h>

#include <chrono>

#include "base/ascii.h"
#include "sql/executor/explain/path_text.h"
#include "sql/executor/explain/select_lines.h"
#include "sql/value/check_stack.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

constexpr size_t kIndent = 2;

// Queries.

const char* operator_text(SetOp op) {
  return op == SetOp::Union ? "UNION" : op == SetOp::Intersect ? "INTERSECT" : "EXCEPT";
}

// Writes the lines of one query behind those that are there.
class QueryLines {
 public:
  QueryLines(const QueryContext& queries, const SelectQuery& query, PlanLines& lines)
      : queries_(queries), query_(query), lines_(lines) {
    const auto not_run = std::make_shared<const Relation>();
    for (const CteDefinition& entry : query.ctes) queries_.ctes.add(ascii_lower(entry.name), not_run);
  }

  // The body behind WITH always begins at the margin.
  void add_query(size_t with_indent) {
    for (const CteDefinition& entry : query_.ctes) {
      add(with_indent, fmt::format("WITH {} AS", entry.name));
      add_body(with_indent + kIndent, entry.body);
    }
    add_body(0, query_.body);
  }

 private:
  void add_body(size_t indent, const SelectBody& body) {
    check_stack();
    std::visit([&](const auto& boxed) { add(indent, *boxed); }, body.node);
  }

  void add(size_t indent, const SelectStmt& select) {
    for (const std::string& line : explain_select(queries_, select)) add(indent, line);
  }
  void add(size_t indent, const CompoundSelect& compound) {
    add(indent, fmt::format("{}{}", operator_text(compound.op), compound.all ? " ALL" : ""));
    add_body(indent + kIndent, compound.left);
    add_body(indent + kIndent, compound.right);
  }
  void add(size_t indent, const InsertStmt& insert) { add(indent, "INSERT INTO " + insert.table); }
  void add(size_t indent, const UpdateStmt& update) { add(indent, "UPDATE " + update.table); }
  void add(size_t indent, const DeleteStmt& deletion) { add(indent, "DELETE FROM " + deletion.table); }
  void add(size_t indent, const std::string& line) { lines_.push_back(std::string(indent, ' ') + line); }

  QueryContext queries_;
  const SelectQuery& query_;
  PlanLines& lines_;
};

// Statements.

std::string action_text(const AddColumn& add) { return "ADD COLUMN " + add.column.name; }
std::string action_text(const DropColumn& drop) { return "DROP COLUMN " + drop.name; }
std::string action_text(const RenameColumn& rename) {
  return fmt::format("RENAME COLUMN {} TO {}", rename.old_name, rename.new_name);
}
std::string action_text(const RenameTable& rename) { return "RENAME TO " + rename.new_name; }
std::string action_text(const SwitchTrigger& change) {
  return fmt::format("{} TRIGGER {}", change.enable ? "ENABLE" : "DISABLE", change.name.value_or("ALL"));
}

class StatementLines {
 public:
  explicit StatementLines(const QueryContext& queries) : queries_(queries) {}

  PlanLines operator()(const SelectQuery& query) const {
    PlanLines lines;
    QueryLines(queries_, query, lines).add_query(0);
    return lines;
  }

  PlanLines operator()(const InsertStmt& insert) const {
    const std::string table = ascii_lower(insert.table);
    if (const auto* rows = std::get_if<std::vector<std::vector<Expr>>>(&insert.source))
      return {fmt::format("INSERT INTO {} ({} rows)", table, rows->size())};
    PlanLines lines = {fmt::format("INSERT INTO {} ... SELECT", table)};
    QueryLines(queries_, std::get<SelectQuery>(insert.source), lines).add_query(kIndent);
    return lines;
  }

  PlanLines operator()(const UpdateStmt& update) const {
    return {"UPDATE " + describe_target(update.table, update.where_clause)};
  }
  PlanLines operator()(const DeleteStmt& deletion) const {
    return {"DELETE FROM " + describe_target(deletion.table, deletion.where_clause)};
  }

  PlanLines operator()(const CreateViewStmt& create) const {
    return {"CREATE VIEW " + ascii_lower(create.name)};
  }
  PlanLines operator()(const DropViewStmt& drop) const { return {"DROP VIEW " + ascii_lower(drop.name)}; }
  PlanLines operator()(const AlterTableStmt& alter) const {
    const std::string action = std::visit([](const auto& op) { return action_text(op); }, alter.op);
    return {fmt::format("ALTER TABLE {} {}", alter.table, action)};
  }

  PlanLines operator()(const ExplainStmt&) const { refuse("EXPLAIN EXPLAIN"); }
  PlanLines operator()(const auto&) const { refuse("EXPLAIN for this statement type"); }

 private:
  std::string describe_target(const std::string& name, const std::optional<Expr>& where) const {
    const TablePtr table = queries_.catalog.find_table(name);
    if (table == nullptr) throw SqlError(SqlError::TableNotFound, name);
    const AccessPath path = plan_described_access(*table, where ? &*where : nullptr, queries_.context);
    return describe_access_path(queries_.txn, {.name = name}, *table, path);
  }

  const QueryContext& queries_;
};

// ANALYZE.

uint64_t count_emitted(const ExecutionResult& result) {
  if (const auto* changed = std::get_if<RowsAffected>(&result)) return changed->count;
  const auto* found = std::get_if<QueryResult>(&result);
  return found != nullptr ? found->rows.size() : 0;
}

std::string measure(Txn& txn, const std::function<ExecutionResult()>& run) {
  const VisitScope visits(txn);
  const auto start = std::chrono::steady_clock::now();
  const ExecutionResult result = run();
  const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - start;
  const std::string scanned = visits.count() != 0 ? fmt::format(" scanned={}", visits.count()) : "";
  return fmt::format(" (actual time={:.3f}ms{} emitted={})", elapsed.count(), scanned, count_emitted(result));
}

}  // namespace

QueryResult execute_explain(const QueryContext& queries, const ExplainStmt& explain,
                            const std::function<ExecutionResult()>& run_inner) {
  PlanLines lines = std::visit(StatementLines(queries), explain.inner->node);
  if (explain.analyze) lines.front() += measure(queries.txn, run_inner);
  QueryResult result{{"plan"}, ColumnRows(1)};
  for (const std::string& line : lines) {
    Value text = Value::text(line);
    result.rows.append_row({&text, 1});
  }
  return result;
}

}  // namespace vorlane
