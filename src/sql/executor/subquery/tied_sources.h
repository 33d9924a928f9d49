#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <vector>

#include "sql/tree/query.h"

namespace vorlane {

// Which sources of a block its conditions tie together. Those of the row around a subquery tie none:
//
//   (SELECT COUNT(*) FROM mark m JOIN school s ON s.id = c.school WHERE m.course = c.id)
//
// Here each source is a group of its own. The block outlives it.
class TiedSources {
 public:
  // Nothing: a name does not tell which source it reads.
  static std::optional<TiedSources> find(const SelectStmt& block);

  // A group has the number of one of its sources.
  size_t group_of(size_t source) const { return groups_[source]; }
  bool are_one_group() const { return std::ranges::count(groups_, groups_.front()) == std::ssize(groups_); }

  // The sources that a condition reads of the first ones. Nothing: that is not clear.
  static std::optional<std::vector<size_t>> read_by(const Expr& condition, const SelectStmt& block,
                                                    size_t visible);

 private:
  explicit TiedSources(size_t sources);
  bool tie(const std::optional<Expr>& conditions, const SelectStmt& block, size_t visible);

  std::vector<size_t> groups_;  // by source
};

// Takes out of a block over inner joins all that nothing ties to the group of its only column, and gives the
// block that counts the rows of that. Nothing: there is none, or that is not clear.
std::optional<SelectStmt> split_untied(SelectStmt& block);

}  // namespace vorlane
