#pragma once

#include <functional>

#include "sql/executor/outcome.h"

namespace vorlane {

// A statement that changes rows, with its names resolved and its table opened, for the body of a trigger:
// each call runs it for what OLD and NEW are by then. The statement and its QueryContext outlive it.
using PreparedChange = std::function<Outcome()>;

}  // namespace vorlane
