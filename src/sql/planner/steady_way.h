#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/planner/table_read.h"

namespace vorlane {

// The way that a read takes whatever its parameters are. With an index on (client, day), each client's newest
// bill is found in the same way, and there is nothing to weigh:
//
//   WHERE client = $1 AND day < $2 ORDER BY day DESC, id DESC LIMIT 1
//
// So the second run plans it, and later ones only put their values in.
class SteadyWay {
 public:
  using Values = std::vector<KeyBound>;

  // Whether a WHERE only compares columns, so that there can be one.
  static bool may_serve(const WhereParts& where);
  // Its constants, as keys have them. Nothing where one of them might lead another way: it is not of the type
  // that its column has, or no key tells how rows compare with it.
  static std::optional<Values> find_values(const WhereParts& where, const StatementContext& context);

  // The way of a read that was bound to such values. Null: only estimates tell whether it is the shortest.
  static std::unique_ptr<const SteadyWay> find(const BoundRead& bound, const WhereParts& where,
                                               const Values& values, const ColumnOrder& first_by);

  BoundRead follow(const Values& values) const;

 private:
  BoundRead read_;                          // without keys
  std::vector<size_t> equal_;               // the numbers of the values with which these begin,
  std::vector<size_t> bounds_;              // and of those between which their next column lies
  ValueTag bounded_type_ = ValueTag::Null;  // of that column
  KeyRange rest_;                           // without bounds: what follows in the only range
};

}  // namespace vorlane
