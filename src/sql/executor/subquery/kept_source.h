#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/join/join_index.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"

namespace vorlane {

// All columns of the table that a name in the block can mean. Nothing: all that it has.
std::optional<std::vector<ColumnPosition>> find_named_columns(const SelectStmt& subquery,
                                                              const TableSchema& table);

// The rows of a subquery's first source, read once for all its runs and hashed by what WHERE compares with
// the rows around it. The block then runs as any other, over those of them that can match.
class KeptSource {
 public:
  // Nothing is read yet. Null where keeping gains nothing, or the source is another one each time. The
  // context has the parameters of some run; it and the block outlive this.
  static std::unique_ptr<KeptSource> plan(const QueryContext& queries, const SelectStmt& subquery);

  // What a run does without kept rows.
  enum class Spares { WholeSource, Search };
  KeptSource(const QueryContext& queries, const SelectStmt& subquery, Spares spares);

  // After so many runs these have cost as much as reading will.
  uint64_t runs_to_pay() const;
  void read();

  // Chooses the rows for the present parameters. False: the run is better off without them.
  bool find_rows();
  RowStream& open() { return query_.open_next(); }

  // For who runs the block himself: the numbers of the rows that are chosen, but none if they are many.
  std::span<const uint32_t> find_few_rows();
  const ColumnRows& rows() const noexcept { return rows_; }

 private:
  Relation read_source() const;

  const QueryContext& around_;
  const SelectStmt& subquery_;
  const Spares spares_;
  const TablePtr table_;  // null: the source is no table

  ColumnRows rows_;
  std::optional<JoinIndex> index_;  // nothing when there are no keys, and all rows match

  std::shared_ptr<Relation> matching_;  // null until the source is read
  QueryContext queries_;                // has a name for them,
  SelectStmt over_matching_;            // which stands in the place of the source
  RepeatedQuery query_;
};

}  // namespace vorlane
