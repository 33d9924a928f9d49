#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/eval/column_scope.h"
#include "sql/planner/known_column.h"
#include "sql/tree/query.h"

namespace vorlane {

// The row around a subquery, as far as names in the subquery may mean it.
class OuterRow {
 public:
  // The row of one source, whose columns have bare names. The scope outlives it.
  OuterRow(const ColumnScope& columns, std::string_view qualifier, std::string_view name,
           std::vector<KnownColumn> known = {});

  // The row that a block's FROM makes. When it joins sources, their qualifiers stand in front of the columns'
  // names; a source that has no column there, because it is still to come, is passed over.
  OuterRow(const ColumnScope& columns, const SelectStmt& select, std::vector<KnownColumn> known = {});

  const ColumnScope& columns() const noexcept { return *columns_; }
  // What they are. Empty: nobody knows.
  std::span<const KnownColumn> known() const noexcept { return known_; }

  // The position that a name means, if any. Names are lower-case. Fails with `AmbiguousColumn`, and with
  // `ColumnNotFound` for a column that a source of the row lacks.
  std::optional<uint32_t> find(std::string_view name) const;
  std::optional<uint32_t> find_qualified(std::string_view qualifier, std::string_view name) const;

 private:
  // What may stand before the name of a column, and what stands there in the scope.
  struct Qualifier {
    std::string name;
    std::string in_scope;
  };

  const ColumnScope* columns_;
  std::vector<KnownColumn> known_;
  std::vector<Qualifier> qualifiers_;
};

// Whether a name has another source in front than this one, which may be in the row around its block. The
// scope of one table does not tell: its columns have bare names, and so it finds them behind any source.
bool is_of_other_source(const Expr& name, const FromItem& source) noexcept;

}  // namespace vorlane
