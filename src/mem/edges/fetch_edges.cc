#include "mem/edges/fetch_edges.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "base/clock.h"
#include "base/eager.h"
#include "mem/atoms/live_atoms.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/read_limits.h"
#include "mem/region/region_read.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

// The rows of all regions lie in one table. So the evidence, which may be large, is only read for the edges
// that are kept.
constexpr std::string_view kSelectEdges =
    "SELECT src_id, dst_id, kind, weight, evidence_ref IS NOT NULL FROM memory_edges";
enum Column : uint8_t { kSrc, kDst, kKind, kWeight, kHasEvidence };

// How many rows are read at a time.
constexpr uint64_t kSmallestPage = unless_eager(64, 2);
constexpr uint64_t kLargestPage = unless_eager(16'384, 8);

// The key of a row, whose kind may be none that there is.
Row key_of(const Row& edge) { return {edge[kSrc], edge[kDst], edge[kKind]}; }
Row key_of(const EdgeKey& edge) {
  return {Value::integer(edge.src), Value::integer(edge.dst), Value::text(edge_kind_name(edge.kind))};
}

// The next rows that pass the filters, of whatever region.
std::vector<Row> read_page(const RegionView& view, const EdgeQuery& query, const std::optional<Row>& after,
                           uint64_t size) {
  std::vector<Value> parameters;
  std::vector<std::string> conditions;
  if (after) {
    parameters = *after;
    conditions.push_back("src_id >= $1 AND (src_id > $1 OR dst_id > $2 OR (dst_id = $2 AND kind > $3))");
  }
  if (query.src) conditions.push_back(fmt::format("src_id IN ({})", bind_id_list(*query.src, parameters)));
  if (query.dst) conditions.push_back(fmt::format("dst_id IN ({})", bind_id_list(*query.dst, parameters)));
  if (query.kind) {
    parameters.push_back(Value::text(edge_kind_name(*query.kind)));
    conditions.push_back(fmt::format("kind = ${}", parameters.size()));
  }
  parameters.push_back(Value::integer(static_cast<int64_t>(size)));
  const std::string sql =
      fmt::format("{}{}{} ORDER BY src_id, dst_id, kind LIMIT ${}", kSelectEdges,
                  conditions.empty() ? "" : " WHERE ", fmt::join(conditions, " AND "), parameters.size());
  // Past the read budget, or one large row that is not even shown would end every read.
  return std::get<QueryResult>(view.connection().execute(sql, parameters)).rows.to_rows();
}

void drop_dead_edges(const RegionView& view, std::vector<Row>& edges, int64_t now) {
  std::vector<int64_t> ends;
  for (const Row& edge : edges) {
    ends.push_back(expect_integer_value(edge[kSrc]));
    ends.push_back(expect_integer_value(edge[kDst]));
  }
  const std::vector<int64_t> live = live_atoms_among(view, ends, now);
  const auto is_live = [&](const Value& end) { return std::ranges::binary_search(live, end.as_integer()); };
  std::erase_if(edges, [&](const Row& edge) { return !is_live(edge[kSrc]) || !is_live(edge[kDst]); });
}

bool matches_nothing(const IdFilter& filter) { return filter && filter->empty(); }

// Goes through the table until enough edges were live, with ever larger pages where few are.
std::vector<Row> live_edge_rows(const RegionView& view, const EdgeQuery& query) {
  if (matches_nothing(query.src) || matches_nothing(query.dst)) return {};
  if (query.limit > INT64_MAX) throw invalid("edge fetch limit out of range");

  const int64_t now = wall_clock_micros();
  std::optional<Row> after;
  if (query.after) after = key_of(*query.after);
  std::vector<Row> edges;
  uint64_t page_size = std::clamp(query.limit, kSmallestPage, kLargestPage);
  while (edges.size() < query.limit) {
    std::vector<Row> page = read_page(view, query, after, page_size);
    const bool is_last = page.size() < page_size;
    if (!is_last) after = key_of(page.back());
    drop_dead_edges(view, page, now);
    page.resize(std::min<uint64_t>(page.size(), query.limit - edges.size()));
    std::ranges::move(page, std::back_inserter(edges));
    if (is_last) break;
    page_size = std::min(2 * page_size, kLargestPage);
  }
  return edges;
}

JsonValue read_evidence(const RegionView& view, const Row& edge) {
  const std::vector<Row> found = view.connection().query_rows(
      "SELECT CAST(evidence_ref AS TEXT) FROM memory_edges WHERE src_id = $1 AND dst_id = $2 AND kind = $3",
      key_of(edge));
  JsonValue evidence = decode_stored_payload(found.at(0)[0]);
  charge_read_budget(ReadLimit::Materialize, 0, evidence);
  return evidence;
}

EdgeRecord decode_edge(const RegionView& view, const Row& row) {
  EdgeRecord edge{row[kSrc].as_integer(), row[kDst].as_integer(),
                  parse_edge_kind(expect_text_value(row[kKind])), decode_stored_f32(row[kWeight])};
  if (row[kHasEvidence].as_boolean()) edge.evidence = read_evidence(view, row);
  return edge;
}

template <class Read>
auto read_edges(MemoryEngine& engine, std::string_view region, Read read) {
  return with_mem_errors(
      [&] { return read_region(engine.database(), *resolve_region(engine, region), read); });
}

}  // namespace

std::vector<EdgeRecord> query_edges(const RegionView& view, const EdgeQuery& query) {
  std::vector<EdgeRecord> edges;
  for (const Row& row : live_edge_rows(view, query)) edges.push_back(decode_edge(view, row));
  return edges;
}

std::vector<EdgeRecord> fetch_edges(MemoryEngine& engine, std::string_view region, const EdgeQuery& query) {
  return read_edges(engine, region, [&](const RegionView& view) { return query_edges(view, query); });
}

void charge_evidence_as_output(std::span<const EdgeRecord> edges) {
  for (const EdgeRecord& edge : edges)
    if (edge.evidence) charge_read_budget(ReadLimit::Output, 0, *edge.evidence);
}

EdgePage edge_page(MemoryEngine& engine, std::string_view region, EdgeQuery query) {
  const uint64_t limit = query.limit;
  if (limit == 0) return {};
  if (limit < UINT64_MAX) ++query.limit;  // one more tells whether the page is the last

  EdgePage page{fetch_edges(engine, region, query), std::nullopt};
  if (page.edges.size() > limit) {
    page.edges.pop_back();
    page.next = page.edges.back().key();
  }
  with_mem_errors([&] { charge_evidence_as_output(page.edges); });
  return page;
}

std::vector<EdgeKey> provenance_edges(MemoryEngine& engine, std::string_view region,
                                      std::span<const int64_t> atom_ids) {
  const EdgeQuery query{
      .src = sorted_unique_ids(atom_ids), .kind = EdgeKind::DerivedFrom, .limit = kMaxProvenanceEdges + 1};
  return read_edges(engine, region, [&](const RegionView& view) {
    std::vector<EdgeKey> edges;
    for (const Row& row : live_edge_rows(view, query))
      edges.push_back({row[kSrc].as_integer(), row[kDst].as_integer(), EdgeKind::DerivedFrom});
    return edges;
  });
}

}  // namespace vorlane
