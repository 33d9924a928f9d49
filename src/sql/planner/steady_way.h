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
//   WHERE client = $1 ORDER BY day DESC, id DESC LIMIT 1
//
// So the second run plans it, and later ones only put their values in.
class SteadyWay {
 public:
  // Whether a WHERE only says what columns equal, so that there can be one.
  static bool may_serve(const WhereParts& where);
  // Its constants, as keys have them. Nothing where one of them might lead another way: it is not of the type
  // that its column has, or no key tells which rows equal it.
  static std::optional<Row> find_values(const WhereParts& where, const StatementContext& context);

  // The way of a read that was bound to such values. Null: only estimates tell whether it is the shortest.
  static std::unique_ptr<const SteadyWay> find(const BoundRead& bound, const WhereParts& where,
                                               const ColumnOrder& first_by);

  BoundRead follow(std::span<const Value> values) const;

 private:
  BoundRead read_;             // without keys
  std::vector<size_t> equal_;  // the numbers of the values with which these begin
  KeyRange rest_;              // what follows there in the only range
};

}  // namespace vorlane
