#include "mem/repair/dangling_rows.h"

#include <map>
#include <set>
#include <string>
#include <unordered_map>

#include "mem/tables/atom_delete.h"
#include "mem/tables/reembed_mark.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

using TablesByRegion = std::unordered_map<int64_t, std::vector<std::string>>;
using AtomsByRegion = std::map<int64_t, std::set<int64_t>>;

// The rows of a query for the ids of a region and an atom.
AtomsByRegion read_atoms(Connection& connection, std::string_view sql) {
  AtomsByRegion atoms;
  for (const Row& row : connection.query_rows(sql))
    atoms[expect_integer_value(row[0])].insert(expect_integer_value(row[1]));
  return atoms;
}

// Those of the atoms that their region does not have.
AtomsByRegion missing_atoms(Connection& connection, const TablesByRegion& tables, AtomsByRegion atoms) {
  for (auto& [region_id, ids] : atoms) {
    if (!tables.contains(region_id)) continue;
    for (const std::string& table : tables.at(region_id))
      for (const int64_t id :
           existing_atom_ids(connection, {table, region_id}, std::vector(ids.begin(), ids.end())))
        ids.erase(id);
  }
  return atoms;
}

std::vector<int64_t> all_ids(const AtomsByRegion& atoms) {
  std::vector<int64_t> all;
  for (const auto& [region_id, ids] : atoms) all.insert(all.end(), ids.begin(), ids.end());
  return all;
}

void check_similarity(Connection& connection, const TablesByRegion& tables, DanglingRows& dangling) {
  AtomsByRegion named = read_atoms(connection, "SELECT region_id, src_id FROM memory_similarity_policies");
  std::unordered_map<int64_t, int64_t> region_of_source;
  for (const auto& [region_id, sources] : named)
    for (const int64_t source : sources) region_of_source.emplace(source, region_id);

  const std::vector<SimilarityPair> pairs = all_similarity_pairs(connection);
  for (const SimilarityPair& pair : pairs) {
    if (const auto policy = region_of_source.find(pair.src_id); policy != region_of_source.end())
      named[policy->second].insert(pair.dst_id);
    else
      dangling.sources_without_policy.push_back(pair.src_id);
  }

  const AtomsByRegion missing = missing_atoms(connection, tables, std::move(named));
  for (const auto& [source, region_id] : region_of_source)
    if (missing.at(region_id).contains(source)) dangling.policy_sources.push_back(source);
  for (const SimilarityPair& pair : pairs) {
    const auto policy = region_of_source.find(pair.src_id);
    if (policy != region_of_source.end() && missing.at(policy->second).contains(pair.dst_id))
      dangling.pairs.push_back(pair);
  }
}

}  // namespace

DanglingRows find_dangling_rows(Connection& connection, std::span<const RegionRow> regions) {
  TablesByRegion tables;
  for (const RegionRow& row : regions) tables[row.id] = region_atom_tables(connection, row);

  DanglingRows dangling;
  dangling.idempotency_atoms = all_ids(missing_atoms(
      connection, tables, read_atoms(connection, "SELECT region_id, atom_id FROM memory_idempotency")));
  check_similarity(connection, tables, dangling);
  return dangling;
}

void delete_dangling_rows(Connection& connection, const DanglingRows& rows) {
  delete_where_in(connection, {"memory_idempotency", "atom_id"}, rows.idempotency_atoms);
  delete_similarity_pairs(connection, rows.pairs);
  delete_similarity_policies(connection, rows.policy_sources);
  delete_where_in(connection, {"memory_similarity_edges", "src_id"}, rows.sources_without_policy);
}

}  // namespace vorlane
