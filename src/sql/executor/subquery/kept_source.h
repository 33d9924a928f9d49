#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sql/executor/join/join_index.h"
#include "sql/executor/packed_rows.h"
#include "sql/executor/query_context.h"
#include "sql/executor/select/from.h"
#include "sql/executor/subquery/outer_references.h"

namespace vorlane {

// The rows of a subquery's first source, read once for all its runs. They are hashed by what WHERE compares
// with the row around the subquery.
class KeptSource {
 public:
  // Null where that gains nothing: keys or indexes serve each run, or the source is another one each time.
  // The references have the values of some row.
  static std::unique_ptr<KeptSource> make(const QueryContext& queries, const SelectStmt& subquery,
                                          const OuterReferences& references);

  KeptSource(SourceRelation source, std::vector<JoinKey> keys, const CancelFlag* cancel);
  KeptSource(const KeptSource&) = delete;
  KeptSource& operator=(const KeptSource&) = delete;

  // The numbers of the rows that can match what the references read, ascending. Good until the next call.
  std::span<const uint32_t> find(std::span<const Value> values) {
    return index_ ? index_->find(values) : all_;
  }
  std::span<const Value> operator[](uint32_t number) const noexcept { return rows_[number]; }

  const std::string qualifier;
  const std::vector<SourceColumn> columns;
  const ColumnScope scope;

 private:
  PackedRows rows_;
  const std::vector<JoinKey> keys_;  // the left side is what the references read
  std::optional<JoinIndex> index_;   // nothing when there are no keys,
  std::vector<uint32_t> all_;        // and then the numbers of all rows
};

}  // namespace vorlane
