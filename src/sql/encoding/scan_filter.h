#pragma once

#include <optional>
#include <string_view>
#include <variant>

#include "sql/encoding/stored_column.h"
#include "sql/value/operators.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Arithmetic on the column before it is compared: `column + 1 > 5`, `5 > column - 1`.
struct ColumnOffset {
  BinOp op = BinOp::Add;
  Value operand;
  bool constant_first = false;  // the constant stands on the left of the comparison
};

struct ColumnComparison {
  BinOp op = BinOp::Eq;
  Value constant;
  std::optional<ColumnOffset> offset;
};

struct ColumnBetween {
  Value low;
  Value high;
  bool negated = false;
};

struct JsonbContainment {
  Value pattern;
};

// A condition on one column, tested on the stored bytes of a row before anything is decoded. Whoever makes it
// sees to it that this gives what the evaluator gives: constants have the column's type, or both are numbers,
// and the column compares bytewise.
struct ScanFilter {
  StoredColumn column;
  Value missing;  // what the column is in the rows that were written before it was added
  std::variant<ColumnComparison, ColumnBetween, JsonbContainment> condition;

  // Fails only with what the arithmetic of an offset fails with, and on bytes that nobody wrote.
  bool passes(std::string_view key, std::string_view row, const StatementContext& context) const;
};

}  // namespace vorlane
