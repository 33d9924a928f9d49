#include "mem/tables/atom_delete.h"

#include <fmt/format.h>

#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

// The columns that name atoms. One statement for each lets all of them use a key or an index.
constexpr IdColumn kDependents[] = {
    {"memory_idempotency", "atom_id"},
    {"memory_similarity_policies", "src_id"},
    {"memory_similarity_edges", "src_id"},
    {"memory_similarity_edges", "dst_id"},
    {"memory_edges", "src_id"},
    {"memory_edges", "dst_id"},
};

std::string from_region(RegionAtoms atoms) {
  return fmt::format("FROM {} WHERE region_id = {}", atoms.table, atoms.region_id);
}

std::string from_region(RegionAtoms atoms, std::span<const int64_t> ids) {
  return fmt::format("FROM {} WHERE {}", atoms.table,
                     atoms_of_region(std::to_string(atoms.region_id), id_list(ids)));
}

std::vector<KeyRef> read_key_refs(Connection& connection, const std::string& from) {
  std::vector<KeyRef> keys;
  for (const Row& row : connection.query_rows("SELECT id, key_slot, key_gen " + from))
    keys.push_back(decode_atom_key_ref(expect_integer_value(row[0]), row[1], row[2]));
  return keys;
}

}  // namespace

std::vector<int64_t> existing_atom_ids(Connection& connection, RegionAtoms atoms,
                                       std::span<const int64_t> ids) {
  if (ids.empty()) return {};
  return query_ids(connection, "SELECT id " + from_region(atoms, ids));
}

std::vector<int64_t> all_atom_ids(Connection& connection, RegionAtoms atoms) {
  return query_ids(connection, "SELECT id " + from_region(atoms));
}

std::vector<KeyRef> atom_key_refs_by_ids(Connection& connection, RegionAtoms atoms,
                                         std::span<const int64_t> ids) {
  if (ids.empty()) return {};
  return read_key_refs(connection, from_region(atoms, ids));
}

std::vector<KeyRef> all_atom_key_refs(Connection& connection, RegionAtoms atoms) {
  return read_key_refs(connection, from_region(atoms));
}

uint64_t delete_atoms(Connection& connection, RegionAtoms atoms, std::span<const int64_t> ids) {
  const std::vector<int64_t> existing = existing_atom_ids(connection, atoms, ids);
  delete_atom_dependents(connection, existing);
  return delete_where_in(connection, {atoms.table, "id"}, existing);
}

void delete_atom_dependents(Connection& connection, std::span<const int64_t> ids) {
  // A database may lack the similarity tables until an engine opens it.
  for (const IdColumn& dependent : kDependents)
    if (connection.table_schema(dependent.table)) delete_where_in(connection, dependent, ids);
}

}  // namespace vorlane
