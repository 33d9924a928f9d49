#include "sql/executor/ddl/refresh.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include "sql/encoding/key_codec.h"
#include "sql/executor/ddl/atomically.h"
#include "sql/executor/ddl/constraint_indexes.h"
#include "sql/executor/ddl/matview_contents.h"
#include "sql/executor/write/foreign_key_check.h"
#include "sql/executor/write/row_walk.h"
#include "sql/executor/write/table_rows.h"
#include "sql/parser/parse.h"
#include "sql/schema/object_records.h"
#include "sql/schema/referencing_keys.h"
#include "sql/schema/schema_record.h"
#include "sql/value/compare.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"
#include "txn/tree_state.h"

namespace vorlane {
namespace {

struct Matview {
  std::shared_ptr<const MatviewDef> view;
  TablePtr storage;
};

struct StaleRow {
  std::string key;
  Row row;
};

// What brings a view up to date. A row that changes is among the stale ones and among the fresh ones.
struct Refreshment {
  std::optional<TableSchema> retyped;          // the table, where columns get another type
  std::optional<std::vector<StaleRow>> stale;  // nothing: all rows are
  ColumnRows fresh;
};

// The view.

Matview find_matview(const Catalog& catalog, const std::string& name) {
  Matview found{catalog.find_matview(name), nullptr};
  if (found.view == nullptr) throw SqlError(SqlError::TableNotFound, name);
  found.storage = catalog.get_table(found.view->storage_table);
  if (found.storage == nullptr) throw SqlError(SqlError::TableNotFound, found.view->storage_table);
  return found;
}

void check_can_run_concurrently(const Matview& matview, const std::string& name) {
  if (!matview.view->populated)
    refuse(
        fmt::format("REFRESH MATERIALIZED VIEW CONCURRENTLY cannot be used when the materialized view '{}' "
                    "is not populated",
                    name));
  if (std::ranges::none_of(matview.storage->indexes, &IndexDef::unique))
    refuse(
        fmt::format("cannot refresh materialized view '{}' concurrently — it requires a UNIQUE index", name));
}

bool is_same_definition(const Matview& a, const Matview& b) {
  return encode_matview_record(*a.view) == encode_matview_record(*b.view) &&
         encode_table_schema(*a.storage) == encode_table_schema(*b.storage);
}

// Reading.

Relation run_definition(const QueryContext& queries, const MatviewDef& view) {
  const Statement statement = parse_sql(view.definition, TextOrigin::Engine);
  const auto* query = statement.as<SelectQuery>();
  if (query == nullptr) refuse("stored matview body is not SELECT");
  return run_matview_query(queries, *query);
}

NameMap<uint32_t> rows_by_key(const ColumnRows& rows, const CancelFlag* cancel) {
  NameMap<uint32_t> by_key;
  by_key.reserve(rows.size());
  CancelTicker ticker(cancel);
  for (uint32_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    const Value first = rows.at(row, 0);
    check_matview_key(first);
    std::string key;
    encode_key_value(first, key);
    if (!by_key.emplace(std::move(key), row).second) throw SqlError(SqlError::DuplicateKey);
  }
  return by_key;
}

// Takes the rows out of `fresh` that are stored already, and returns the other stored ones.
std::vector<StaleRow> leave_difference(const QueryContext& queries, const TableSchema& storage,
                                       ColumnRows& fresh) {
  const NameMap<uint32_t> by_key = rows_by_key(fresh, queries.cancel());
  std::vector<uint32_t> left(fresh.size());
  std::iota(left.begin(), left.end(), 0);
  std::vector<StaleRow> stale;
  Row fresh_row;
  walk_rows(queries.txn, storage, queries.context, [&](std::string_view key, Row& row) {
    const auto found = by_key.find(key);
    if (found != by_key.end()) fresh.read_row(found->second, fresh_row);
    if (found != by_key.end() && std::ranges::equal(row, fresh_row, values_identical))
      left[found->second] = kNoRow;
    else
      stale.push_back({std::string(key), std::move(row)});
  });
  std::erase(left, kNoRow);
  fresh = fresh.take(left);
  return stale;
}

Refreshment find_refreshment(const QueryContext& queries, const Matview& matview,
                             const RefreshMatviewStmt& refresh) {
  if (refresh.concurrently) check_can_run_concurrently(matview, refresh.name);
  Relation result = run_definition(queries, *matview.view);
  Refreshment found;
  if (TableSchema storage = *matview.storage; fit_column_types(storage, result))
    found.retyped = std::move(storage);
  else if (refresh.concurrently)
    found.stale = leave_difference(queries, *matview.storage, result.rows);
  found.fresh = std::move(result.rows);
  return found;
}

// Writing.

// Returns how many there were. All go before the first fresh one comes, so rows may swap unique values.
uint64_t remove_stale_rows(const DdlContext& ddl, const TableSchema& storage,
                           const Refreshment& refreshment) {
  TableRows rows(ddl.txn, storage, ddl.context);
  if (!refreshment.stale) return rows.clear();
  CancelTicker ticker(ddl.context.cancel);
  for (const auto& [key, row] : *refreshment.stale) {
    ticker.tick();
    rows.remove(key, row);
  }
  return refreshment.stale->size();
}

// Of an empty table. A key of another type may need an index that the old one did not.
void redefine(const DdlContext& ddl, MatviewDef view, TableSchema storage) {
  const size_t indexes = storage.indexes.size();
  add_primary_key_index(storage, ddl.catalog);
  if (storage.indexes.size() != indexes)
    ddl.txn.create_table(index_tree_name(storage.name, storage.indexes.back().name));
  view.populated = true;
  save_matview(ddl, view, storage);
}

// Each row that refers to the table must still have its parent.
void revalidate_referencing_rows(const DdlContext& ddl, const TableSchema& parent) {
  const auto references = referencing_foreign_keys(ddl.catalog.objects(), parent.name);
  for (auto next = references.begin(); next != references.end();) {
    const TableSchema& child = *next->child;
    std::vector<ForeignKeyCheck> checks;
    for (; next != references.end() && next->child == &child; ++next)
      checks.emplace_back(ddl.txn, ddl.catalog, child, *next->key, ddl.context);
    walk_rows(ddl.txn, child, ddl.context, [&](std::string_view, Row& row) {
      for (ForeignKeyCheck& check : checks) check.check_row(row);
    });
  }
}

void apply(const DdlContext& ddl, const Matview& matview, const Refreshment& refreshment) {
  atomically(ddl, [&] {
    const uint64_t removed = remove_stale_rows(ddl, *matview.storage, refreshment);
    if (refreshment.retyped || !matview.view->populated)
      redefine(ddl, *matview.view, refreshment.retyped.value_or(*matview.storage));
    const TablePtr storage = ddl.catalog.get_table(matview.storage->name);
    insert_matview_rows(ddl, *storage, refreshment.fresh);
    if (removed != 0) revalidate_referencing_rows(ddl, *storage);
    ddl.txn.check();
  });
}

}  // namespace

void execute_refresh_matview(const DdlContext& ddl, const RefreshMatviewStmt& refresh) {
  const Matview matview = find_matview(ddl.catalog, refresh.name);
  apply(ddl, matview, find_refreshment({ddl.txn, ddl.catalog, ddl.context}, matview, refresh));
}

LastStep prepare_refresh(const QueryContext& snapshot, const RefreshMatviewStmt& refresh) {
  const Matview seen = find_matview(snapshot.catalog, refresh.name);
  return [&refresh, seen, rows_seen = tree_state(snapshot.txn, seen.storage->name),
          refreshment = find_refreshment(snapshot, seen, refresh)](const DdlContext& ddl) {
    const Matview matview = find_matview(ddl.catalog, refresh.name);
    if (!is_same_definition(matview, seen))
      throw invalid_value("materialized view definition changed during concurrent refresh");
    // Another refresh has come between, and its rows may be newer than these.
    if (tree_state(ddl.txn, matview.storage->name) != rows_seen) return execute_refresh_matview(ddl, refresh);
    apply(ddl, matview, refreshment);
  };
}

}  // namespace vorlane
