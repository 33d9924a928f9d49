#include "mem/search/plaintext_atoms.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

#include "base/sort.h"
#include "mem/atoms/live_atoms.h"
#include "mem/atoms/stored_atom.h"
#include "mem/atoms/stored_json.h"
#include "mem/region/region_view.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"
#include "sql/json/convert.h"

namespace vorlane {
namespace {

std::string_view distance_operator(EmbeddingMetric metric) noexcept {
  if (metric == EmbeddingMetric::Cosine) return "<=>";
  return metric == EmbeddingMetric::L2 ? "<->" : "<#>";
}

// Whether these are most atoms of the table. A list of them is then longer to read than the ids of all.
bool are_most(const RegionView& view, std::span<const int64_t> ids) {
  return 2 * ids.size() > view.connection().txn().open_tree(view.region().atom_table).entries;
}

// Of the whole region, in ascending order. It says IN for the reason that atoms_of_region() tells.
std::vector<int64_t> live_atoms(const RegionView& view, int64_t now) {
  const Region& region = view.region();
  const Value parameters[] = {Value::timestamp(now)};
  return query_ids(
      view.connection(),
      fmt::format(
          "SELECT id FROM {} WHERE region_id IN ({}) AND (expires_at IS NULL OR expires_at > $1) ORDER BY id",
          region.atom_table, region.id),
      parameters);
}

std::string condition_for_hidden(const RegionView& view, const AtomSearch& search) {
  if (!are_most(view, search.hidden)) return fmt::format(" AND id NOT IN ({})", id_list(search.hidden));
  std::vector<int64_t> shown;
  std::ranges::set_difference(live_atoms(view, search.now), search.hidden, std::back_inserter(shown));
  return fmt::format(" AND id IN ({})", shown.empty() ? "NULL" : id_list(shown));
}

// Adds what it compares with to the parameters.
std::string conditions_of(const RegionView& region_view, const AtomSearch& search, Row& parameters) {
  const auto bind = [&](Value value) {
    parameters.push_back(std::move(value));
    return fmt::format("${}", parameters.size());
  };
  std::string conditions = "region_id = " + bind(Value::integer(region_view.region().id));

  std::vector<std::string> kinds;
  for (const std::string& kind : search.query.kinds) kinds.push_back(bind(Value::text(kind)));
  if (!kinds.empty()) conditions += fmt::format(" AND kind IN ({})", fmt::join(kinds, ", "));

  if (const auto& filter = search.query.payload_filter)
    conditions +=
        " AND payload @> " +
        bind(parse_jsonb_literal(view(render_stored_json(*filter, "payload_filter")), search.cancel));
  if (!search.hidden.empty()) conditions += condition_for_hidden(region_view, search);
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
  if (!are_most(view_, ids)) return live_atoms_among(view_, ids, now);
  std::vector<int64_t> live;
  std::ranges::set_intersection(live_atoms(view_, now), sorted_unique_ids(ids), std::back_inserter(live));
  return live;
}

}  // namespace vorlane
