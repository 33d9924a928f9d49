#include "mem/search/plaintext_atoms.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/sort.h"
#include "mem/atoms/live_atoms.h"
#include "mem/atoms/stored_atom.h"
#include "mem/atoms/stored_json.h"
#include "mem/region/region_view.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

std::string_view distance_operator(EmbeddingMetric metric) noexcept {
  if (metric == EmbeddingMetric::Cosine) return "<=>";
  return metric == EmbeddingMetric::L2 ? "<->" : "<#>";
}

// Which atoms of the region are not hidden. Where these are fewer, their keys lead to them.
std::string not_hidden(const RegionView& view, std::span<const int64_t> hidden) {
  const Region& region = view.region();
  std::vector<int64_t> shown =
      query_ids(view.connection(),
                fmt::format("SELECT id FROM {} WHERE region_id IN ({})", region.atom_table, region.id));
  std::erase_if(shown, [&](int64_t id) { return std::ranges::binary_search(hidden, id); });
  if (shown.size() < hidden.size()) return fmt::format("id IN ({})", shown.empty() ? "NULL" : id_list(shown));
  return fmt::format("region_id = {} AND id NOT IN ({})", region.id, id_list(hidden));
}

// Adds what it compares with to the parameters.
std::string conditions_of(const RegionView& region_view, const AtomSearch& search, Row& parameters) {
  const auto bind = [&](Value value) {
    parameters.push_back(std::move(value));
    return fmt::format("${}", parameters.size());
  };
  std::string conditions = search.hidden.empty()
                               ? "region_id = " + bind(Value::integer(region_view.region().id))
                               : not_hidden(region_view, search.hidden);

  std::vector<std::string> kinds;
  for (const std::string& kind : search.query.kinds) kinds.push_back(bind(Value::text(kind)));
  if (!kinds.empty()) conditions += fmt::format(" AND kind IN ({})", fmt::join(kinds, ", "));

  if (const auto& filter = search.query.payload_filter)
    conditions += fmt::format(" AND payload @> CAST({} AS JSONB)",
                              bind(Value::text(view(render_stored_json(*filter, "payload_filter")))));
  return conditions +
         fmt::format(" AND (expires_at IS NULL OR expires_at > {})", bind(Value::timestamp(search.now)));
}

// Of the columns of an atom and, behind them, its distance.
RecallCandidate decode_candidate_row(const Region& region, Row row) {
  const Value distance = std::move(row.back());
  row.pop_back();
  StoredAtom atom(region, std::move(row), std::nullopt);
  return {atom.facts(), atom.text(), atom.payload_text(),
          distance.is_null() ? std::nullopt : std::optional(decode_stored_f32(distance))};
}

}  // namespace

std::vector<RecallCandidate> PlaintextAtoms::nearest(const AtomSearch& search, uint64_t count) const {
  const Region& region = view_.region();
  Row parameters{Value::vector(search.vector)};
  const std::string conditions = conditions_of(view_, search, parameters);
  const std::string sql = fmt::format(
      "SELECT {0}, embedding {1} $1 FROM {2} WHERE {3} ORDER BY embedding {1} $1 NULLS LAST, id LIMIT {4}",
      atom_columns(region, AtomDetail::Content), distance_operator(region.model.metric), region.atom_table,
      conditions, std::min<uint64_t>(count, INT64_MAX));

  std::vector<Row> rows = view_.connection().query_rows(sql, parameters);
  std::vector<RecallCandidate> candidates;
  candidates.reserve(rows.size());
  for (Row& row : rows) candidates.push_back(decode_candidate_row(region, std::move(row)));

  // Distances that SQL tells apart may be the same float.
  stable_sort_by_moving(candidates, is_nearer, search.cancel);
  return candidates;
}

std::vector<int64_t> PlaintextAtoms::live_among(std::span<const int64_t> ids, int64_t now) const {
  return live_atoms_among(view_, ids, now);
}

}  // namespace vorlane
