#include "sql/planner/join_columns.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "base/ordered_set.h"
#include "sql/planner/output_columns.h"

namespace vorlane {
namespace {

std::vector<uint32_t> find_decisive_columns(const JoinDraft& draft) {
  std::vector<uint32_t> columns;
  draft.add_read_columns(draft.plan.where, draft.scope, columns);
  draft.add_read_columns(draft.select.order_by, draft.scope, columns);
  for (const OrderByItem& item : draft.select.order_by)
    if (const uint32_t column = find_sorted_column(item, draft.select, draft.scope, draft.supplied);
        column < draft.scope.size())
      columns.push_back(column);
  make_ordered_set(columns);
  return columns;
}

// What the block reads when all is joined.
std::vector<uint32_t> find_block_columns(const JoinDraft& draft) {
  std::vector<uint32_t> columns = draft.plan.decisive;
  if (has_wildcard(draft.select)) {
    columns.resize(draft.plan.width);
    std::iota(columns.begin(), columns.end(), 0);
    return columns;
  }
  draft.add_read_columns(draft.select.columns, draft.scope, columns);
  draft.add_read_columns(draft.select.group_by, draft.scope, columns);
  draft.add_read_columns(draft.select.having, draft.scope, columns);
  make_ordered_set(columns);
  return columns;
}

}  // namespace

void choose_columns(JoinDraft& draft) {
  draft.plan.decisive = find_decisive_columns(draft);
  draft.plan.output = find_block_columns(draft);
  std::vector<uint32_t> read = draft.plan.output;
  for (uint32_t join = 1; join < draft.count(); ++join) {
    JoinPlan::Source& source = draft.plan.sources[join];
    if (draft.is_lateral(join))
      draft.add_read_columns(from_item(draft.select, join).subquery->query,
                             scope_of_items(std::span(draft.plan.sources).first(join)), source.outer_columns);
    read.insert(read.end(), source.outer_columns.begin(), source.outer_columns.end());
    for (const JoinCondition& condition : source.on)
      read.insert(read.end(), condition.columns.begin(), condition.columns.end());
  }
  make_ordered_set(read);
  for (const uint32_t position : read) {
    JoinPlan::Source& source = draft.plan.sources[draft.source_of[position]];
    source.read_columns.push_back(position - source.first_column);
    if (std::ranges::binary_search(draft.plan.output, position))
      draft.plan.columns.push_back(source.columns[position - source.first_column]);
  }
  draft.scope.keep_columns(draft.plan.output);
  draft.plan.scope = std::move(draft.scope);
}

}  // namespace vorlane
