#include "sql/encoding/scan_filter.h"

#include "sql/eval/operators.h"
#include "sql/json/contains.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The conditions are tested on a value that is not NULL and comes in one of two forms: as a cell of the row,
// or decoded, from the key or from a default.

Value decoded(const SlotContent& cell) { return cell.decode(); }
const Value& decoded(const Value& value) { return value; }

std::string_view bytes_of(const SlotContent& cell) { return cell.payload(); }
std::string_view bytes_of(const Value& value) { return value.as_bytes(); }

bool compares(const Value& value, BinOp op, const Value& constant) {
  return comparison_holds(value, op, constant);
}

// Numbers and texts are compared where they lie. Of the others, only arrays and vectors cost an allocation.
bool compares(const SlotContent& cell, BinOp op, const Value& constant) {
  if (cell.tag == stored_tag(constant.tag())) {
    switch (cell.tag) {
      case StoredTag::Integer:
        if (cell.size != sizeof(int64_t)) break;
        return ordering_satisfies(op, load_le<int64_t>(cell.payload().data()) <=> constant.as_integer());
      case StoredTag::Text:
      case StoredTag::Json:
        return ordering_satisfies(op, cell.payload() <=> constant.as_text().view());
      case StoredTag::Blob:
      case StoredTag::Jsonb:
      case StoredTag::TsVector:
      case StoredTag::TsQuery:
        return ordering_satisfies(op, cell.payload() <=> constant.as_bytes());
      default:
        break;
    }
  }
  return comparison_holds(decoded(cell), op, constant);
}

bool compares_after_offset(const Value& value, const ColumnComparison& comparison,
                           const StatementContext& context) {
  const ColumnOffset& offset = *comparison.offset;
  const Value moved = eval_binary_op(value, offset.op, offset.operand, context);
  const Value& left = offset.constant_first ? comparison.constant : moved;
  const Value& right = offset.constant_first ? moved : comparison.constant;
  return is_true(eval_binary_op(left, comparison.op, right, context));
}

template <class Stored>
bool holds(const ColumnComparison& comparison, const Stored& stored, const StatementContext& context) {
  if (comparison.offset) return compares_after_offset(decoded(stored), comparison, context);
  return compares(stored, comparison.op, comparison.constant);
}

template <class Stored>
bool holds(const ColumnBetween& between, const Stored& stored, const StatementContext&) {
  const bool inside =
      compares(stored, BinOp::GtEq, between.low) && compares(stored, BinOp::LtEq, between.high);
  return inside != between.negated;
}

template <class Stored>
bool holds(const JsonbContainment& containment, const Stored& stored, const StatementContext& context) {
  return jsonb_contains(bytes_of(stored), containment.pattern.as_bytes(), context.cancel);
}

}  // namespace

bool ScanFilter::passes(std::string_view key, std::string_view row, const StatementContext& context) const {
  const auto holds_for = [&](const auto& stored) {
    return std::visit([&](const auto& chosen) { return holds(chosen, stored, context); }, condition);
  };
  if (column.in_key()) {
    const Value value = column.read_key(key);
    return !value.is_null() && holds_for(value);
  }
  const SlotContent content = column.find_in_row(row);
  if (content.state == SlotContent::Missing) return !missing.is_null() && holds_for(missing);
  return content.state == SlotContent::Present && holds_for(content);
}

}  // namespace vorlane
