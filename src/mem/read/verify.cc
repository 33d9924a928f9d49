#include "mem/read/verify.h"

#include <unordered_map>

#include "crypto/content_cipher.h"
#include "mem/atoms/stored_atom.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/region/region_read.h"
#include "mem/region/stored_region.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

using Attestations = std::unordered_map<int64_t, AtomAttestation>;  // of the atoms that have a row

// A row that names a slot and has a blob.
struct SealedRow {
  KeyRef key;
  std::string_view sealed;
};

std::optional<SealedRow> decode_sealed_row(int64_t id, const Row& row) {
  try {
    return SealedRow{decode_atom_key_ref(id, row[1], row[2]), expect_blob_value(row[3])};
  } catch (const MemError&) {
    return std::nullopt;
  }
}

bool is_authentic(const Key32& atom_key, const SealedRow& row) {
  try {
    content_cipher::open(derive_content_keys(atom_key), static_cast<uint64_t>(row.key.owner_id), row.sealed);
    return true;
  } catch (const StorageError&) {
    return false;
  }
}

AtomAttestation attest(const Key32& wrap_key, const SealedRow& row, const SlotOutcome& slot) {
  AtomAttestation result{
      .atom_id = row.key.owner_id, .verdict = AtomVerdict::Tampered, .key_slot = row.key.slot};
  const auto* record = std::get_if<SlotRecord>(&slot);
  if (record == nullptr) return result;
  result.key_gen = record->generation;
  if (!is_live(*record, row.key)) {
    result.verdict = AtomVerdict::KeyErased;
  } else if (const std::optional<Key32> atom_key = try_aes_kw_unwrap(wrap_key, record->wrapped_key)) {
    result.aad_bound = true;
    if (is_authentic(*atom_key, row)) result.verdict = AtomVerdict::Authentic;
  }
  return result;
}

void attest_with_keys(const RegionView& view, std::span<const SealedRow> rows, Attestations& found) {
  KeyRegistry& keys = view.database().keys();
  if (!keys.has_atom_store()) {
    for (const auto& [key, sealed] : rows)
      found[key.owner_id] = {
          .atom_id = key.owner_id, .verdict = AtomVerdict::KeyErased, .key_slot = key.slot};
    return;
  }
  std::vector<uint32_t> slots;
  for (const SealedRow& row : rows) slots.push_back(row.key.slot);
  const std::vector<SlotOutcome> outcomes = keys.read_atom_slot_records(slots);
  for (size_t i = 0; i < rows.size(); ++i) {
    view.check_cancelled();
    found[rows[i].key.owner_id] = attest(view.region().keys->atom_wrap_key, rows[i], outcomes[i]);
  }
}

Attestations attest_sealed(const RegionView& view, std::span<const int64_t> ids) {
  const std::vector<Row> result = view.connection().query_rows(
      fmt::format("SELECT id, key_slot, key_gen, sealed FROM {} WHERE {}", view.region().atom_table,
                  atoms_of_region(std::to_string(view.region().id), id_list(ids))));
  Attestations found;
  std::vector<SealedRow> rows;
  for (const Row& row : result) {
    const int64_t id = expect_integer_value(row[0]);
    if (const std::optional<SealedRow> sealed = decode_sealed_row(id, row))
      rows.push_back(*sealed);
    else
      found[id] = {id, AtomVerdict::Tampered};
  }
  attest_with_keys(view, rows, found);
  return found;
}

Attestations attest_plaintext(const RegionView& view, std::span<const int64_t> ids) {
  Attestations found;
  for (const int64_t id : existing_atom_ids(view.connection(), view.region().atoms(), ids))
    found[id] = {id, AtomVerdict::PlaintextUnattested};
  return found;
}

std::vector<AtomAttestation> verify_atoms(DatabaseCore& database, const Region& region,
                                          std::span<const int64_t> ids) {
  return read_region(database, region, [&](const RegionView& view) {
    std::vector<AtomAttestation> attestations;
    for_each_id_chunk(ids, [&](std::span<const int64_t> chunk) {
      view.check_cancelled();
      const Attestations found = (region.encrypted() ? attest_sealed : attest_plaintext)(view, chunk);
      for (const int64_t id : chunk)
        attestations.push_back(found.contains(id) ? found.at(id) : AtomAttestation{id, AtomVerdict::Missing});
    });
    return attestations;
  });
}

}  // namespace

std::string_view verdict_name(AtomVerdict verdict) noexcept {
  constexpr std::string_view kNames[] = {"authentic", "tampered", "key_erased", "missing",
                                         "plaintext_unattested"};
  return kNames[static_cast<size_t>(verdict)];
}

std::vector<AtomAttestation> verify(MemoryEngine& engine, std::string_view region,
                                    std::span<const int64_t> ids) {
  return with_mem_errors([&]() -> std::vector<AtomAttestation> {
    check_cancelled(engine.database());
    if (ids.empty()) return {};
    return verify_atoms(engine.database(), *resolve_region(engine, region), ids);
  });
}

std::vector<AtomAttestation> verify_without_model(DatabaseCore& database, std::string_view region,
                                                  std::span<const int64_t> ids) {
  return with_mem_errors([&] { return verify_atoms(database, *stored_region(database, region), ids); });
}

}  // namespace vorlane
