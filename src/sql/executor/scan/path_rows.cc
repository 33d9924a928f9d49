#include "sql/executor/scan/path_rows.h"

#include <algorithm>

#include "sql/encoding/index_entry.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/postings.h"
#include "sql/encoding/row_layout.h"
#include "sql/executor/scan/posting_cursor.h"
#include "sql/schema/tree_names.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {

TreeInfo open_path_tree(Txn& txn, const TableSchema& table, const AccessPath& path) {
  if (path.index == nullptr) return txn.open_tree(table.name);
  return txn.open_tree(index_tree_name(table.name, path.index->name));
}

PathRows::PathRows(Txn& txn, const TableSchema& table, AccessPath path, ScanDirection direction)
    : txn_(txn),
      schema_(table),
      table_(txn.open_tree(table.name)),
      index_(path.index),
      direction_(direction),
      answer_where_(path.answers_where),
      is_covering_(path.is_covering) {
  switch (path.kind) {
    case AccessPath::PkLookup:
      if (path.ranges.size() > 1 && path.ranges.size() > table_.entries / kRowsPerLookup)
        read_whole_table();
      else
        for (KeyRange& range : path.ranges) keys_.push_back(std::move(range.begin));
      break;
    case AccessPath::IndexScan:
      entries_.emplace(txn, open_path_tree(txn, table, path).root, std::move(path.ranges), direction);
      source_ = Source::Index;
      if (path.keeps_key_order) sort_by_key();
      break;
    case AccessPath::InvertedScan:
      postings_ =
          std::make_unique<CommonPostings>(txn, open_path_tree(txn, table, path).root, path, direction);
      source_ = Source::Postings;
      break;
    case AccessPath::ListedRows:
      keys_ = std::move(path.row_keys);
      break;
    default:
      read_table(std::move(path.ranges));
  }
  if (direction == ScanDirection::Backward) std::ranges::reverse(keys_);
}

PathRows::~PathRows() = default;

void PathRows::read_table(std::vector<KeyRange> ranges) {
  entries_.emplace(txn_, table_.root, std::move(ranges), direction_);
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
  is_covering_ = false;
}

bool PathRows::look_up_next() {
  buffer_.clear();
  while (next_key()) {
    if (is_covering_ && is_surely_row()) return true;
    txn_.check();
    const std::optional<LeafCell> cell = find_cell(txn_, table_.root, key_);
    if (!cell) continue;
    cell_ = *cell;
    return true;
  }
  return false;
}

// What looks like a key with the separator in it may be the end of a longer term and the key behind that.
bool PathRows::is_surely_row() const noexcept {
  return source_ != Source::Postings || std::ranges::find(key_, kPostingSeparator) == key_.end();
}

std::string_view PathRows::found_row() {
  if (is_covering_) return row_of_entry();
  if (cell_.type == ValueType::Inline) {
    if (txn_.limits.budget != nullptr) txn_.limits.budget->test(cell_.value.size());
    return cell_.value;
  }
  if (buffer_.empty()) txn_.read_overflow(OverflowRef::decode(cell_.value), buffer_);
  return buffer_;
}

std::string_view PathRows::row_of_entry() {
  if (!buffer_.empty()) return buffer_;
  values_.resize(schema_.columns.size());
  if (source_ == Source::Index) decode_entry();
  RowLayout::of(schema_).encode(values_, buffer_);
  return buffer_;
}

void PathRows::decode_entry() {
  std::string_view entry = entries_->key();
  for (const IndexKey& key : index_->keys) {
    const auto* column = std::get_if<KeyColumn>(&key);
    if (column != nullptr && column->collation == Collation::Binary)
      values_[column->position] = decode_key_value(entry);
    else
      skip_key_value(entry);
  }
}

bool PathRows::next_key() {
  if (source_ == Source::Postings) {
    if (!postings_->next()) return false;
    key_ = postings_->row_key();
    return true;
  }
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
