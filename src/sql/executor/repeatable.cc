#include "sql/executor/repeatable.h"

#include <algorithm>
#include <vector>

#include "sql/executor/select/source_name.h"
#include "sql/executor/select/view.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

bool is_distance(const Expr& expr) {
  const auto* operation = expr.as<BinaryExpr>();
  return operation != nullptr && (operation->op == BinOp::VectorL2 || operation->op == BinOp::VectorInner ||
                                  operation->op == BinOp::VectorCosine);
}

bool may_vary(const Expr& expr, Reads least) {
  return any_expr(expr, [&](const Expr& node) { return node_reads(node, least) || is_distance(node); });
}

// A DEFAULT is evaluated for rows that are older than their column.
bool may_vary(const TableSchema& table, Reads least) {
  return std::ranges::any_of(table.columns, [&](const TableColumn& column) {
    return (column.default_value && may_vary(column.default_value->expr, least)) ||
           (column.generated && may_vary(column.generated->expr, least));
  });
}

// Says of each part of a query whether it may give something else next time, since it reads this or what
// changes more often. A name that WITH defines is looked up in the catalog all the same, which can only say
// yes once too often.
class VariationFinder {
 public:
  VariationFinder(const Catalog& catalog, Reads least, std::vector<const ViewDef*>& seen_views)
      : catalog_(catalog), least_(least), seen_views_(seen_views) {}

  bool operator()(const SelectQuery& query) const { return any_child(query, *this); }
  bool operator()(const SelectBody& body) const { return body.is_dml() || any_child(body, *this); }
  bool operator()(const Expr& expr) const { return may_vary(expr, least_) || in_subqueries(expr); }

  bool operator()(const SelectStmt& block) const {
    const auto in_joined = [this](const JoinClause& join) { return in_source(join.source); };
    return in_source(block.from) || std::ranges::any_of(block.joins, in_joined) || any_child(block, *this);
  }

 private:
  bool in_subqueries(const Expr& expr) const {
    return any_child(expr, [this](const SelectStmt& subquery) { return (*this)(subquery); }) ||
           any_child(expr, [this](const Expr& child) { return in_subqueries(child); });
  }

  bool in_source(const FromItem& item) const {
    if (item.args || item.json_table) return true;
    const auto source = item.is_named() ? look_up_source(catalog_, item.name) : std::nullopt;
    if (!source) return false;
    if (const auto* table = std::get_if<TablePtr>(&*source)) return may_vary(**table, least_);
    const auto* view = std::get_if<ViewPtr>(&*source);
    return view == nullptr || in_view(**view);
  }

  bool in_view(const ViewDef& view) const {
    if (std::ranges::count(seen_views_, &view) > 0) return false;
    seen_views_.push_back(&view);
    return VariationFinder(StoredTextCatalog(catalog_).get(), least_, seen_views_)(parsed_query(view));
  }

  const Catalog& catalog_;
  const Reads least_;
  std::vector<const ViewDef*>& seen_views_;
};

template <class Query>
bool never_varies(const Query& query, const Catalog& catalog, Reads least = Reads::ClockForNow) {
  std::vector<const ViewDef*> seen_views;
  try {
    return !VariationFinder(catalog, least, seen_views)(query);
  } catch (const SqlError&) {  // of a view that the query did not come to
    return false;
  }
}

}  // namespace

bool is_repeatable(const SelectQuery& query, const Catalog& catalog) { return never_varies(query, catalog); }
bool is_repeatable(const SelectStmt& block, const Catalog& catalog) { return never_varies(block, catalog); }
bool is_repeatable_in_statement(const SelectStmt& block, const Catalog& catalog) {
  return never_varies(block, catalog, Reads::AnewEachCall);
}

}  // namespace vorlane
