#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "base/large_vector.h"
#include "sql/value/collation.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// The value that stands for all that are equal to it under a collation: texts are folded, and intervals of
// the same length become one, also inside arrays.
Value collation_key_value(Collation collation, const Value& value);

// Gives keys the numbers 0, 1, 2, ... in the order in which they come first, and keeps the first of each.
// GROUP BY, DISTINCT, UNION, IN and joins all ask for each of a million rows whether its key has come before:
//
//   GROUP BY city         Lyon  Paris  Lyon  Rome  Paris
//   add() gives              0      1     0     2      1
//   new_rows() gives         0      1            3
//
// Whoever counts then keeps an array of three counts and never looks at a city again.
//
// A key is the values of a row in the first columns of a batch, one for each collation. NULL equals NULL, and
// 1 equals 1.0; nothing else is converted. While nobody adds, any number of threads may find.
class KeyTable {
 public:
  enum class Nan : uint8_t {
    EqualsNothing,  // as for DISTINCT and the set operations: each is a new key, and none is found
    EqualsItsSign,  // as for groups
  };
  // Whether 1 and 1.0 are added as one key. For IN they are two, since a date equals 1 and never 1.0; who
  // looks for either finds one of them.
  enum class Types : uint8_t { Meet, StayApart };

  KeyTable(std::vector<Collation> collations, Nan nan, Types types = Types::Meet);

  // The number of the key for each entry of `batch.rows`. Good until the next call. After `Interrupted` the
  // table is only destroyed or cleared.
  std::span<const uint32_t> add(const Batch& batch, const CancelFlag* cancel);
  // The places of that batch whose keys were new, ascending like their numbers.
  std::span<const uint16_t> new_rows() const noexcept { return new_.rows; }

  // The same without adding any: kNoRow for a key that is not there.
  void find(const Batch& batch, std::vector<uint32_t>& numbers) const;
  // In a table of one column.
  bool contains(const Value& key) const;

  size_t size() const noexcept { return keys_.size(); }
  size_t bytes() const noexcept;
  const ColumnRows& keys() const noexcept { return keys_; }  // by number

  // Both leave it empty.
  ColumnRows take_keys();
  void clear() noexcept;

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = kNoRow;
  };
  class Comparer;

  bool has_room_for(const Batch& batch) const noexcept;
  bool index_by_offset(const Batch& batch, const CancelFlag* cancel);
  void index_by_hash(size_t count, const CancelFlag* cancel);
  void place(Slot slot) noexcept;
  size_t home_of(uint32_t hash) const noexcept { return uint64_t{hash} * slots_.size() >> 32; }
  void hash_rows(const Batch& batch, std::vector<uint32_t>& hashes) const;

  void add_by_offset(const Batch& batch);
  void add_by_hash(const Batch& batch);
  uint32_t find_by_offset(const Column& column, size_t row) const noexcept;
  void find_by_hash(const Batch& batch, std::vector<uint32_t>& numbers) const;

  std::vector<Collation> collations_;
  Nan nan_;
  Types types_;
  ColumnRows keys_;

  // Two indexes lead from a key to its number. One is in use, and the other is empty.
  //
  // Mostly keys are the ids of some table: 20,000 customers in a million orders. An array with a place for
  // each id between the lowest and the highest finds them without a hash or a comparison. It serves a single
  // column of whole numbers that lie close together; that of NULL stands at the end. When a key comes that
  // does not suit it, all go over into the other index.
  LargeVector<uint32_t> by_offset_;  // one more than the number: 0 is no key
  int64_t lowest_ = 0;
  ValueTag type_ = ValueTag::Null;
  // Everything else goes by its hash. A key stands in the first free slot from the home of its hash on, and a
  // third of the slots or more stay free. Their count is a power of two.
  LargeVector<Slot> slots_;

  // Of the batch that was added last.
  std::vector<uint32_t> numbers_;
  Batch new_;
};

// A step between a producer and its sink that lets the first of equal rows pass, as DISTINCT and UNION
// understand them. Columns behind those that have a collation do not count.
class DistinctFilter {
 public:
  DistinctFilter(std::vector<Collation> collations, const CancelFlag* cancel)
      : seen_(std::move(collations), KeyTable::Nan::EqualsNothing), cancel_(cancel) {}

  // Whether the sink wants more.
  bool pass(Batch& batch, const BatchSink& sink) {
    seen_.add(batch, cancel_);
    batch.rows.assign(seen_.new_rows().begin(), seen_.new_rows().end());
    return batch.rows.empty() || sink(batch);
  }

 private:
  KeyTable seen_;
  const CancelFlag* cancel_;
};

}  // namespace vorlane
