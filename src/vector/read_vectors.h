#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ann/rows.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"
#include "vector/dictionary.h"
#include "vector/indexed_column.h"
#include "vector/segment.h"

namespace vorlane {

// Vectors of a column with the values of its filters: what an index is made of.
struct CodedRows {
  CodedRows(uint16_t dim, size_t filter_count) : rows(dim, filter_count), dictionaries(filter_count) {}

  // The rows from `first` on have come with the codes of other dictionaries, and get those of these.
  void recode(size_t first, std::span<const Dictionary> others);

  AnnRows rows;
  std::vector<Dictionary> dictionaries;  // for each filter, of key bytes under its collation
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
