#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "sql/value/statement_context.h"
#include "vector/indexed_column.h"
#include "vector/reports.h"
#include "vector/row_changes.h"

namespace vorlane {

class ColumnIndex;
class DatabaseCore;
struct SchemaObjects;

// Keeps the vectors of indexed columns in memory while the database is open.
//
// The tree of a vector index is empty, so a search needs all vectors of the column. To read a million rows
// takes seconds, to measure them milliseconds. And while somebody writes, others still see an older state:
//
//   a search in state A             reads 1,000,000 rows, and its index is kept
//   a commit changes rows 7 and 9   and leaves a link: A and B differ in these two
//   a search in state B             reads 2 rows, shares the others with A, and is kept instead
//   another search in state A       follows the link back and reads 2 rows, for itself alone
//
// An index describes one committed state and never changes. Only links lead to another state: where one is
// missing, the column is read anew. So what nobody has announced costs time, but never gives a wrong row.
//
// Any thread may call it.
class ColumnVectors {
 public:
  static ColumnVectors& of(DatabaseCore& database);
  explicit ColumnVectors(DatabaseCore* database) noexcept : database_(*database) {}

  // The column as a transaction on a committed state sees it. That costs nothing, or the rows that differ
  // from what is kept, or the stored segment, or the whole column: then others wait for the same reading.
  std::shared_ptr<const ColumnIndex> find(Txn& txn, const IndexedColumn& column,
                                          const StatementContext& context);

  // Null unless this very state is kept.
  std::shared_ptr<const ColumnIndex> peek(const IndexedColumn& column, TreeState state);

  // For an index of this state that the commit of this generation has stored.
  void keep_stored(const IndexedColumn& column, TreeState state, uint64_t generation,
                   std::shared_ptr<const ColumnIndex> index);

  // Links the states before and after, so that no reader comes between the commit and its link, and lets go
  // of the indexes that the transaction leaves no more of.
  void prepare_commit(WriteTxn& txn, const SchemaObjects& objects);

  // Nothing from each commit that does more than append rows until the next find(), as if the index had gone.
  std::optional<AnnCacheStatus> status(const IndexedColumn& column);

 private:
  struct Version;
  struct Column;
  using ColumnPtr = std::shared_ptr<Column>;

  struct Table {
    std::vector<ColumnPtr> columns;  // at least one
    RowLinks links;
  };

  ColumnPtr find_column(const IndexedColumn& column);
  ColumnPtr open_column(const IndexedColumn& column);
  std::shared_ptr<const ColumnIndex> follow_links(Column& kept, Txn& txn, const IndexedColumn& column,
                                                  const StatementContext& context);
  std::shared_ptr<const ColumnIndex> read(Column& kept, Txn& txn, const IndexedColumn& column,
                                          const StatementContext& context);
  void publish(Column& kept, Version version, std::optional<AnnCacheStatus> source);
  void renew_report(Column& kept, const Version& version, const std::string& table);
  std::vector<std::string> table_names();
  void forget_dropped(const std::string& name, const SchemaObjects& objects);
  void add_link(const std::string& name, RowLink link);

  DatabaseCore& database_;
  std::mutex mutex_;                     // for a look-up; also guards the reports of the columns
  std::map<std::string, Table> tables_;  // by their stored names
};

}  // namespace vorlane
