#pragma once

#include <optional>
#include <vector>

#include "sql/planner/access_path.h"
#include "sql/planner/column_order.h"

namespace vorlane {

class AccessPlanner;

// `plan_table_access` goes by the form of a WHERE, and its path says in which order the rows come. These are
// the paths that may be shorter than that `first` one, and whose rows can be given its order. Only counting
// tells whether they are. The WHERE fails for the same rows on all of them.

// Each row that satisfies the WHERE is on one of them at least. Of several the first one says what all of
// them have answered.
using PathUnion = std::vector<AccessPath>;

// Other trees that the conditions narrow, and for an OR the paths of its parts.
std::vector<PathUnion> find_other_paths(const AccessPlanner& planner, const AccessPath& first);
// Whether there can be other paths.
bool may_have_other_paths(const AccessPlanner& planner, const AccessPath& first);

// An index whose entries lie in the order that is wanted, or in that of its beginning.
struct OrderedPath {
  // How rows come that are equal in the ordering parts. From ByKey on, the last rows of a page may lie behind
  // its end.
  enum Ties : uint8_t {
    InOrder,
    Reversed,
    ByKey,  // in another order than that of their keys, in which they are wanted
    Mixed,
  };

  AccessPath path;
  size_t ordering_parts = 0;  // the leading values of an entry that give the order
  Ties ties = Mixed;
};

// `planner` is null where there is no WHERE.
std::optional<OrderedPath> find_ordered_path(const TableSchema& table, const AccessPlanner* planner,
                                             const AccessPath& first, const ColumnOrder& order);

}  // namespace vorlane
