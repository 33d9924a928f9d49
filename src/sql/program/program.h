#pragma once

#include "sql/executor/statement_plan.h"
#include "sql/program/kept_result.h"

namespace vorlane {

// What one run of a statement leaves to the next ones under the same definitions. Any thread may use it.
struct Program {
  const StatementPlan plan;
  KeptResult result = {};
  SnapshotPlace parts = {};  // its KeptParts
};

}  // namespace vorlane
