#include "sql/executor/select/plain_filter.h"

#include <algorithm>
#include <mutex>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/select/open_for_reader.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/select/view.h"
#include "sql/planner/access_path.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

bool is_star(const SelectStmt& filter) {
  return filter.columns.size() == 1 && filter.columns.front().kind == SelectColumn::AllColumns;
}

// A block that only leaves out rows and columns of what it reads. Null: it does more.
const SelectStmt* find_plain_filter(const SelectQuery& query) {
  const auto* block = query.ctes.empty() ? query.body.as<SelectStmt>() : nullptr;
  const bool is_plain = block != nullptr && block->from.is_named() && block->joins.empty() &&
                        (is_star(*block) || !has_wildcard(*block)) && can_run_in_pieces(*block) &&
                        !any_child(block->where_clause, expr_has_subquery);
  return is_plain ? block : nullptr;
}

// Nothing: the reader may see something else than different columns of the table, each by a name that means
// nothing else.
std::optional<std::vector<GivenColumn>> find_given_columns(const SelectStmt& filter, const TableSchema& table,
                                                           std::span<const std::string> names,
                                                           SuppliedRows supplied, const SelectStmt* reader) {
  std::vector<GivenColumn> given;
  const std::vector<uint32_t> positions = output_positions(filter.columns, table_scope(table), supplied);
  for (size_t i = 0; i < positions.size(); ++i) {
    const auto position = static_cast<ColumnPosition>(positions[i]);
    std::string name = i < names.size()  ? names[i]
                       : is_star(filter) ? table.columns[position].name
                                         : output_name(filter.columns[i]);
    if (positions[i] >= table.columns.size()) {
      if (!does_without(reader, name, filter.columns[i].expr, table_scope(table), supplied))
        return std::nullopt;
      continue;
    }
    const auto is_taken = [&](const GivenColumn& other) {
      return other.column == position || equals_ignore_case(other.name, name);
    };
    if (std::ranges::any_of(given, is_taken)) return std::nullopt;
    given.push_back({position, std::move(name)});
  }
  return given;
}

// Whether names in a filter would come to mean OLD or NEW outside of its view.
bool reads_trigger_rows(const SelectStmt& filter, const StatementContext& context) {
  const SuppliedRows supplied = SuppliedRows::of(context);
  return supplied.old_and_new && any_expr(filter, [&](const Expr& expr) { return supplied.have(expr); });
}

// Nothing where the filter leaves its rows in another order than that of their keys.
std::optional<StoredSource> in_key_order(const QueryContext& queries, StoredSource source) {
  const std::optional<Expr>& where = source.filter->where_clause;
  const TableSchema& table = *source.table;
  if (where && !follows_key_order(plan_table_access(table, &*where, queries.context), table))
    return std::nullopt;
  source.order = RowOrder::OfKey;
  return source;
}

std::optional<StoredSource> make_source(const QueryContext& queries, TablePtr table, const SelectStmt& filter,
                                        std::span<const std::string> names, SuppliedRows supplied,
                                        const SelectStmt* reader) {
  if (table == nullptr) return std::nullopt;
  if (is_star(filter) && names.empty()) return StoredSource{std::move(table), &filter};
  auto given = find_given_columns(filter, *table, names, supplied, reader);
  if (!given) return std::nullopt;
  StoredSource source{std::move(table), &filter, std::move(given)};
  if (source.given->size() == filter.columns.size() || is_star(filter)) return source;
  return in_key_order(queries, std::move(source));
}

std::optional<StoredSource> find_source_of_view(const QueryContext& queries, const ViewDef& view,
                                                const SelectStmt* reader) {
  const SelectStmt* const filter = find_plain_filter(parsed_query(view));
  if (filter == nullptr || reads_trigger_rows(*filter, queries.context)) return std::nullopt;
  return make_source(queries, find_source_table(StoredTextCatalog(queries.catalog).get(), filter->from.name),
                     *filter, view.columns, {}, reader);
}

std::optional<StoredSource> find_source_of_query(const QueryContext& queries, const DerivedTable& derived,
                                                 const SelectStmt* reader) {
  const SelectStmt* const filter = derived.lateral ? nullptr : find_plain_filter(derived.query);
  if (filter == nullptr) return std::nullopt;
  return make_source(queries, find_source_table(queries, filter->from.name), *filter, {},
                     SuppliedRows::of(queries.context), reader);
}

// The rows behind the item, in whatever order.
std::optional<StoredSource> find_rows(const QueryContext& queries, const FromItem& item,
                                      const SelectStmt* reader) {
  if (item.subquery) return find_source_of_query(queries, *item.subquery, reader);
  if (!item.is_named()) return std::nullopt;
  const NamedSource source = find_source(queries, item.name);
  if (const auto* table = std::get_if<TablePtr>(&source)) return StoredSource{*table};
  const auto* view = std::get_if<ViewPtr>(&source);
  return view != nullptr ? find_source_of_view(queries, **view, reader) : std::nullopt;
}

bool is_truth_over(const TableSchema& table, Expr condition) {
  bind_names(condition, table_scope(table));
  return is_truth_value(condition, known_columns(table));
}

// The columns of the table by the names that a filter gives to them. The others have names that nobody can
// write.
std::vector<std::string> name_columns(const TableSchema& table, const std::vector<GivenColumn>& given) {
  std::vector<std::string> names;
  for (const TableColumn& column : table.columns)
    names.push_back(std::string(2, '\0') + std::to_string(column.position));
  for (const GivenColumn& column : given) names[column.column] = column.name;
  return names;
}

// A table by other names of its columns.
class RenamedColumns {
 public:
  RenamedColumns(const TableSchema& table, std::vector<std::string> names, SuppliedRows supplied)
      : table_(table), names_(std::move(names)), supplied_(supplied) {}

  // False when a name in the expression is none of the table.
  bool rename_in(Expr& expr) const {
    const uint32_t position = named_position(expr, table_scope(table_), supplied_);
    if (position < names_.size()) {
      expr = ColumnExpr{ascii_lower(names_[position])};
      return true;
    }
    return (!is_name(expr) || supplied_.have(expr)) &&
           !any_child(expr, [this](Expr& child) { return !rename_in(child); });
  }

  TablePtr table() const {
    KeptTables& kept = table_.attachments.get<KeptTables>();
    if (TablePtr found = kept.find(names_)) return found;
    auto renamed = std::make_shared<const TableSchema>(make_table());
    lend(renamed);
    kept.add(names_, renamed);
    return renamed;
  }

 private:
  // They stay with the schema, since copying one with a hundred columns takes longer than to look up a row.
  class KeptTables {
   public:
    TablePtr find(const std::vector<std::string>& names) {
      const std::lock_guard lock(mutex_);
      const auto found = std::ranges::find(tables_, names, &Entry::first);
      return found != tables_.end() ? found->second : nullptr;
    }

    void add(const std::vector<std::string>& names, TablePtr table) {
      const std::lock_guard lock(mutex_);
      if (tables_.size() == kMost) tables_.clear();
      tables_.emplace_back(names, std::move(table));
    }

   private:
    using Entry = std::pair<std::vector<std::string>, TablePtr>;
    static constexpr size_t kMost = 16;

    std::mutex mutex_;
    std::vector<Entry> tables_;
  };

  TableSchema make_table() const {
    TableSchema renamed = table_;
    for (TableColumn& column : renamed.columns) {
      column.name = names_[column.position];
      if (column.generated) rename_in(column.generated->expr);
    }
    for (IndexDef& index : renamed.indexes) {
      for (IndexKey& key : index.keys)
        if (auto* computed = std::get_if<StoredExpr>(&key)) rename_in(computed->expr);
      if (index.predicate) rename_in(index.predicate->expr);
    }
    return renamed;
  }

  const TableSchema& table_;
  const std::vector<std::string> names_;
  const SuppliedRows supplied_;
};

}  // namespace

std::optional<StoredSource> find_stored_source(const QueryContext& queries, const FromItem& item,
                                               const SelectStmt* reader) {
  auto source = find_rows(queries, item, reader);
  if (!source || !item.subquery || item.subquery->is_only_entry) return source;
  return in_key_order(queries, *std::move(source));
}

std::optional<JoinItem> find_joined_table(const QueryContext& queries, const SelectStmt& block,
                                          const FromItem& item) {
  // A join reads its tables in the order of their keys.
  const auto source = find_rows(queries, item, nullptr);
  if (!source) return std::nullopt;
  std::vector<SourceColumn> columns = source_columns(*source->table);
  if (source->given) {
    if (has_wildcard(block)) return std::nullopt;
    const std::vector<std::string> names = name_columns(*source->table, *source->given);
    for (size_t i = 0; i < columns.size(); ++i) columns[i].name = names[i];
  }
  JoinItem joined{JoinItem::Table, qualified(item, std::move(columns)), source->table};
  if (source->filter != nullptr) joined.where = source->filter->where_clause;
  if (joined.where && !is_truth_over(*source->table, *joined.where)) return std::nullopt;
  return joined;
}

std::optional<MergedFilter> merge_filter(const StoredSource& source, const SelectStmt& block,
                                         SuppliedRows supplied) {
  MergedFilter merged{source.table, block};
  std::optional<Expr> first = source.filter->where_clause;
  std::optional<Expr>& second = merged.block.where_clause;
  const std::string& qualifier = block.from.qualifier();
  // The block may call x.a of a source x also what this calls "x.b".
  const auto has_qualifier = [&](const GivenColumn& column) {
    return starts_with_ignore_case(column.name, qualifier + ".");
  };
  if (source.given) {
    if (std::ranges::any_of(*source.given, has_qualifier)) return std::nullopt;
    const RenamedColumns renamed(*source.table, name_columns(*source.table, *source.given), supplied);
    merged.table = renamed.table();
    if (first && !renamed.rename_in(*first)) return std::nullopt;
    std::vector<SelectColumn> columns;
    for (const GivenColumn& column : *source.given)
      columns.push_back({SelectColumn::Expression, ColumnExpr{ascii_lower(column.name)}, column.name});
    replace_stars(merged.block.columns, columns);
  }
  if (!second) {
    second = std::move(first);
  } else if (first) {
    const TableSchema& table = *merged.table;
    if (!is_truth_over(table, *first)) return std::nullopt;
    second = binary(*std::move(first), BinOp::And,
                    as_truth_value(*std::move(second), table_scope(table), known_columns(table)));
  }
  merged.block.from = {.name = source.filter->from.name, .alias = qualifier};
  return merged;
}

}  // namespace vorlane
