#include "sql/executor/write/referring_rows.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "sql/encoding/decode_plan.h"
#include "sql/encoding/row_key.h"
#include "sql/value/sql_error.h"
#include "txn/tree/cursor.h"

namespace vorlane {

bool ReferringRows::lose_parent(std::span<const Value> old_row, const Row* new_row) {
  const auto& [columns, collations, index] = referred();
  if (std::ranges::any_of(columns, [&](ColumnPosition column) { return old_row[column].is_null(); }))
    return false;
  if (new_row == nullptr) return true;
  if (std::ranges::all_of(columns, [&](ColumnPosition column) {
        return values_identical(old_row[column], (*new_row)[column]);
      }))
    return false;
  std::string old_key, new_key;
  encode_row_key_collated(old_row, columns, collations, old_key);
  encode_row_key_collated(*new_row, columns, collations, new_key);
  return old_key != new_key;
}

std::vector<std::string> ReferringRows::find(std::span<const Value> parent_row, size_t limit) {
  const std::vector<ColumnPosition>& columns = referred().columns;
  const ChildIndex& index = child_index();
  std::string searched_key;
  encode_row_key_collated(parent_row, columns, index.collations, searched_key);

  std::string referred_key;
  encode_row_key_collated(parent_row, columns, referred().collations, referred_key);

  std::vector<std::string> found;
  Cursor cursor(txn_, index.entries->tree.root);
  for (bool more = cursor.seek(searched_key); more && has_key_parts(cursor.key(), searched_key);
       more = cursor.next()) {
    const std::string_view child_key =
        index.unique ? cursor.value() : cursor.key().substr(searched_key.size());
    if (!index.is_exact && !refers(child_key, referred_key)) continue;
    found.emplace_back(child_key);
    if (found.size() == limit) break;
  }
  return found;
}

// The index takes more values for equal than the columns of the parent do: the row itself must tell.
bool ReferringRows::refers(std::string_view child_key, std::string_view referred_key) {
  std::string stored;
  if (!txn_.get(*child_index().rows, child_key, stored)) return false;
  const Row row = DecodePlan::of_whole_row(child_).decode_row(child_key, stored, context_);
  std::string key;
  encode_row_key_collated(row, key_.columns, referred().collations, key);
  return key == referred_key;
}

const ResolvedForeignKey& ReferringRows::referred() {
  if (!referred_) referred_ = resolve_referenced_columns(parent_, key_);
  return *referred_;
}

const ReferringRows::ChildIndex& ReferringRows::child_index() {
  if (child_index_) return *child_index_;
  const IndexDef* const index = find_child_index(child_, key_, referred().collations);
  if (index == nullptr || !index->is_current())
    throw SqlError(SqlError::ForeignKeyViolation,
                   fmt::format("no index backs the foreign key on '{}'", child_.name));
  ChildIndex opened{.entries = &txn_.open_table(index_tree_name(child_.name, index->name)),
                    .rows = &txn_.open_table(child_.name),
                    .collations = index->key_collations(),
                    .unique = index->unique};
  opened.is_exact = opened.collations == referred().collations;
  return child_index_.emplace(std::move(opened));
}

}  // namespace vorlane
