#include "sql/executor/scan/long_rows.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <utility>

#include "base/eager.h"
#include "base/storage_error.h"
#include "buffer/excerpt_cache.h"
#include "sql/planner/costs.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

// Bytes.
constexpr uint64_t kMostFetchedTogether = unless_eager(256 * 1024, 1024);

// So many rows tell how long all are.
constexpr size_t kSampledRows = 32;

void wipe(std::string& text) noexcept {
  OPENSSL_cleanse(text.data(), text.size());
  text.clear();
}

}  // namespace

LongRows::~LongRows() {
  release();
  wipe(excerpts_);
  wipe(new_excerpt_);
  for (const auto& bytes : memory_) OPENSSL_cleanse(bytes->data(), bytes->capacity());
}

void LongRows::begin(std::span<LeafCell> cells) {
  cells_ = cells;
  rows_.clear();
  first_pages_.clear();
  for (size_t i = 0; i < cells.size(); ++i) {
    if (cells[i].type == ValueType::Inline) [[likely]]
      continue;
    const OverflowRef chain = OverflowRef::decode(cells[i].value);
    rows_.push_back({i, chain, true});
    first_pages_.push_back(chain.first_page);
  }
  if (rows_.empty() || txn_.limits.budget != nullptr) return;

  wipe(excerpts_);
  excerpts_.reserve(rows_.size() * ExcerptCache::kLongest);  // no copy stays behind as it grows
  ends_.clear();
  txn_.copy_excerpts(first_pages_, excerpts_, ends_);
  bytes_read_ += excerpts_.size();
  size_t begin = 0, left = 0;
  for (size_t i = 0; i < rows_.size(); begin = ends_[i++]) {
    LongRow& row = rows_[i];
    row.excerpt = RowExcerpt(std::string_view(excerpts_).substr(begin, ends_[i] - begin));
    row.may_keep_excerpt = first_pages_[i] != 0;
    if (has_all(row.excerpt))
      cells[row.cell] = {cells[row.cell].key, ValueType::Inline, row.excerpt.row()};
    else
      rows_[left++] = row;
  }
  rows_.resize(left);
}

bool LongRows::has_all(const RowExcerpt& excerpt) const {
  return excerpt.has(rest_.stored().slots()) &&
         (split_ == nullptr || excerpt.has(split_->tested.stored().slots()));
}

size_t LongRows::count_together(size_t first) const {
  const std::span<const LeafCell> cells = cells_.subspan(first);
  size_t count = cells.size();
  if (const ReadBudget* budget = txn_.limits.budget.get()) {
    const uint64_t longest = std::min(budget->remaining(), budget->max_value());
    const auto alone = std::ranges::find_if(cells, [&](const LeafCell& cell) {
      return cell.type != ValueType::Inline || cell.value.size() > longest;
    });
    count = alone - cells.begin();
  } else {
    uint64_t bytes = 0;
    for (auto row = std::ranges::lower_bound(rows_, first, {}, &LongRow::cell); row != rows_.end(); ++row) {
      bytes += row->chain.length;
      if (bytes <= kMostFetchedTogether) continue;
      count = row->cell - first;
      break;
    }
  }
  return std::max<size_t>(count, 1);
}

std::exception_ptr LongRows::fetch(size_t first, std::vector<uint16_t>& places, const DecodePlan& plan) {
  if (rows_.empty() && txn_.limits.budget == nullptr) [[likely]]
    return nullptr;
  for (size_t i = 0; i < places.size(); ++i) {
    try {
      fetch(first + places[i], plan);
    } catch (const StorageError&) {
      places.resize(i);
      return std::current_exception();
    }
  }
  return nullptr;
}

void LongRows::fetch(size_t cell, const DecodePlan& plan) {
  if (cells_[cell].type != ValueType::Inline)
    fetch(*std::ranges::lower_bound(rows_, cell, {}, &LongRow::cell), plan);
  else if (txn_.limits.budget != nullptr)
    txn_.limits.budget->test(cells_[cell].value.size());
}

void LongRows::fetch(LongRow& row, const DecodePlan& plan) {
  LeafCell& cell = cells_[row.cell];
  const bool is_new = row.bytes == nullptr;
  if (is_new) {
    if (row.excerpt.has(plan.stored().slots())) {
      cell.value = row.excerpt.row();
      return;
    }
    if (held_.size() == memory_.size()) memory_.push_back(std::make_unique<std::string>());
    row.bytes = memory_[held_.size()].get();
    held_.push_back(&row - rows_.data());
  }
  const size_t known = row.bytes->size();
  txn_.extend_overflow(row.chain, *row.bytes, plan.is_enough());
  bytes_read_ += row.bytes->size() - known;
  cell.value = *row.bytes;
  if (is_new && in_order_ && txn_.limits.budget != nullptr) charged_ += row.chain.length;
  if (!row.may_keep_excerpt || row.bytes->size() <= row.excerpt.seen()) return;
  RowExcerpt::write(*row.bytes, new_excerpt_);
  txn_.keep_excerpt(row.chain.first_page, new_excerpt_);
}

void LongRows::release() noexcept {
  if (charged_ != 0 && txn_.limits.budget != nullptr) txn_.limits.budget->give_back(charged_);
  charged_ = 0;
  for (const size_t row : held_) std::exchange(rows_[row].bytes, nullptr)->clear();
  held_.clear();
}

uint64_t work_to_fetch(Txn& txn, const DecodePlan& plan) {
  if (!plan.reads_row()) return 0;
  const Page& leaf = find_leaf(txn, txn.open_tree(plan.table().name).root, "", [](const Page&, size_t) {});
  const size_t rows = std::min(leaf.num_cells(), kSampledRows);
  size_t long_rows = 0;
  LeafCell long_row;
  for (size_t slot = 0; slot < rows; ++slot)
    if (const LeafCell cell = leaf_node::cell_at(leaf, slot); cell.type == ValueType::Overflow) {
      long_row = cell;
      ++long_rows;
    }
  const uint64_t work = long_rows * kRowsPerLongRow / std::max<size_t>(rows, 1);
  // An excerpt that has what is read takes the place of the reference.
  if (work != 0) LongRows(txn, nullptr, plan, false).begin({&long_row, 1});
  return long_row.type == ValueType::Overflow ? work : 0;
}

}  // namespace vorlane
