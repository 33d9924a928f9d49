#include "sql/planner/group_columns.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/ordered_set.h"
#include "sql/planner/block_plan.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/equalities.h"
#include "sql/planner/group_plan.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Finds what follows when some columns have one value in all rows of a group.
class EqualColumns {
 public:
  EqualColumns(const BlockOverSource& block, std::span<const uint32_t> named)
      : block_(block), is_equal_(block.columns.size()) {
    for (const uint32_t column : named)
      if (column < is_equal_.size() && has_exact_equality(block.columns[column])) is_equal_[column] = true;
  }

  std::vector<uint32_t> find() && {
    while (add_rows_of_keys() || add_equals()) {
    }
    std::vector<uint32_t> columns;
    for (uint32_t column = 0; column < is_equal_.size(); ++column)
      if (is_equal_[column]) columns.push_back(column);
    return columns;
  }

 private:
  bool add(uint32_t column) {
    const bool is_new = !is_equal_[column];
    is_equal_[column] = true;
    return is_new;
  }

  // One key has one row. But a REAL has two zeros, which are equal.
  bool add_rows_of_keys() {
    std::map<uint32_t, std::vector<ColumnPosition>> keys;  // by source
    for (uint32_t column = 0; column < block_.known.size(); ++column) {
      const KnownColumn& known = block_.known[column];
      if (is_equal_[column] && known.table != nullptr && known.table->is_key_column(known.position) &&
          known.type() != ValueTag::Real)
        keys[known.source].push_back(known.position);
    }
    for (auto& [source, columns] : keys) make_ordered_set(columns);
    bool has_added = false;
    for (uint32_t column = 0; column < block_.known.size(); ++column) {
      const KnownColumn& known = block_.known[column];
      const auto key = known.table != nullptr ? keys.find(known.source) : keys.end();
      if (key != keys.end() && key->second.size() == known.table->primary_key.size())
        has_added |= add(column);
    }
    return has_added;
  }

  // What a condition says to be equal to such a column. A left join may put a NULL there instead, so which of
  // the two it is must not depend on other columns.
  bool add_equals() {
    const SelectStmt& select = block_.select;
    bool has_added = select.where_clause && add_equals(*select.where_clause, std::nullopt);
    for (uint32_t source = 1; source <= select.joins.size(); ++source) {
      const JoinClause& join = select.joins[source - 1];
      if (!join.on_clause) continue;
      if (is_inner(join.join_type))
        has_added |= add_equals(*join.on_clause, std::nullopt);
      else if (join.join_type == JoinType::Left && reads_only(*join.on_clause, source))
        has_added |= add_equals(*join.on_clause, source);
    }
    return has_added;
  }

  // Adds columns of this source, or of any.
  bool add_equals(const Expr& condition, std::optional<uint32_t> source) {
    bool has_added = false;
    const auto add_beside = [&](uint32_t column, uint32_t other) {
      if (is_equal_[column] && (!source || is_of(*source, other))) has_added |= add(other);
    };
    for (const Expr* part : split_conjuncts(condition)) {
      const BinaryExpr* equality = as_equality(*part);
      if (equality == nullptr) continue;
      const uint32_t left = position_of(*equality->left), right = position_of(*equality->right);
      if (std::max(left, right) >= is_equal_.size() || !has_exact_equality(block_.columns[left]) ||
          !has_exact_equality(block_.columns[right]) ||
          block_.columns[left].data_type != block_.columns[right].data_type)
        continue;
      add_beside(left, right);
      add_beside(right, left);
    }
    return has_added;
  }

  // Whether a condition reads nothing but columns of the table and such as have one value.
  bool reads_only(const Expr& condition, uint32_t source) const {
    return !any_expr(condition, [&](const Expr& expr) {
      const uint32_t column = position_of(expr);
      return is_subquery(expr) || varies_by_call(expr) ||
             (is_name(expr) && (column >= is_equal_.size() || !(is_equal_[column] || is_of(source, column))));
    });
  }

  bool is_of(uint32_t source, uint32_t column) const {
    return column < block_.known.size() && block_.known[column].table != nullptr &&
           block_.known[column].source == source;
  }

  uint32_t position_of(const Expr& expr) const { return named_position(expr, block_.scope, block_.supplied); }

  const BlockOverSource& block_;
  std::vector<bool> is_equal_;
};

std::vector<uint32_t> find_keys(const BlockOverSource& block) {
  std::vector<uint32_t> keys;
  for (const Expr& item : block.select.group_by) {
    const Expr& key = resolve_group_key(item, block.select.columns, block.scope);
    keys.push_back(named_position(key, block.scope, block.supplied));
  }
  return keys;
}

}  // namespace

bool has_exact_equality(const SourceColumn& column) noexcept {
  return column.collation == Collation::Binary && column.data_type.tag != ValueTag::Null;
}

std::vector<uint32_t> find_group_columns(const BlockOverSource& block) {
  const auto of_groups = [&] { return with_equal_columns(block, find_keys(block)); };
  if (!block.select.distinct) return of_groups();
  std::vector<uint32_t> of_rows =
      with_equal_columns(block, output_positions(block.select.columns, block.scope, block.supplied));
  return is_grouped(block.select) ? intersection(of_groups(), of_rows) : of_rows;
}

std::vector<uint32_t> with_equal_columns(const BlockOverSource& block, std::span<const uint32_t> named) {
  return EqualColumns(block, named).find();
}

}  // namespace vorlane
