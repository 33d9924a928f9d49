#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sql/planner/key_range.h"
#include "sql/schema/table_schema.h"
#include "sql/value/operators.h"

namespace vorlane {

// How a value in a key compares with a constant: Eq, Lt, Gt, LtEq or GtEq.
struct KeyBound {
  BinOp op = BinOp::Eq;
  Value value;
};

// The bound that finds by their keys exactly the values of a column for which the comparison is true. Nothing
// where the order of the keys cannot tell. A text is in the form of the column's collation.
std::optional<KeyBound> find_key_bound(const TableColumn& column, BinOp op, const Value& constant);

// Appends the keys that begin with `prefix` and go on with a value of this type that is within all bounds;
// none of them is an Eq.
void append_key_ranges(const std::string& prefix, ValueTag type, std::span<const KeyBound> bounds,
                       std::vector<KeyRange>& ranges);

}  // namespace vorlane
