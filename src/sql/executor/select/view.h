#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/executor/select/source_name.h"
#include "sql/tree/query.h"

namespace vorlane {

// What the view is defined as. Its text is read when somebody asks for it first.
const SelectQuery& parsed_query(const ViewDef& view);

// Where the query of a view runs: it sees neither what WITH has defined around the place that names the view,
// nor OLD and NEW of a trigger, nor a TEMP table in the place of a permanent one.
class ViewContext {
 public:
  explicit ViewContext(const QueryContext& outside);
  ViewContext(const ViewContext&) = delete;
  ViewContext& operator=(const ViewContext&) = delete;

  const QueryContext& queries() const noexcept { return queries_; }
  // Whether more views stand around it than may.
  bool is_too_deep() const noexcept;
  // Fails with `CircularViewReference` if so. Where views join views, their number may double on each level,
  // so this also sees a cancellation.
  void check_depth(const ViewDef& view) const;

 private:
  const StoredTextCatalog catalog_;
  StatementContext context_;
  const QueryContext queries_;
};

// The rows of a view, with the names that it gives to its columns. Views may read views, up to 32 deep.
// Columns that the reader does not name may be NULL.
StreamPtr open_view(const QueryContext& queries, const ViewDef& view, const SelectStmt& reader);

}  // namespace vorlane
