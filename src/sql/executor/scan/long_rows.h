#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "page/leaf_node.h"
#include "sql/encoding/row_excerpt.h"
#include "sql/encoding/row_reader.h"
#include "txn/txn.h"

namespace vorlane {

// The rows of a run that lie in chains of pages, or are longer than the read budget allows. Whoever wants
// only what their excerpts have, finds it in their cells as if they were short. The others are fetched, each
// as far as it is wanted and no sooner, and so few at a time that it is no matter how long they are.
class LongRows {
 public:
  // The rows are read for their test, unless `split` is null, and then with the other plan. Where they are
  // read `in_order`, the budget is charged only as long as they are held.
  LongRows(Txn& txn, const SplitDecodePlan* split, const DecodePlan& rest, bool in_order) noexcept
      : txn_(txn), split_(split), rest_(rest), in_order_(in_order) {}
  ~LongRows();  // leaves nothing of the rows in memory that is free

  // For the cells of the next run. Those that have become whole rows are Inline from then on.
  void begin(std::span<LeafCell> cells);

  // How many of the cells from this one on may be in one batch.
  size_t count_together(size_t first) const;

  // Sees to it that the cells at these places behind the first one have what the plan reads. If one fails, it
  // and those behind it are left out, and its failure is returned.
  std::exception_ptr fetch(size_t first, std::vector<uint16_t>& places, const DecodePlan& plan);
  void fetch(size_t cell, const DecodePlan& plan);

  // Of a row that must be fetched; null when all cells have what is wanted.
  const RowExcerpt* find_excerpt() const noexcept { return rows_.empty() ? nullptr : &rows_.back().excerpt; }

  // What was fetched so far is no longer wanted.
  void release() noexcept;

  // What was read of long rows so far, excerpts included.
  uint64_t bytes_read() const noexcept { return bytes_read_; }

 private:
  struct LongRow {
    size_t cell;
    OverflowRef chain;
    bool may_keep_excerpt;
    RowExcerpt excerpt;
    std::string* bytes = nullptr;  // as far as it was fetched; null: not at all
  };

  bool has_all(const RowExcerpt& excerpt) const;
  void fetch(LongRow& row, const DecodePlan& plan);

  Txn& txn_;
  const SplitDecodePlan* const split_;
  const DecodePlan& rest_;
  const bool in_order_;
  std::span<LeafCell> cells_;
  std::vector<LongRow> rows_;  // ascending

  std::vector<size_t> held_;                          // which of them have bytes
  std::vector<std::unique_ptr<std::string>> memory_;  // for these, and used again
  uint64_t charged_ = 0, bytes_read_ = 0;

  // Of the run.
  std::string excerpts_;
  std::vector<size_t> ends_;
  std::vector<PageId> first_pages_;
  std::string new_excerpt_;  // scratch
};

// What it takes to fetch as much of a row as the plan reads, by the first rows of the table: nothing where
// they are short, or their excerpts have it.
uint64_t work_to_fetch(Txn& txn, const DecodePlan& plan);

}  // namespace vorlane
