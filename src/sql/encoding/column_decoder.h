#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "sql/encoding/row_layout.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// A column and the place in an output row where its value goes.
struct DecodeTarget {
  ColumnPosition column = 0;
  uint32_t place = 0;
};

// Decodes some of the columns that a table stores, for rows that are older than a column its DEFAULT. Made
// once, before a loop over rows; any number of threads may read it. The table outlives it.
class ColumnDecoder {
 public:
  // Without VIRTUAL columns, which are not stored, and no column twice. Of those in `null_tests`, which are
  // not in the key, only whether they are NULL is asked: else their places get any value, and they need not
  // be read.
  ColumnDecoder(const TableSchema& table, std::span<const DecodeTarget> targets,
                std::span<const DecodeTarget> null_tests = {});

  // Writes to every place of a target and to no other.
  void decode(std::string_view key, std::string_view row, std::span<Value> values,
              const StatementContext& context) const;

  // False: the key has all that it decodes.
  bool reads_row() const noexcept { return !slots_.empty() || !null_tests_.empty(); }
  // Whether the beginning of a row does.
  bool is_enough(std::string_view beginning) const { return StoredRow::has_slots(beginning, slots_); }

  // The places of the parts of the key, up to the last one that is wanted.
  static constexpr uint32_t kNowhere = UINT32_MAX;
  std::span<const uint32_t> key_places() const noexcept { return key_places_; }

  // The slots that are wanted, ascending, and the place of each.
  std::span<const uint32_t> slots() const noexcept { return slots_; }
  std::span<const uint32_t> slot_places() const noexcept { return slot_places_; }
  const RowLayout& layout() const noexcept { return *layout_; }
  std::span<const DecodeTarget> null_tests() const noexcept { return null_tests_; }

 private:
  void decode_key(std::string_view key, std::span<Value> values) const;
  void decode_row(std::string_view row, std::span<Value> values, const StatementContext& context) const;

  const TableSchema* table_;
  const RowLayout* layout_;
  std::vector<uint32_t> key_places_;
  std::vector<uint32_t> slots_;
  std::vector<uint32_t> slot_places_;
  std::vector<DecodeTarget> null_tests_;
};

}  // namespace vorlane
