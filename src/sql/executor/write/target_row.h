#pragma once

#include <optional>
#include <string>

#include "sql/value/value.h"

namespace vorlane {

// A stored row that a statement is going to change.
struct TargetRow {
  std::string key;                  // in the tree of its table
  Row old_row = {};                 // empty: RowMutation reads it when its turn has come
  std::optional<Row> new_row = {};  // nothing yet, or for good when the row is deleted

  const Row* new_row_or_null() const noexcept { return new_row ? &*new_row : nullptr; }
};

}  // namespace vorlane
