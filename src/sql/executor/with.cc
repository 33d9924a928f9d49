#include "sql/executor/with.h"

#include <algorithm>
#include <span>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/executor/query.h"
#include "sql/executor/recursive_cte.h"
#include "sql/executor/set_operation.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_select.h"
#include "sql/tree/count_readers.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/statement_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/refuse.h"

namespace vorlane {
namespace {

// Whether it hands its rows on as it makes them.
bool keeps_no_rows(const SelectBody& body) {
  if (const auto* compound = body.as<CompoundSelect>()) return only_appends(*compound);
  const auto* block = body.as<SelectStmt>();
  return block != nullptr && can_run_in_pieces(*block);
}

// Whether the names behind the entry's own can become those of its select list.
bool can_name_columns(const CteDefinition& cte) {
  if (cte.column_aliases.empty()) return true;
  const auto* block = cte.body.as<SelectStmt>();
  return block != nullptr && block->columns.size() == cte.column_aliases.size() && !has_wildcard(*block);
}

// A source of a block that runs once when the body does, and has this name. Null: there is none.
const FromItem* find_streaming_source(const SelectBody& body, std::string_view name) {
  check_stack();
  if (const auto* compound = body.as<CompoundSelect>()) {
    const FromItem* const left = find_streaming_source(compound->left, name);
    return left != nullptr ? left : find_streaming_source(compound->right, name);
  }
  const auto* block = body.as<SelectStmt>();
  if (block == nullptr) return nullptr;
  for (size_t number = 0; number <= block->joins.size(); ++number) {
    const FromItem& item = from_item(*block, number);
    if (names_source(item, name)) return &item;
    if (item.subquery && !item.is_lateral() && item.subquery->query.ctes.empty())
      if (const FromItem* inner = find_streaming_source(item.subquery->query.body, name)) return inner;
  }
  return nullptr;
}

// The one place that reads an entry, where the entry's query would give the same rows. Else null.
const FromItem* find_place_for(const SelectQuery& query, size_t entry) {
  const auto is_recursive = [&](const CteDefinition& cte) {
    return query.recursive && cte_references_self(cte);
  };
  const CteDefinition& cte = query.ctes[entry];
  if (!keeps_no_rows(cte.body) || !can_name_columns(cte) || is_recursive(cte)) return nullptr;
  const FromItem* place = find_streaming_source(query.body, cte.name);
  size_t readers = count_readers(query.body, cte.name);
  for (const CteDefinition& later : std::span(query.ctes).subspan(entry + 1)) {
    const bool hides_a_name =
        equals_ignore_case(later.name, cte.name) || count_readers(cte.body, later.name) > 0;
    if (hides_a_name || modifies_data(later.body)) return nullptr;
    readers += count_readers(later.body, cte.name);
    if (place == nullptr && !is_recursive(later)) place = find_streaming_source(later.body, cte.name);
  }
  return readers == 1 ? place : nullptr;
}

// Whether the block behind WITH reads the only entry and nothing else.
bool reads_only_entry(const SelectQuery& query) {
  const auto* block = query.body.as<SelectStmt>();
  return query.ctes.size() == 1 && !query.recursive && block != nullptr && block->joins.empty() &&
         names_source(block->from, query.ctes[0].name) && !any_child(*block, expr_has_subquery);
}

void derive(SelectQuery& query, size_t entry) {
  const bool is_only = reads_only_entry(query);
  auto& place = const_cast<FromItem&>(*find_place_for(query, entry));
  CteDefinition& cte = query.ctes[entry];
  for (size_t i = 0; i < cte.column_aliases.size(); ++i) {
    SelectColumn& column = cte.body.as<SelectStmt>()->columns[i];
    column = {SelectColumn::Expression, std::move(column.expr), cte.column_aliases[i]};
  }
  place.name = std::string(place.qualifier());
  place.subquery = make_box<DerivedTable>(SelectQuery{.body = std::move(cte.body)}, false, is_only);
  query.ctes.erase(query.ctes.begin() + static_cast<ptrdiff_t>(entry));
}

// Whether the entry changes data, or anybody reads it.
bool is_used(const SelectQuery& query, const CteDefinition& entry) {
  const auto reads = [&](const CteDefinition& cte) { return count_readers(cte.body, entry.name) > 0; };
  return modifies_data(entry.body) || count_readers(query.body, entry.name) > 0 ||
         std::ranges::any_of(query.ctes, reads);
}

Relation make_entry(const QueryContext& queries, const SelectQuery& query, const CteDefinition& entry) {
  if (query.recursive && cte_references_self(entry)) return execute_recursive_cte(queries, entry);
  Relation made = is_used(query, entry) ? run_body(queries, entry.body)
                                        : Relation(open_body(queries, entry.body)->columns);
  rename_columns(made, entry);
  return made;
}

}  // namespace

QueryContext execute_ctes(const QueryContext& queries, const SelectQuery& query) {
  const auto modifies = [](const CteDefinition& cte) { return modifies_data(cte.body); };
  if (query.recursive && std::ranges::any_of(query.ctes, modifies))
    refuse("Recursive self-references in data-modifying statements are not allowed");
  QueryContext inner = queries;
  for (const CteDefinition& cte : query.ctes) {
    poll_cancel(queries.cancel());
    inner.ctes.add(ascii_lower(cte.name), std::make_shared<const Relation>(make_entry(inner, query, cte)));
  }
  return inner;
}

std::optional<SelectQuery> derive_ctes(const SelectQuery& query) {
  // A chain of entries becomes as deep as it is long.
  constexpr size_t kMostEntries = 16;
  std::optional<SelectQuery> derived;
  const size_t count = query.ctes.size();
  for (size_t entry = count; entry-- > count - std::min(count, kMostEntries);) {
    if (find_place_for(derived ? *derived : query, entry) == nullptr) continue;
    if (!derived) derived = query;
    derive(*derived, entry);
  }
  return derived;
}

}  // namespace vorlane
