#include "sql/executor/scan/path_rows.h"

#include <algorithm>

#include "sql/encoding/index_entry.h"
#include "sql/executor/scan/posting_lists.h"
#include "sql/schema/tree_names.h"

namespace vorlane {
PathRows::PathRows(Txn& txn, const TableSchema& table, AccessPath path)
    : txn_(txn), table_(txn.open_tree(table.name)), index_(path.index), answer_where_(path.answers_where) {
  switch (path.kind) {
    case AccessPath::PkLookup:
      if (path.ranges.size() > 1 && path.ranges.size() > table_.entries / kRowsPerLookup) {
        read_whole_table();
        return;
      }
      for (KeyRange& range : path.ranges) keys_.push_back(std::move(range.begin));
      return;
    case AccessPath::IndexScan:
      entries_.emplace(txn, txn.open_tree(index_tree_name(table.name, index_->name)).root,
                       std::move(path.ranges));
      source_ = Source::Index;
      if (path.keeps_key_order) sort_by_key();
      return;
    case AccessPath::InvertedScan:
      keys_ = find_common_rows(txn, txn.open_tree(index_tree_name(table.name, index_->name)), path.terms);
      return;
    default:
      read_table(std::move(path.ranges));
  }
}

void PathRows::read_table(std::vector<KeyRange> ranges) {
  entries_.emplace(txn_, table_.root, std::move(ranges));
  source_ = Source::Table;
}

void PathRows::read_whole_table() {
  read_table({{}});
  answer_where_ = false;
}

// Gives up for the table itself when the index leads to too many of its rows.
void PathRows::sort_by_key() {
  while (next_key()) {
    keys_.emplace_back(key_);
    if (keys_.size() > table_.entries / kRowsPerLookup) return read_whole_table();
  }
  std::ranges::sort(keys_);
  source_ = Source::Keys;
}

bool PathRows::next() {
  if (source_ == Source::Table) {
    if (!entries_->next()) return false;
    key_ = entries_->key();
    row_ = entries_->value();
    return true;
  }
  while (next_key()) {
    if (!txn_.get(table_, key_, buffer_)) continue;
    row_ = buffer_;
    return true;
  }
  return false;
}

bool PathRows::next_key() {
  if (source_ == Source::Index) {
    if (!entries_->next()) return false;
    key_ = index_entry_row_key(*index_, entries_->key(), entries_->value());
    return true;
  }
  if (next_key_ == keys_.size()) return false;
  key_ = keys_[next_key_++];
  return true;
}

}  // namespace vorlane
