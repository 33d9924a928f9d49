#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ann/rows.h"
#include "base/hash.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"
#include "vector/indexed_column.h"
#include "vector/segment.h"

namespace vorlane {

// Numbers the values of one filter column in the order in which they come. A value is its key bytes under the
// collation of the column.
class Dictionary {
 public:
  uint32_t code_of(std::string_view value);  // a new one for a new value
  std::optional<uint32_t> find(std::string_view value) const;

  const std::vector<std::string>& values() const noexcept { return values_; }  // by their codes
  size_t memory_size() const noexcept { return memory_size_; }

 private:
  std::vector<std::string> values_;
  tsl::robin_map<std::string, uint32_t, BytesHash, std::equal_to<>> codes_;
  size_t memory_size_ = 0;
};

// Vectors of a column with the values of its filters: what an index is made of.
struct CodedRows {
  CodedRows(uint16_t dim, size_t filter_count) : rows(dim, filter_count), dictionaries(filter_count) {}

  // The rows from `first` on have come with the codes of other dictionaries, and get those of these.
  void recode(size_t first, std::span<const Dictionary> others);

  AnnRows rows;
  std::vector<Dictionary> dictionaries;
};

// What some rows of a table hold in an indexed column. All ids ascend.
struct RowVectors {
  explicit RowVectors(const IndexedColumn& column) : vectors(column.dim(), column.filters.size()) {}

  CodedRows vectors;
  std::vector<int64_t> without_vector;
  std::vector<int64_t> unfit;  // their vectors have values that no index takes, and are not among the others
};

// All rows, on all cores.
RowVectors read_all_vectors(Txn& txn, const IndexedColumn& column, const StatementContext& context);

// Those of these rows, which ascend, that the table has.
RowVectors read_vectors_of_rows(Txn& txn, const IndexedColumn& column, std::span<const int64_t> ids,
                                const StatementContext& context);

// A digest of the column and its filters in all rows. Fails with `FennoxError` for a vector that is unfit.
SegmentDigest fingerprint_column(Txn& txn, const IndexedColumn& column, const StatementContext& context);

}  // namespace vorlane
