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
  // For somebody who asks only whether it is NULL: the place gets TRUE for any value, which may stay unread.
  // Not for a column of the key.
  bool tests_null = false;
};

// Decodes some of the columns that a table stores, for rows that are older than a column its DEFAULT. Made
// once, before a loop over rows; any number of threads may read it. The table outlives it.
class ColumnDecoder {
 public:
  // Without VIRTUAL columns, which are not stored, and no column twice.
  ColumnDecoder(const TableSchema& table, std::span<const DecodeTarget> targets);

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

  // The slots of which only this is asked.
  struct NullTest {
    uint32_t slot, place;
  };
  std::span<const NullTest> null_tests() const noexcept { return null_tests_; }

 private:
  void decode_key(std::string_view key, std::span<Value> values) const;
  void decode_row(std::string_view row, std::span<Value> values, const StatementContext& context) const;
  void test_nulls(std::string_view row, std::span<Value> values, const StatementContext& context) const;
  Value missing_value(uint32_t slot, const StatementContext& context) const;

  const TableSchema* table_;
  const RowLayout* layout_;
  std::vector<uint32_t> key_places_;
  std::vector<uint32_t> slots_;
  std::vector<uint32_t> slot_places_;
  std::vector<NullTest> null_tests_;
};

}  // namespace vorlane
