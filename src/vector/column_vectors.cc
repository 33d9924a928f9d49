#include "vector/column_vectors.h"

#include <algorithm>
#include <utility>

#include "base/lock_or_cancel.h"
#include "core/database.h"
#include "core/kept_memory.h"
#include "sql/schema/catalog.h"
#include "txn/read_txn.h"
#include "txn/tree_state.h"
#include "vector/column_index.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

// What status() says while the table is in one state.
struct Report {
  // Of an index without vectors there is nothing to say.
  static std::optional<Report> of(const ColumnIndex& index, TreeState state, uint64_t generation,
                                  AnnCacheStatus status) {
    if (index.size() == 0 || index.has_unfit_rows()) return std::nullopt;
    status.generation = generation;
    return Report{std::move(status), state, index.largest_id()};
  }

  // It outlasts rows that are added behind all that the index had, and nothing else: no failed commit either.
  void follow(const RowLink& link) noexcept {
    state = state == link.from && largest_id && link.appended_from > largest_id ? link.to : TreeState();
  }

  AnnCacheStatus status;
  TreeState state;
  std::optional<int64_t> largest_id;
};

bool has_index(const TableSchema& table, const IndexedColumn::Identity& identity) {
  return std::ranges::count(indexed_columns(table), identity, &IndexedColumn::identity) != 0;
}

}  // namespace

struct ColumnVectors::Version {
  std::shared_ptr<const ColumnIndex> index;
  TreeState state;
  uint64_t generation;  // of a commit that left the table in this state
};

struct ColumnVectors::Column {
  Column(IndexedColumn::Identity identity, DatabaseCore& database)
      : identity(std::move(identity)), newest(kept_memory(database)) {}

  const IndexedColumn::Identity identity;
  Kept<const Version> newest;
  std::optional<Report> report;
  std::timed_mutex reading;  // held while the whole column is read or loaded
};

ColumnVectors& ColumnVectors::of(DatabaseCore& database) {
  return database.attachments().get<ColumnVectors>(&database);
}

// Null when nobody has asked for it yet.
ColumnVectors::ColumnPtr ColumnVectors::find_column(const IndexedColumn& column) {
  const IndexedColumn::Identity identity = column.identity();
  const std::lock_guard lock(mutex_);
  const auto table = tables_.find(column.table.name);
  if (table == tables_.end()) return nullptr;
  const auto found = std::ranges::find(table->second.columns, identity, &Column::identity);
  return found != table->second.columns.end() ? *found : nullptr;
}

ColumnVectors::ColumnPtr ColumnVectors::open_column(const IndexedColumn& column) {
  if (ColumnPtr known = find_column(column)) return known;
  const auto made = std::make_shared<Column>(column.identity(), database_);
  const std::lock_guard lock(mutex_);
  std::vector<ColumnPtr>& columns = tables_[column.table.name].columns;
  const auto found = std::ranges::find(columns, made->identity, &Column::identity);
  return found != columns.end() ? *found : columns.emplace_back(made);
}

// Queries.

std::shared_ptr<const ColumnIndex> ColumnVectors::find(Txn& txn, const IndexedColumn& column,
                                                       const StatementContext& context) {
  VORLANE_CHECK(txn.is_committed(), "only a committed state has a name");
  const ColumnPtr kept = open_column(column);
  if (auto index = follow_links(*kept, txn, column, context)) return index;
  const auto lock = lock_or_cancel(kept->reading, context.cancel);
  if (auto index = follow_links(*kept, txn, column, context)) return index;
  return read(*kept, txn, column, context);
}

// Null when nothing is kept, or nobody knows how it differs.
std::shared_ptr<const ColumnIndex> ColumnVectors::follow_links(Column& kept, Txn& txn,
                                                               const IndexedColumn& column,
                                                               const StatementContext& context) {
  const std::shared_ptr<const Version> known = kept.newest.use();
  if (known == nullptr) return nullptr;
  Version own{known->index, tree_state(txn, column.table.name), txn.generation()};
  if (own.state != known->state) {
    std::optional<std::vector<int64_t>> changed;
    if (const std::lock_guard lock(mutex_); tables_.contains(column.table.name))
      changed = tables_[column.table.name].links.difference(known->state, own.state, kept.identity.slots);
    if (!changed) return nullptr;
    own.index = std::make_shared<const ColumnIndex>(known->index->with_changes(
        *changed, read_vectors_of_rows(txn, column, *changed, context), context.cancel));
    const bool is_new = own.index->large_set() != known->index->large_set();
    publish(kept, own, is_new ? std::optional(AnnCacheStatus()) : std::nullopt);
  }
  renew_report(kept, own, column.table.name);
  return own.index;
}

std::shared_ptr<const ColumnIndex> ColumnVectors::read(Column& kept, Txn& txn, const IndexedColumn& column,
                                                       const StatementContext& context) {
  auto [index, source] = load_ann_segment(txn, column);
  if (index == nullptr)
    index = std::make_shared<const ColumnIndex>(read_all_vectors(txn, column, context), column.metric,
                                                context.cancel);
  publish(kept, {index, tree_state(txn, column.table.name), txn.generation()}, std::move(source));
  return index;
}

// Unless a newer one is there. `source` is that of its large layer, where that is new.
void ColumnVectors::publish(Column& kept, Version version, std::optional<AnnCacheStatus> source) {
  std::shared_ptr<const Version> replaced;  // outlives the lock
  const std::lock_guard lock(mutex_);
  replaced = kept.newest.peek();
  if (replaced != nullptr && replaced->generation > version.generation) return;
  if (source) kept.report = Report::of(*version.index, version.state, version.generation, *source);
  kept.newest.keep(std::make_shared<const Version>(version), version.index->memory_size());
}

// Where the report has lapsed, a query on the newest state counts as the one that built the index.
void ColumnVectors::renew_report(Column& kept, const Version& version, const std::string& table) {
  if (const std::lock_guard lock(mutex_); kept.report && kept.report->state == version.state) return;
  if (tree_state(*database_.begin_read(), table) != version.state) return;
  std::optional<Report> report = Report::of(*version.index, version.state, version.generation, {});
  const std::lock_guard lock(mutex_);
  kept.report = std::move(report);
}

std::optional<AnnCacheStatus> ColumnVectors::status(const IndexedColumn& column) {
  const ColumnPtr kept = find_column(column);
  if (kept == nullptr || kept->newest.peek() == nullptr) return std::nullopt;
  const TreeState state = tree_state(*database_.txn_manager().begin_read(), column.table.name);
  const std::lock_guard lock(mutex_);
  if (!kept->report || kept->report->state != state) return std::nullopt;
  return kept->report->status;
}

// Storing.

std::shared_ptr<const ColumnIndex> ColumnVectors::peek(const IndexedColumn& column, TreeState state) {
  const ColumnPtr kept = find_column(column);
  const std::shared_ptr<const Version> known = kept != nullptr ? kept->newest.peek() : nullptr;
  return known != nullptr && known->state == state ? known->index : nullptr;
}

void ColumnVectors::keep_stored(const IndexedColumn& column, TreeState state, uint64_t generation,
                                std::shared_ptr<const ColumnIndex> index) {
  publish(*open_column(column), {std::move(index), state, generation}, AnnCacheStatus());
}

// Commits.

void ColumnVectors::prepare_commit(WriteTxn& txn, const SchemaObjects& objects) {
  for (const std::string& name : table_names()) {
    if (std::optional<RowLink> link = make_row_link(txn, name)) add_link(name, *std::move(link));
    forget_dropped(name, objects);
  }
}

std::vector<std::string> ColumnVectors::table_names() {
  std::vector<std::string> names;
  const std::lock_guard lock(mutex_);
  for (const auto& [name, table] : tables_) names.push_back(name);
  return names;
}

// Only the writer removes tables, so he finds those whose names he has.
void ColumnVectors::add_link(const std::string& name, RowLink link) {
  const std::lock_guard lock(mutex_);
  Table& table = tables_.at(name);
  for (const ColumnPtr& column : table.columns)
    if (column->report) column->report->follow(link);
  table.links.add(std::move(link));
}

void ColumnVectors::forget_dropped(const std::string& name, const SchemaObjects& objects) {
  const auto schema = objects.tables.find(name);
  std::vector<ColumnPtr> before;  // outlive the lock
  const std::lock_guard lock(mutex_);
  std::vector<ColumnPtr>& columns = tables_.at(name).columns;
  before = columns;
  std::erase_if(columns, [&](const ColumnPtr& column) {
    return schema == objects.tables.end() || !has_index(*schema->second, column->identity);
  });
  if (columns.empty()) tables_.erase(name);
}

}  // namespace vorlane
