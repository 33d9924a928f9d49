#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/join/join_index.h"
#include "sql/executor/packed_rows.h"
#include "sql/executor/query_context.h"
#include "sql/executor/select/from.h"
#include "sql/executor/subquery/outer_references.h"

namespace vorlane {

// Where a subquery runs again and again, each time with other values of the row around it. When no key or
// index helps to find the rows that it compares with these values, they are read once and kept here, and each
// run sees only those that can match.
class Rerun {
 public:
  // `subquery` is null where it is no single block; nothing is kept then. It is changed and, like the
  // references, must stay where it is.
  Rerun(const QueryContext& queries, SelectStmt* subquery, OuterReferences& references)
      : queries_(queries), subquery_(subquery), references_(references) {}

  // Prepares the subquery for a row and gives the context to run it in.
  QueryContext prepare(std::span<const Value> row);

 private:
  // The rows of the subquery's first source.
  struct KeyedRows {
    std::vector<SourceColumn> columns;
    PackedRows rows;
    std::vector<JoinKey> keys;  // the left side is what the references read
    std::optional<JoinIndex> index;
  };

  void keep_rows();
  bool reads_whole_source() const;
  bool depends_on_row(const DerivedTable& derived) const;
  std::vector<JoinKey> find_keys(const SourceRelation& source) const;
  uint32_t find_column(const Expr& expr, const SourceRelation& source, const ColumnScope& scope) const;

  const QueryContext& queries_;
  SelectStmt* subquery_;
  OuterReferences& references_;
  int runs_ = 0;
  std::unique_ptr<KeyedRows> kept_;  // null: each run reads the source itself
};

}  // namespace vorlane
