#include "vector/stored_segment.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "ann/error.h"
#include "ann/points.h"
#include "base/huge_pages.h"
#include "crypto/blake3.h"
#include "sql/value/sql_error.h"
#include "txn/tree/cursor.h"
#include "txn/tree_state.h"
#include "txn/write_txn.h"
#include "vector/chunked_tree.h"
#include "vector/column_index.h"
#include "vector/segment_header.h"

namespace vorlane {
namespace {

void require_own(bool holds, std::string otherwise) {
  if (!holds) throw SegmentRefusal{std::move(otherwise), false};
}

void require_sound(bool holds, std::string otherwise) {
  if (!holds) throw SegmentRefusal{std::move(otherwise)};
}

// As much of a header as column and state tell.
SegmentHeader header_for(const IndexedColumn& column, TreeState state) {
  return {.config = ann_config_fingerprint({.metric = column.metric}),
          .dim = column.dim(),
          .metric = static_cast<uint8_t>(column.metric),
          .root_page = state.root,
          .root_txn = state.root_txn,
          .column = column.position,
          .filters = {column.filters.begin(), column.filters.end()}};
}

void check_is_own(const SegmentHeader& header, const SegmentHeader& own) {
  require_own(header.version == own.version,
              fmt::format("format v{} (this binary reads v{})", header.version, own.version));
  require_own(header.config == own.config, "FENNOX config drift (segment built by another geometry)");
  require_own(header.metric == own.metric && header.dim == own.dim && header.column == own.column &&
                  header.filters == own.filters,
              "index identity mismatch (column/metric/filter set)");
  require_own(header.root_page == own.root_page && header.root_txn == own.root_txn,
              "stale: table root stamp changed since the segment was persisted");
}

SecretBytes read_body(Txn& txn, std::string_view tree, uint32_t chunk_count) {
  require_sound(chunk_count != 0, "segment has no body chunks");
  SecretBytes body;
  try {
    reserve_huge_pages(body, std::min<uint64_t>(chunk_count, txn.open_tree(tree).entries) * kChunkSize);
  } catch (const std::bad_alloc&) {
    throw SegmentAllocationError("ANN segment allocation failed in segment body");
  }
  for (uint32_t done = 0; done < chunk_count; ++done) {
    const uint32_t number = done + 1;
    const std::optional<std::string> chunk = read_chunk(txn, tree, number);
    require_sound(chunk.has_value(), fmt::format("missing chunk {}", number));
    const size_t shortest = number == chunk_count ? 1 : kChunkSize;
    require_sound(chunk->size() >= shortest && chunk->size() <= kChunkSize,
                  fmt::format("invalid chunk {} length", number));
    SecretSink(body).append(*chunk);
  }
  return body;
}

IndexParts read_parts(Txn& txn, std::string_view tree, const SegmentHeader& header) {
  const CancelFlag* const cancel = txn.limits.cancel.get();
  const SecretBytes body = read_body(txn, tree, header.chunk_count);
  require_sound(blake3_cancellable(view(body), cancel) == header.body,
                "segment body BLAKE3 mismatch (corrupt)");
  IndexParts parts = result_or_refusal<SegmentError>("segment decode",
                                                     [&] { return decode_ann_segment(view(body), cancel); });
  require_sound(parts.point_count == header.point_count && parts.dim == header.dim &&
                    static_cast<uint8_t>(parts.metric) == header.metric &&
                    static_cast<int64_t>(parts.max_row_id) == header.max_row_id,
                "segment body disagrees with header identity");
  std::vector<uint64_t> sizes;
  for (const Dictionary& dictionary : header.dictionaries) sizes.push_back(dictionary.values().size());
  require_sound(check_attribute_codes(parts, sizes, cancel),
                "segment attribute codes disagree with header dictionaries");
  return parts;
}

// A segment does not name them, but the keys of the table tell.
std::vector<int64_t> find_rows_without_vector(Txn& txn, const TableSchema& table, const AnnIndex& index) {
  const TreeInfo tree = txn.open_tree(table.name);
  std::vector<int64_t> ids;
  if (tree.entries == index.size()) return ids;
  Cursor cursor(txn, tree.root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    if (const int64_t id = id_of_row(cursor.key()); !index.points().find(id)) ids.push_back(id);
  return ids;
}

LoadedSegment load(Txn& txn, const IndexedColumn& column) {
  const std::string tree = ann_segment_tree(column.table.name);
  std::string record;
  const bool is_stored = result_or_refusal<StorageError>("header", [&] {
    const std::optional<TreeInfo> found = txn.find_tree(tree);
    return found && txn.get(*found, chunk_key(0), record);
  });
  if (!is_stored) return {};
  SegmentHeader header = result_or_refusal<SqlError>("header", [&] { return SegmentHeader::parse(record); });
  check_is_own(header, header_for(column, tree_state(txn, column.table.name)));

  const std::shared_ptr<AnnIndex> index = result_or_refusal<FennoxError>("index assembly", [&] {
    return index_from_parts(read_parts(txn, tree, header), txn.limits.cancel.get());
  });
  auto vectors = std::make_shared<const VectorSet>(index, std::move(header.dictionaries));
  return {std::make_shared<const ColumnIndex>(std::move(vectors),
                                              find_rows_without_vector(txn, column.table, *index)),
          {.segment_b3 = header.body}};
}

void report_damage(std::string_view table, std::string_view reason) {
  const std::string line = fmt::format(
      "vorlane-sql: ANN segment for `{}` REFUSED as corrupt ({}); rebuilding from scan - investigate before "
      "re-persisting\n",
      table, reason);
  std::fputs(line.c_str(), stderr);
}

}  // namespace

std::string ann_segment_tree(std::string_view table) { return fmt::format("__annseg_{}", table); }

void drop_ann_segment(WriteTxn& txn, std::string_view table) {
  drop_chunked_tree(txn, ann_segment_tree(table));
}

// The body is encoded twice, here for its digest, so that it is never in memory as a whole.
SegmentHeader describe_ann_segment(const IndexedColumn& column, TreeState state, const VectorSet& vectors,
                                   const CancelFlag* cancel) {
  const std::shared_ptr<const AnnIndex> index = vectors.index_with_graph(cancel);
  Blake3 body;
  encode_ann_segment(*index, [&](std::string_view piece) { body.add(piece); }, cancel);

  SegmentHeader header = header_for(column, state);
  header.point_count = index->size();
  header.max_row_id = index->points().ids[index->points().by_id.back()];
  header.dictionaries = vectors.dictionaries();
  header.body = body.finish<sizeof(SegmentDigest)>();
  header.chunk_count = chunks_for(ann_segment_size(*index));
  return header;
}

void write_ann_segment(WriteTxn& txn, std::string_view table, const SegmentHeader& header,
                       const AnnIndex& index) {
  ChunkedTreeWriter chunks(txn, ann_segment_tree(table), header.encode());
  const auto append = [&](std::string_view piece) { chunks.append(piece); };
  encode_ann_segment(index, append, txn.limits.cancel.get());
  chunks.finish();
}

LoadedSegment load_ann_segment(Txn& txn, const IndexedColumn& column) {
  // A budget bounds what a query takes of the rows. Under it a sound chunk would pass for a missing one.
  const std::unique_ptr<ReadTxn> reader = txn.reader();
  reader->limits.budget = nullptr;
  try {
    return load(*reader, column);
  } catch (const SegmentRefusal& refusal) {
    if (refusal.is_damage) report_damage(column.table.name, refusal.reason);
    return {nullptr, {.refusal = refusal.reason}};
  } catch (const SegmentAllocationError& error) {
    throw invalid_value(error.what());
  }
}

}  // namespace vorlane
