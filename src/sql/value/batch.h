#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "base/eager.h"
#include "sql/value/value.h"

namespace vorlane {

// The values of one column for some rows. They lie in one array, in a form that suits all of them; the next
// rows of the same column may come in another. It owns nothing.
struct Column {
  enum Form : uint8_t {
    Numbers,  // int64_t: INTEGER, BOOLEAN, DATE, TIME or TIMESTAMP, by `type`
    Reals,    // double
    Texts,    // std::string_view: TEXT. Only for the filter of a scan also BLOB or JSONB, by `type`
    Values,   // Value: any types, NULL among them
    Nulls,    // no array: all are NULL, as in a column that nobody reads
  };

  Form form = Nulls;
  ValueTag type = ValueTag::Null;  // of the first three forms
  const void* data = nullptr;
  // In the first three forms a bit for each row that is NULL; its place in the array has 0 or an empty text.
  // Null: there is none.
  const uint64_t* nulls = nullptr;

  const int64_t* numbers() const noexcept { return static_cast<const int64_t*>(data); }
  const double* reals() const noexcept { return static_cast<const double*>(data); }
  const std::string_view* texts() const noexcept { return static_cast<const std::string_view*>(data); }
  const Value* values() const noexcept { return static_cast<const Value*>(data); }

  bool is_null(size_t row) const noexcept {
    if (nulls != nullptr) return (nulls[row / 64] >> row % 64 & 1) != 0;
    return form >= Values && (form == Nulls || values()[row].is_null());
  }
  Value at(size_t row) const;

  // The column from this row on, which is a multiple of 64.
  Column from_row(size_t row) const noexcept;
};

// The form in which values of one type lie.
Column::Form form_of(ValueTag type) noexcept;

inline constexpr size_t kBatchSize = unless_eager(1024, 64);

// Some rows of a source, as columns. Its maker owns what they point to and uses it again for the next one:
// whoever keeps a value copies it.
struct Batch {
  size_t size = 0;  // of the arrays; at most kBatchSize
  std::vector<Column> columns;
  // The places that count, ascending. At others a number means nothing, and a text must not be read.
  std::vector<uint16_t> rows;

  // Sets the size, and lets all places count.
  void select_all(size_t count);

  // The values of one place, into a row that may be used again.
  void read_row(size_t row, Row& values) const;
};

// Takes batches, none of them without rows, and says whether it wants more. It may change `rows`.
using BatchSink = std::function<bool(Batch&)>;

// Hands the rows of a source to the sink that it gets, on the calling thread, until that wants no more. Where
// a row fails, those before it are handed on first, and it fails only if more are wanted. So a query reports
// the first error in the order of its rows, or none if LIMIT is reached before it, however they are cut up.
using BatchProducer = std::function<void(const BatchSink&)>;

}  // namespace vorlane
