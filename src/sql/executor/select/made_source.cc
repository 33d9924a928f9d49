#include "sql/executor/select/made_source.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/eager.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/view.h"
#include "sql/executor/set_operation.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "txn/txn.h"

namespace vorlane {
namespace {

// So many rows are kept however small the tables are.
constexpr uint64_t kAlwaysKeptRows = unless_eager(1 << 16, 8);

using BlockTest = bool (*)(const SelectStmt& block);

bool comes_from_tables(const QueryContext& queries, const SelectBody& body, BlockTest passes) {
  check_stack();
  if (const auto* compound = body.as<CompoundSelect>())
    return only_appends(*compound) && comes_from_tables(queries, compound->left, passes) &&
           comes_from_tables(queries, compound->right, passes);
  const auto* block = body.as<SelectStmt>();
  if (block == nullptr || !passes(*block)) return false;
  for (size_t number = 0; number <= block->joins.size(); ++number)
    if (!comes_from_tables(queries, from_item(*block, number), passes)) return false;
  return true;
}

// Little is lost by beginning again where rows come as those of the tables are read.
bool can_begin_again(const SelectStmt& block) {
  return can_run_in_pieces(block) && !any_child(block, expr_has_subquery);
}

uint64_t most_rows_to_keep(const QueryContext& queries, const SelectStmt& select) {
  uint64_t most = kAlwaysKeptRows;
  for (size_t number = 0; number <= select.joins.size(); ++number)
    if (const FromItem& item = from_item(select, number); item.is_named())
      if (const TablePtr table = find_source_table(queries, item.name))
        most = std::max(most, queries.txn.open_tree(table->name).entries);
  return most;
}

}  // namespace

bool comes_from_tables(const QueryContext& queries, const FromItem& item, BlockTest passes) {
  if (item.subquery)
    return !item.is_lateral() && item.subquery->query.ctes.empty() &&
           comes_from_tables(queries, item.subquery->query.body, passes);
  if (!item.is_named()) return false;
  const NamedSource source = find_source(queries, item.name);
  const auto* view = std::get_if<ViewPtr>(&source);
  if (view == nullptr) return std::holds_alternative<TablePtr>(source);
  const SelectQuery& query = parsed_query(**view);
  return query.ctes.empty() && comes_from_tables(ViewContext(queries).queries(), query.body, passes);
}

// Only running the item tells whether it is small.
MadeSource make_source(const QueryContext& queries, const SelectStmt& select, size_t number, StreamPtr open,
                       WantedOutput wanted) {
  const FromItem& item = from_item(select, number);
  open->narrow(wanted);
  if (!item.is_named() && !item.subquery)
    return {std::make_shared<const Relation>(read_all(std::move(open)))};
  const uint64_t most_rows =
      comes_from_tables(queries, item, can_begin_again) ? most_rows_to_keep(queries, select) : UINT64_MAX;
  const auto relation = std::make_shared<Relation>(open->columns);
  if (read_up_to(*open, most_rows, relation->rows)) return {relation};

  const uint64_t least_rows = relation->rows.size();
  const auto open_again = [&queries, &select, number, wanted = std::move(wanted)](std::vector<Expr> more) {
    StreamPtr stream = open_source(queries, select, number);
    WantedOutput narrower = wanted;
    std::ranges::move(more, std::back_inserter(narrower.conditions));
    stream->narrow(narrower);
    return stream;
  };
  return {nullptr, open_again, least_rows};
}

}  // namespace vorlane
