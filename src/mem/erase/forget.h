#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "core/atom_store.h"

namespace vorlane {

class DatabaseCore;
class MemoryEngine;

// What a call has removed, and how.
struct ErasureReceipt {
  bool cryptographic_erasure;              // the region is encrypted, whether anything was erased or not
  uint64_t rows_deleted;                   // of atoms; what hung on them does not count
  uint64_t erased_count;                   // keys
  std::vector<int64_t> immutable_skipped;  // in ascending order
  std::string_view algorithm;              // that wrapped the keys
  bool readback_confirmed;                 // keys were erased, and their slots read again
  std::string_view scope_caveat;           // what no erasure promises
  std::vector<SlotErasure> slots_erased;
  uint32_t wrapped_key_size;
  bool fsync;  // keys were erased, and that is on stable storage
};

// Whether immutable atoms go like the others.
enum class Force : bool { No, Yes };

// One commit deletes the rows, so a call takes all of its atoms or none, whatever stops it. The keys of
// sealed ones go next, and the receipt comes when they are gone. When they cannot be erased the call fails
// although the atoms are gone, and the next opening erases them. Ids that name no atom of the region are
// passed over; expired atoms count like others.

// Unless it is forced, it leaves immutable atoms and lists them.
ErasureReceipt forget(MemoryEngine& engine, std::string_view region, std::span<const int64_t> ids,
                      Force force = Force::No);
// The same without an engine. Since none may have checked the tables, it does.
ErasureReceipt forget_without_model(DatabaseCore& database, std::string_view region,
                                    std::span<const int64_t> ids, Force force = Force::No);

inline constexpr uint64_t kMaxCascadeAtoms = 10'000;

// Forgets these atoms and all that were derived from them, directly or not, or none: it refuses more than the
// maximum, an atom of another region among the ids and, unless it is forced, an immutable atom anywhere.
ErasureReceipt forget_with_dependents(MemoryEngine& engine, std::string_view region,
                                      std::span<const int64_t> ids, Force force = Force::No);

}  // namespace vorlane
