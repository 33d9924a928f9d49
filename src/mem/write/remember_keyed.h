#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "mem/atoms/new_atom.h"

namespace vorlane {

class MemoryEngine;

// Writes that may safely be repeated. A key that the caller chooses names one live atom of a kind in a
// region, and the same request under it gives that atom again. The batches are all or nothing, and refuse a
// key that stands in them twice; an empty one does not even look for the region.

struct KeyedAtom {
  NewAtom atom;
  Text key;
};

struct RememberOutcome {
  int64_t id;     // of the atom that the key names now
  bool inserted;  // false: an earlier call has stored it

  bool operator==(const RememberOutcome&) const = default;
};

// Another request under a key that is bound is an `IdempotencyConflict`. A call that only repeats earlier
// ones needs neither the embedder nor the writer.
RememberOutcome remember_if_absent_keyed(MemoryEngine& engine, std::string_view region, const NewAtom& atom,
                                         std::string_view key, const Provenance& provenance = {});
std::vector<RememberOutcome> remember_if_absent_keyed_batch(MemoryEngine& engine, std::string_view region,
                                                            std::span<const KeyedAtom> entries);

// Another request takes the key over. The atom that had it is deleted with all that hangs on it, even an
// immutable one. When its key cannot be erased afterwards, the call fails although the replacement stands;
// the same call again erases it.
RememberOutcome remember_replacing_keyed(MemoryEngine& engine, std::string_view region, const NewAtom& atom,
                                         std::string_view key);
std::vector<RememberOutcome> remember_replacing_keyed_batch(MemoryEngine& engine, std::string_view region,
                                                            std::span<const KeyedAtom> entries);

}  // namespace vorlane
