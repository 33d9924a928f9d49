#include "sql/executor/subquery/outer_references.h"

#include <fmt/format.h>
#include <tsl/robin_set.h>

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/cancel.h"
#include "base/error.h"
#include "base/hash.h"
#include "sql/executor/select/json_table.h"
#include "sql/executor/select/table_functions.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/system_tables.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The columns of a source, by name; nothing when only running it would tell.
using Names = std::optional<std::vector<SourceColumn>>;

void append(Names& names, const Names& more) {
  if (!names || !more)
    names.reset();
  else
    names->insert(names->end(), more->begin(), more->end());
}

template <class Texts>
Names named(const Texts& texts) {
  Names names = std::vector<SourceColumn>();
  for (const auto& text : texts) names->push_back({std::string(text)});
  return names;
}

const SelectBody& first_block(const SelectBody& body) {
  check_stack();
  const auto* compound = body.as<CompoundSelect>();
  return compound != nullptr ? first_block(compound->left) : body;
}

// Walks through the blocks of a query and knows, at each name, what the blocks around it have by that name.
// Every function that passes a block or a query gives the names of its columns. Around a row of t, where
// <...> is a parameter for the row's value and [...] a constant that one run will give:
//
//   before  SELECT t.a FROM u WHERE u.b = t.b AND c > (SELECT avg(c) FROM u)
//   after   SELECT <t.a> AS "t.a" FROM u WHERE u.b = <t.b> AND c > [SELECT avg(c) FROM u]
class OuterBinder {
 public:
  // Without a row around it the query runs once, and the values of rows further out are constants.
  OuterBinder(const QueryContext& queries, const OuterRow* row)
      : queries_(queries), row_(row), references_(queries.context) {}

  OuterReferences take_references() {
    references_.set_constants(std::move(constants_));
    return std::move(references_);
  }

  Names bind(SelectStmt& block) {
    poll_cancel(queries_.cancel());
    check_stack();
    blocks_.emplace_back();
    const Names sources = bind_sources(block);
    const Names output = bind_select_list(block.columns, sources);
    bind_exprs(block.where_clause);
    bind_exprs(block.limit);
    bind_exprs(block.offset);
    if (output) blocks_.back().add_columns(*output);
    ++conditions_;  // a constant there would be taken for the position of a column
    bind_exprs(block.group_by);
    --conditions_;
    bind_exprs(block.having);
    bind_exprs(block.order_by);
    blocks_.pop_back();
    return output;
  }

  Names bind(SelectQuery& query) {
    ctes_.emplace_back();
    for (CteDefinition& cte : query.ctes) {
      if (query.recursive) add_cte(cte, provisional_names(cte));
      add_cte(cte, bind(cte.body));
    }
    Names names = bind(query.body);
    ctes_.pop_back();
    return names;
  }

 private:
  using NameSet = tsl::robin_set<std::string, BytesHash, std::equal_to<>>;

  // What names may mean in one block.
  struct Block {
    NameSet columns;
    NameSet qualifiers;
    bool has_unknown_columns = false;

    void add_columns(const std::vector<SourceColumn>& names) {
      for (const SourceColumn& column : names) {
        if (!name_of(column).has_name()) continue;
        std::string lower_name = ascii_lower(column.name);
        if (const size_t dot = name_of(column).end_of_source(); dot != std::string::npos)
          columns.insert(lower_name.substr(dot + 1));
        columns.insert(std::move(lower_name));
      }
    }

    void add_source(const std::string& qualifier, const Names& names) {
      if (!qualifier.empty()) qualifiers.insert(ascii_lower(qualifier));
      if (names)
        add_columns(*names);
      else
        has_unknown_columns = true;
    }
  };

  struct Cte {
    std::string name;  // lower-case
    Names columns;
  };

  // --- Names.

  struct ExprBinder {
    OuterBinder& binder;
    void operator()(Expr& expr) const { binder.bind_expr(expr); }
    void operator()(SelectStmt& subquery) const { binder.bind_subquery(subquery); }
  };

  template <class Exprs>
  void bind_exprs(Exprs& exprs) {
    for_each_child(exprs, ExprBinder{*this});
  }

  void bind_expr(Expr& expr) {
    if (const auto position = find_outer(expr)) {
      expr = ParameterExpr{references_.add_column(*position), row_->columns().collation_of(*position)};
      ++outer_reads_;
      return;
    }
    if (is_outer_value(expr)) {
      references_.add_inherited(expr.as<ParameterExpr>()->number);
      outer_reads_ += row_ != nullptr;
      return;
    }
    const size_t known_reads = outer_reads_, known_constants = constants_.size();
    const bool is_conditional = expr.as<CaseExpr>() || expr.as<CoalesceExpr>();
    conditions_ += is_conditional;
    bind_exprs(expr);
    conditions_ -= is_conditional;
    if (conditions_ == 0 && is_subquery(expr) && is_self_contained_ && outer_reads_ == known_reads &&
        !any_expr(expr, varies_by_call)) {
      constants_.resize(known_constants);  // those inside are part of it
      constants_.push_back(&expr);
    }
  }

  // Notes whether the subquery reads only its own sources.
  void bind_subquery(SelectStmt& subquery) {
    const size_t outermost = std::exchange(outermost_read_, blocks_.size());
    bind(subquery);
    is_self_contained_ = outermost_read_ == blocks_.size();
    outermost_read_ = std::min(outermost_read_, outermost);
  }

  // Whether one of the blocks around has the name.
  bool is_local(NameSet Block::* names, const std::string& name) {
    for (size_t i = blocks_.size(); i-- > 0;) {
      if (!(blocks_[i].*names).contains(name)) continue;
      outermost_read_ = std::min(outermost_read_, i);
      return true;
    }
    outermost_read_ = 0;
    return false;
  }

  // The position in the row around the whole query that a name means.
  std::optional<uint32_t> find_outer(const Expr& expr) {
    if (const auto* column = expr.as<QualifiedColumnExpr>()) {
      const std::string qualifier = ascii_lower(column->table);
      if (is_local(&Block::qualifiers, qualifier) || row_ == nullptr) return std::nullopt;
      return known(row_->find_qualified(qualifier, ascii_lower(column->column)));
    }
    const auto* column = expr.as<ColumnExpr>();
    if (column == nullptr) return std::nullopt;
    const std::string name = ascii_lower(column->name);
    if (is_local(&Block::columns, name) || row_ == nullptr) return std::nullopt;
    const auto position = row_->find(name);
    if (position && std::ranges::any_of(blocks_, &Block::has_unknown_columns))
      throw SqlError(SqlError::Unsupported,
                     fmt::format("cannot resolve bare column '{}' between an outer row and a source without "
                                 "static columns; qualify the column",
                                 column->name.view()));
    return known(position);
  }

  std::optional<uint32_t> known(std::optional<uint32_t> position) {
    if (!position) references_.add_unknown_name();
    return position;
  }

  // --- Blocks.

  Names bind_sources(SelectStmt& block) {
    Names from = bind_source(block.from);
    blocks_.back().add_source(block.from.qualifier(), from);
    if (block.joins.empty()) return from;

    Names all = std::vector<SourceColumn>();
    append(all, qualified(block.from.qualifier(), std::move(from)));
    for (JoinClause& join : block.joins) {
      const std::string& qualifier = join.source.qualifier();
      Names joined = bind_source(join.source);
      blocks_.back().add_source(qualifier, joined);
      append(all, qualified(qualifier, std::move(joined)));
      bind_exprs(join.on_clause);
    }
    return all;
  }

  static Names qualified(const std::string& qualifier, Names names) {
    if (names)
      for (SourceColumn& column : *names) column.name = qualifier + "." + column.name;
    return names;
  }

  Names bind_source(FromItem& item) {
    if (item.subquery) return bind_derived(*item.subquery);
    bind_exprs(item);
    if (item.json_table) return json_table_columns(item.json_table->columns);
    if (!is_table_function(item.name, item.args)) return named_columns(item.name);
    return table_function_columns(queries_.catalog, item.name, *item.args);
  }

  // It sees what stands before it in FROM, and runs only where that has a row.
  Names bind_lateral(SelectQuery& query) {
    ++conditions_;
    Names names = bind(query);
    --conditions_;
    return names;
  }

  Names bind_derived(DerivedTable& derived) {
    if (derived.lateral) return bind_lateral(derived.query);
    Block siblings = std::move(blocks_.back());
    blocks_.pop_back();
    Names names = bind(derived.query);
    blocks_.push_back(std::move(siblings));
    return names;
  }

  // A column keeps the name that it has when its expression names the outer row.
  Names bind_select_list(std::vector<SelectColumn>& columns, const Names& sources) {
    Names names = std::vector<SourceColumn>();
    for (SelectColumn& column : columns) {
      if (column.kind != SelectColumn::Expression) {
        append(names, sources);
        continue;
      }
      const SourceColumn output = named_output(column);
      const size_t known_changes = outer_reads_ + constants_.size();
      bind_expr(column.expr);
      if (outer_reads_ + constants_.size() > known_changes) column.alias = output.name;
      if (names) names->push_back(output);
    }
    return names;
  }

  Names bind(SelectBody& body) {
    check_stack();
    if (auto* block = body.as<SelectStmt>()) return bind(*block);
    auto* compound = body.as<CompoundSelect>();
    if (compound == nullptr)
      throw SqlError(SqlError::Unsupported, "DML derived source in a mutation predicate");
    Names names = bind(compound->left);
    bind(compound->right);
    blocks_.emplace_back().add_source("", names);
    bind_exprs(compound->order_by);
    bind_exprs(compound->limit);
    bind_exprs(compound->offset);
    blocks_.pop_back();
    return names;
  }

  // --- Sources.

  void add_cte(const CteDefinition& cte, Names names) {
    if (names) rename_first(*names, cte.column_aliases);
    ctes_.back().push_back({ascii_lower(cte.name), std::move(names)});
  }

  // What a recursive entry sees of itself: its columns are those of its first block.
  Names provisional_names(const CteDefinition& cte) const {
    if (!cte.column_aliases.empty()) return named(cte.column_aliases);
    OuterBinder names_only(queries_, nullptr);
    names_only.ctes_ = ctes_;
    SelectBody block = first_block(cte.body);
    return names_only.bind(block);
  }

  Names named_columns(const std::string& name) {
    if (name.empty()) return std::vector<SourceColumn>();
    const std::string lower_name = ascii_lower(name);
    for (auto scope = ctes_.rbegin(); scope != ctes_.rend(); ++scope)
      for (auto cte = scope->rbegin(); cte != scope->rend(); ++cte)
        if (cte->name == lower_name) {
          outermost_read_ = 0;  // its rows are not there before the query runs
          return cte->columns;
        }

    return std::visit([this](const auto& source) { return columns_of(source); }, find_source(queries_, name));
  }

  static Names columns_of(const RelationPtr& entry) { return entry->columns; }
  static Names columns_of(const TablePtr& table) { return source_columns(*table); }
  static Names columns_of(const SystemTable* table) { return named(table->columns); }

  Names columns_of(const ViewPtr& view) const {
    const ViewContext inside(queries_);
    if (inside.is_too_deep()) throw SqlError(SqlError::Unsupported, "recursive view in correlation scope");
    Names names = find_column_names(inside.queries(), parsed_query(*view));
    if (names) rename_first(*names, view->columns);
    return names;
  }

  const QueryContext& queries_;
  const OuterRow* row_;
  OuterReferences references_;
  size_t outer_reads_ = 0;     // how many nodes so far have a value that changes from run to run
  std::vector<Block> blocks_;  // those around the place that the walk has come to, from the outside in
  std::vector<std::vector<Cte>> ctes_;

  // The outermost block that the current subquery reads; the row around the query comes before the first one.
  size_t outermost_read_ = 0;
  bool is_self_contained_ = false;  // the subquery that was passed last
  int conditions_ = 0;              // how many CASE, COALESCE and LATERAL the walk is inside of
  std::vector<Expr*> constants_;
};

}  // namespace

Lasts OuterReferences::run_constants(const QueryContext& queries) {
  if (!has_constants()) return Lasts::Always;
  Lasts lasts = Lasts::OneStatement;
  for (; has_constants(); constants_.erase(constants_.begin())) {  // one whose run fails stays
    Expr& constant = *constants_.front();
    if (any_expr(subquery_of(constant), is_outer_value)) lasts = Lasts::OneRun;
    limit_rows(constant);
    constant = run_subquery(queries, constant);
  }
  return lasts;
}

uint32_t OuterReferences::add_column(uint32_t position) {
  const size_t index = std::ranges::find(positions_, position) - positions_.begin();
  if (index == positions_.size()) positions_.push_back(position);
  return static_cast<uint32_t>(known_parameters_ + index + 1);
}

void OuterReferences::add_inherited(uint32_t number) {
  if (std::ranges::count(inherited_, number - 1) == 0) inherited_.push_back(number - 1);
}

void OuterReferences::read(std::span<const Value> row, const StatementContext& around, Row& values) const {
  values.clear();
  for (const uint32_t position : positions_) {
    VORLANE_CHECK(position < row.size(), "the row around a subquery is too short");
    values.push_back(row[position]);
  }
  for (const uint32_t index : inherited_) values.push_back(around.parameters[index]);
}

void OuterReferences::assign(std::span<const Value> values, Row& parameters) const {
  for (size_t i = 0; i < positions_.size(); ++i) parameters[known_parameters_ + i] = values[i];
  for (size_t i = 0; i < inherited_.size(); ++i) parameters[inherited_[i]] = values[positions_.size() + i];
}

OuterReferences bind_outer_references(const QueryContext& queries, const OuterRow& row,
                                      SelectStmt& subquery) {
  OuterBinder binder(queries, &row);
  binder.bind(subquery);
  return binder.take_references();
}

Names find_column_names(const QueryContext& queries, SelectQuery query) {
  Names names = OuterBinder(queries, nullptr).bind(query);
  if (names)
    for (SourceColumn& column : *names)
      column = {std::move(column.name), {}, Collation::Binary, column.text_length};
  return names;
}

Lasts run_constant_subqueries(const QueryContext& queries, SelectStmt& block) {
  OuterBinder binder(queries, nullptr);
  binder.bind(block);
  return binder.take_references().run_constants(queries);
}

OuterReferences bind_outer_references(const QueryContext& queries, const OuterRow& row, SelectQuery& query) {
  OuterBinder binder(queries, &row);
  binder.bind(query);
  return binder.take_references();
}

}  // namespace vorlane
