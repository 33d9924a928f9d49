#include "sql/connection/ann_indexes.h"

#include <fmt/format.h>

#include <utility>

#include "ann/error.h"
#include "base/ascii.h"
#include "sql/connection/session.h"
#include "sql/executor/statement.h"
#include "sql/schema/schema_record.h"
#include "sql/value/sql_error.h"
#include "txn/tree_state.h"
#include "vector/column_index.h"
#include "vector/column_vectors.h"
#include "vector/segment_header.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

ColumnPosition resolve_column(const TableSchema& table, std::string_view name) {
  const std::optional<ColumnPosition> position = table.find_column(name);
  if (!position) throw SqlError(SqlError::ColumnNotFound, name);
  return *position;
}

TablePtr find_lasting_table(const Catalog& catalog, std::string_view name) {
  check_recovery(catalog);
  const TablePtr table = catalog.find_table(name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, ascii_lower(name));
  if (is_temp_table(table->name)) throw invalid_value("persist_ann_index: TEMP tables are not persistable");
  return table;
}

const IndexedColumn& find_storable_column(const TableSchema& table, std::string_view name) {
  const ColumnPosition position = resolve_column(table, name);
  if (table.columns[position].data_type.tag != ValueTag::Vector)
    throw invalid_value(fmt::format("column `{}` is not VECTOR(N)", name));
  if (!has_row_ids(table))
    throw invalid_value(
        "ANN persistence requires a single INTEGER primary key (same rule as the ANN query plan)");
  const IndexedColumn* const column = find_indexed_column(table, position, std::nullopt);
  if (column == nullptr) throw invalid_value(fmt::format("no ANN index declared on `{}`", name));
  return *column;
}

TreeState state_of_present_table(Txn& txn, const TableSchema& table) {
  const TreeState state = tree_state(txn, table.name);
  if (state == TreeState()) throw invalid_value("table vanished during ANN persist");
  return state;
}

// A column in one state of its table.
struct ColumnContent {
  TreeState state;
  SegmentDigest fingerprint;
  std::shared_ptr<const ColumnIndex> index;
};

// What searches have built of the graph is used.
ColumnContent read_content(Txn& txn, const IndexedColumn& column, const StatementContext& context) try {
  ColumnContent content{state_of_present_table(txn, column.table), fingerprint_column(txn, column, context)};
  content.index = ColumnVectors::of(*context.database).peek(column, content.state);
  if (content.index == nullptr || !content.index->is_as_read())
    content.index = std::make_shared<const ColumnIndex>(read_all_vectors(txn, column, context), column.metric,
                                                        context.cancel);
  if (content.index->size() == 0)
    throw invalid_value("nothing to persist: the table has no indexable (non-NULL) vectors");
  return content;
} catch (const FennoxError& error) {
  throw invalid_value(fmt::format("ANN build failed: FENNOX rejected the index: {}", error.what()));
}

void check_unchanged(WriteTxn& txn, const Catalog& catalog, const TableSchema& table, TreeState state) {
  check_recovery(catalog);
  const TablePtr now = catalog.get_table(table.name);
  if (now == nullptr || encode_table_schema(*now) != encode_table_schema(table))
    throw invalid_value("table definition changed while the ANN index was being built; retry persistence");
  if (state_of_present_table(txn, table) != state)
    throw invalid_value("table changed while the ANN index was being built; retry persistence");
}

}  // namespace

std::optional<AnnCacheStatus> ann_cache_status(const Session& session, std::string_view table_name,
                                               std::string_view column_name) {
  const TablePtr table = session.catalog.find_table(table_name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, table_name);
  const ColumnPosition position = resolve_column(*table, column_name);
  for (const Metric metric : {Metric::L2, Metric::Inner, Metric::Cosine})
    if (const IndexedColumn* const column = find_indexed_column(*table, position, metric))
      if (auto status = ColumnVectors::of(*session.database).status(*column)) return status;
  return std::nullopt;
}

// The graph may take minutes, so no transaction is open meanwhile.
std::function<AnnManifest()> build_ann_index(Session& session, std::string_view table_name,
                                             std::string_view column_name) {
  const std::shared_ptr<CancelFlag> cancel = session.database->effective_cancel_token();
  poll_cancel(cancel.get());
  if (session.transaction != nullptr)
    throw invalid_value("persist_ann_index: not allowed inside an explicit transaction");

  std::unique_ptr<ReadTxn> reader = session.begin_read();
  const TablePtr table = find_lasting_table(session.catalog, table_name);
  const IndexedColumn& column = find_storable_column(*table, column_name);
  const ColumnContent content = read_content(*reader, column, session.make_context(*reader));
  reader.reset();

  const VectorSet& vectors = *content.index->large_set();
  SegmentHeader header = describe_ann_segment(column, content.state, vectors, cancel.get());
  header.content = content.fingerprint;

  return [&session, &column, table, content, header]() -> AnnManifest {
    std::unique_ptr<WriteTxn> writer = session.begin_write();
    check_unchanged(*writer, session.catalog, *table, content.state);
    write_ann_segment(*writer, table->name, header, *content.index->large_set()->index());
    const uint64_t generation = commit(std::move(writer));
    ColumnVectors::of(*session.database).keep_stored(column, content.state, generation, content.index);
    return {header.body, header.content, header.point_count, header.chunk_count, header.dim, header.metric};
  };
}

}  // namespace vorlane
