#pragma once

#include <functional>

#include "sql/executor/ddl/ddl_context.h"

namespace vorlane {

// What is left of a statement with CONCURRENTLY when its long part is done on a snapshot. It runs in a write
// transaction that begins later, and sees for itself whether what it brings is still good. The statement
// outlives it; the snapshot need not.
using LastStep = std::function<void(const DdlContext&)>;

}  // namespace vorlane
