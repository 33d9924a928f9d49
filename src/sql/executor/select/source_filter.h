#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "sql/eval/bind_names.h"
#include "sql/planner/join_plan.h"
#include "sql/value/batch.h"

namespace vorlane {

struct PreparedSelect;

// What a join may leave out of one of its sources, since the WHERE behind it reads nothing else:
//
//   FROM vote v JOIN member m ON m.id = v.member WHERE (SELECT COUNT(*) FROM vote WHERE member = m.id) > 99
//
// So 2,000 members are tested instead of 200,000 votes, and only the votes of those that pass are joined. The
// block tests the joined rows as ever.
struct SourceFilter {
  uint32_t source;
  std::function<void(Batch& batch)> leave_out_rows;  // the batch is as wide as the source
};

// The only source that a WHERE with slots reads. Nothing where leaving out its rows before the joins could
// hide a failure, or make another result.
std::optional<uint32_t> find_filtered_source(const PreparedSelect& prepared, const JoinPlan& plan,
                                             SuppliedRows supplied);

}  // namespace vorlane
