#include "sql/executor/scan/path_rows.h"

#include <algorithm>

#include "base/eager.h"
#include "base/sort.h"
#include "sql/encoding/index_entry.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/postings.h"
#include "sql/encoding/row_layout.h"
#include "sql/executor/scan/posted_rows.h"
#include "sql/planner/costs.h"
#include "sql/schema/tree_names.h"
#include "txn/estimate.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

// What fewer keys cost, nobody notices.
constexpr size_t kFewKeys = unless_eager(1000, 2);

}  // namespace

std::string_view read_stored_row(Txn& txn, const LeafCell& cell, const IsEnough& is_enough,
                                 std::string& buffer) {
  if (cell.type == ValueType::Inline) {
    if (txn.limits.budget != nullptr) txn.limits.budget->test(cell.value.size());
    return cell.value;
  }
  txn.extend_overflow(OverflowRef::decode(cell.value), buffer, is_enough);
  return buffer;
}

TreeInfo open_path_tree(Txn& txn, const TableSchema& table, const AccessPath& path) {
  if (path.index == nullptr) return txn.open_tree(table.name);
  return txn.open_tree(index_tree_name(table.name, path.index->name));
}

uint64_t estimate_entries(Txn& txn, const TreeInfo& tree, std::span<const KeyRange> ranges) {
  constexpr size_t kMostSamples = unless_eager(8, 2);
  const auto sample = [&](std::span<const KeyRange> some) {
    const size_t samples = std::min(some.size(), kMostSamples);
    uint64_t entries = 0;
    for (size_t i = 0; i < samples; ++i) {
      const KeyRange& range = some[i * some.size() / samples];
      entries += estimate_entries(txn, tree, range.begin, range.end);
    }
    return samples == 0 ? 0 : entries * some.size() / samples;
  };
  // One of them may have most of the entries. So the half between whose ends more lie is halved again.
  uint64_t entries = 0;
  while (ranges.size() > kMostSamples) {
    const KeyRange& middle = ranges[ranges.size() / 2];
    const uint64_t below = estimate_entries(txn, tree, ranges.front().begin, middle.begin);
    const uint64_t above = estimate_entries(txn, tree, middle.begin, ranges.back().end);
    const auto lower = ranges.first(ranges.size() / 2), upper = ranges.subspan(ranges.size() / 2);
    entries += std::min(sample(below < above ? lower : upper), std::min(below, above));
    ranges = below < above ? upper : lower;
  }
  return std::min(entries + sample(ranges), tree.entries);
}

PathRows::PathRows(Txn& txn, const TableSchema& table, AccessPath path, ScanDirection direction)
    : txn_(txn),
      schema_(table),
      table_(txn.open_tree(table.name)),
      index_(path.index),
      direction_(direction),
      lies_like_table_(path.known_key_columns == 0 && follows_key_order(path, table)),
      answered_(std::move(path.answered)),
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
      if (path.inverted_index != nullptr)
        searched_terms_ = std::make_unique<PostedTerms>(
            txn, txn.open_tree(index_tree_name(table.name, path.inverted_index->name)),
            std::move(path.terms));
      if (path.keeps_key_order) sort_by_key();
      break;
    case AccessPath::InvertedScan:
      postings_ = std::make_unique<PostedRows>(txn, open_path_tree(txn, table, path), std::move(path.terms),
                                               std::move(path.ranges), direction);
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
  answered_ = {};
}

// Gives up for the table itself when the index leads to too many of its rows, at best before it has read
// them.
void PathRows::sort_by_key() {
  const uint64_t most = table_.entries / kRowsPerLookup;
  while (next_key()) {
    keys_.emplace_back(key_);
    // In the table their texts would have to be searched.
    if (searched_terms_ != nullptr && !answered_.is_nothing()) continue;
    if (keys_.size() > most || (keys_.size() == kFewKeys && kFewKeys + estimate_rest() > most))
      return read_whole_table();
  }
  stable_sort_by_moving(keys_, std::less(), txn_.limits.cancel.get());
  source_ = Source::Keys;
  is_covering_ = false;
}

std::vector<KeyRange> PathRows::rest_of_table() {
  if (source_ == Source::Table) return entries_->rest();
  if (source_ != Source::Index || !lies_like_table_ || is_covering_ || searched_terms_ != nullptr ||
      direction_ == ScanDirection::Backward || estimate_rest() < table_.entries / kRowsPerLookup)
    return {};
  return {{std::string(key_) + '\0', ""}};
}

uint64_t PathRows::estimate_rest() {
  const TreeInfo index = txn_.open_tree(index_tree_name(schema_.name, index_->name));
  return estimate_entries(txn_, index, entries_->rest());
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

std::string_view PathRows::row(const IsEnough& is_enough) {
  if (source_ == Source::Table) return entries_->value(is_enough);
  return is_covering_ ? row_of_entry() : read_stored_row(txn_, cell_, is_enough, buffer_);
}

void PathRows::read_run(RowRun& run, size_t wanted) {
  const size_t count = std::min(std::max(wanted, count_rows_ahead()), kBatchSize);
  const uint64_t entries_left = entries_left_;
  if (source_ == Source::Table)
    read_table_run(run, count);
  else
    look_up_run(run, count);
  rows_read_ += source_ == Source::Index ? entries_left - entries_left_ : run.size();
}

// What is read in vain stays in proportion to what was not. The visits of postings cannot be taken back.
size_t PathRows::count_rows_ahead() const noexcept {
  if (source_ == Source::Postings || rows_read_ == 0) return 0;
  return source_ == Source::Table ? std::max(rows_read_, kRowsPerLookup) : rows_read_ / 2;
}

void PathRows::read_table_run(RowRun& run, size_t count) {
  const Cursor& cursor = entries_->cursor();
  while (run.size() < count && entries_->next()) {
    run.hold(cursor.leaf());
    run.add(cursor.cell(), cursor.visited());
    const size_t most = std::min(count - run.size(), cursor.leaf()->num_cells());
    run.add_following(entries_->take_following(run.room(most)));
  }
}

// The transaction keeps the pages in which it has looked something up.
void PathRows::look_up_run(RowRun& run, size_t count) {
  while (run.size() < count && look_up_next()) {
    if (is_covering_)
      cell_ = {run.keep(key_), ValueType::Inline, makes_rows_ ? run.keep(row_of_entry()) : ""};
    run.add(cell_, visited());
  }
  if (!is_covering_) txn_.limits.visits.add_look_ups(run.size());
}

void PathRows::forget_visits_behind(const RowRun& run, size_t row) noexcept {
  if (entries_) entries_->cursor().set_visited(run.visited_up_to(row));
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

void PathRows::take_keys(RowKeys& keys) {
  while (source_ == Source::Table ? next() : next_key()) keys.emplace_back(key_);
}

bool PathRows::next_key() {
  if (source_ == Source::Postings) {
    if (!postings_->next()) return false;
    key_ = postings_->row_key();
    return true;
  }
  if (source_ == Source::Index) return next_entry();
  if (next_key_ == keys_.size()) return false;
  key_ = keys_[next_key_++];
  return true;
}

bool PathRows::next_entry() {
  while (entries_left_ > 0 && entries_->next()) {
    --entries_left_;
    key_ = index_entry_row_key(*index_, entries_->key(), entries_->value());
    if (searched_terms_ == nullptr || searched_terms_->satisfy(key_)) return true;
  }
  return false;
}

}  // namespace vorlane
