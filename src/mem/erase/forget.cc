#include "mem/erase/forget.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <tuple>
#include <utility>

#include "mem/atoms/live_atoms.h"
#include "mem/engine.h"
#include "mem/erase/erase_atoms.h"
#include "mem/error.h"
#include "mem/region/region_view.h"
#include "mem/region/stored_region.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"
#include "sql/schema/table_schema.h"

namespace vorlane {
namespace {

constexpr std::string_view kScopeCaveat =
    "Cryptographic erasure destroys the per-atom AES-256 key (AES-KW / RFC 3394 wrapped); the sealed "
    "ciphertext becomes computationally unrecoverable (NIST SP 800-88 cryptographic erase). This is "
    "logical-copy destruction, not physical-media destruction: storage wear-leveling may retain stale "
    "physical copies, and any external backup, replica, or escrowed key is out of scope. Plaintext regions "
    "are logically deleted only, not cryptographically erased.";

ErasureReceipt make_receipt(const Region& region, Erased erased) {
  // The key store flushes each erasure and reads it back before it reports one.
  const uint64_t key_count = erased.keys.size();
  return {.cryptographic_erasure = region.encrypted(),
          .rows_deleted = erased.rows,
          .erased_count = key_count,
          .immutable_skipped = std::move(erased.spared),
          .algorithm = region.encrypted() ? "AES-256-KW(RFC3394)" : "",
          .readback_confirmed = key_count > 0,
          .scope_caveat = kScopeCaveat,
          .slots_erased = std::move(erased.keys),
          .wrapped_key_size = region.encrypted() ? uint32_t{sizeof(WrappedKey)} : 0,
          .fsync = key_count > 0};
}

// Those of the ids that must stay, in ascending order.
std::vector<int64_t> protected_ids_among(const RegionView& view, std::span<const int64_t> ids, Force force) {
  if (force == Force::Yes || ids.empty()) return {};
  return query_ids(view.connection(),
                   fmt::format("SELECT id FROM {} WHERE {} AND immutable = 1", view.region().atom_table,
                               atoms_of_region(std::to_string(view.region().id), id_list(ids))));
}

// `before_erasing(const RegionView&)` may refuse a call that has something to erase.
template <class Check>
ErasureReceipt forget_listed(DatabaseCore& database, const Region& region, std::span<const int64_t> ids,
                             Force force, Check before_erasing) {
  const std::vector<int64_t> listed = sorted_unique_ids(ids);
  const auto choose = [&](const RegionView& view) {
    Selection selection{.ids = {}, .spared = protected_ids_among(view, listed, force)};
    std::ranges::set_difference(listed, selection.spared, std::back_inserter(selection.ids));
    if (!selection.ids.empty()) before_erasing(view);
    return selection;
  };
  return make_receipt(region, erase_selected(database, region, choose));
}

void require_table_columns(const Connection& connection, std::string_view name,
                           std::vector<std::string_view> columns) {
  const TablePtr table = connection.table_schema(name);
  if (!table)
    throw invalid("memory maintenance cannot safely erase atoms: required table '{}' is missing", name);
  std::erase_if(columns, [&](std::string_view column) { return table->find_column(column).has_value(); });
  if (!columns.empty())
    throw invalid("memory maintenance cannot safely erase atoms: table '{}' lacks {}", name,
                  fmt::join(columns, ", "));
}

void require_erasure_tables(const RegionView& view) {
  const Connection& connection = view.connection();
  std::vector<std::string_view> atom_columns = {"id", "region_id"};
  if (view.region().encrypted()) atom_columns.insert(atom_columns.end(), {"key_slot", "key_gen"});
  require_table_columns(connection, view.region().atom_table, std::move(atom_columns));
  require_table_columns(connection, "memory_meta", {"key", "value"});
  require_table_columns(connection, "memory_edges", {"src_id", "dst_id"});
  require_table_columns(connection, "memory_idempotency", {"atom_id"});
  if (connection.table_schema("memory_similarity_policies"))
    require_table_columns(connection, "memory_similarity_policies", {"src_id"});
  if (connection.table_schema("memory_similarity_edges"))
    require_table_columns(connection, "memory_similarity_edges", {"src_id", "dst_id"});
}

std::string describe_region(Connection& connection, int64_t id) {
  const std::vector<Row> names =
      connection.query_rows(fmt::format("SELECT name FROM memory_regions WHERE id = {}", id));
  if (names.empty()) return fmt::format("region id {}", id);
  return fmt::format("region '{}'", expect_text_value(names.front()[0]).view());
}

std::vector<int64_t> find_roots(const RegionView& view, std::span<const int64_t> ids) {
  if (ids.empty()) return {};
  const Region& region = view.region();
  const std::vector<Row> found = view.connection().query_rows(fmt::format(
      "SELECT id, region_id FROM {} WHERE id IN ({}) ORDER BY id", region.atom_table, id_list(ids)));
  std::vector<int64_t> roots;
  for (const Row& row : found) {
    roots.push_back(expect_integer_value(row[0]));
    if (const int64_t owner = expect_integer_value(row[1]); owner != region.id)
      throw invalid("cascade root {} belongs to {}, not '{}'", roots.back(),
                    describe_region(view.connection(), owner), region.name);
  }
  return roots;
}

// The atoms of the region that were derived from one of the frontier and are not known yet.
std::vector<int64_t> new_dependents(const RegionView& view, std::span<const int64_t> frontier,
                                    const std::set<int64_t>& known) {
  std::vector<int64_t> dependents =
      query_ids(view.connection(),
                fmt::format("SELECT src_id FROM memory_edges WHERE dst_id IN ({}) AND kind = 'derived_from'",
                            id_list(frontier)));
  std::erase_if(dependents, [&](int64_t id) { return known.contains(id); });
  return existing_atom_ids(view.connection(), view.region().atoms(), sorted_unique_ids(dependents));
}

std::vector<int64_t> forget_closure(const RegionView& view, std::span<const int64_t> ids, Force force) {
  std::set<int64_t> known;
  for (std::vector<int64_t> frontier = find_roots(view, ids); !frontier.empty();
       frontier = new_dependents(view, frontier, known)) {
    view.check_cancelled();
    known.insert(frontier.begin(), frontier.end());
    if (known.size() > kMaxCascadeAtoms)
      throw MemError(MemError::WorkLimitExceeded, "dependent forget", kMaxCascadeAtoms);
  }
  std::vector<int64_t> closure(known.begin(), known.end());
  if (const std::vector<int64_t> immutable = protected_ids_among(view, closure, force); !immutable.empty())
    throw MemError(MemError::AtomNotLiveMutable, immutable.front(), view.region().name);
  return closure;
}

}  // namespace

ErasureReceipt forget(MemoryEngine& engine, std::string_view region, std::span<const int64_t> ids,
                      Force force) {
  return with_mem_errors([&] {
    return forget_listed(engine.database(), *resolve_region(engine, region), ids, force,
                         [](const RegionView&) {});
  });
}

ErasureReceipt forget_without_model(DatabaseCore& database, std::string_view region,
                                    std::span<const int64_t> ids, Force force) {
  return with_mem_errors([&] {
    return forget_listed(database, *stored_region(database, region), ids, force, require_erasure_tables);
  });
}

ErasureReceipt forget_with_dependents(MemoryEngine& engine, std::string_view region,
                                      std::span<const int64_t> ids, Force force) {
  return with_mem_errors([&] {
    const RegionHandle handle = resolve_region(engine, region);
    const auto choose = [&](const RegionView& view) { return Selection{forget_closure(view, ids, force)}; };
    return make_receipt(*handle, erase_selected(engine.database(), *handle, choose));
  });
}

}  // namespace vorlane
