#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "mem/atoms/new_atom.h"

namespace vorlane {

class RegionView;
class RegionWrite;

// A request to remember an atom under an idempotency key. Neither is stored, only their MACs, as hexadecimal
// digits. The atom must outlive it.
struct KeyedRequest {
  const NewAtom* atom;
  Text key_mac;      // of the atom's kind and the key
  Text request_mac;  // of that and all that the caller said
};

// `mac_key` is null for a plaintext region, whose MACs are plain digests.
KeyedRequest make_keyed_request(const Key32* mac_key, std::string_view key, const NewAtom& atom,
                                const Provenance& provenance = {});

// The live atom that a key is bound to.
struct IdempotencyBinding {
  int64_t atom_id;
  bool same_request;  // it was stored for the very request that asks now
};
using IdempotencyBindings = std::vector<std::optional<IdempotencyBinding>>;

// One for each request. A key whose atom is no longer live counts as unbound.
IdempotencyBindings lookup_idempotency_bindings(const RegionView& view,
                                                std::span<const KeyedRequest> requests);

// The atom that each of the keys names, live or not.
std::vector<std::optional<int64_t>> bound_atoms(const RegionView& view,
                                                std::span<const KeyedRequest> requests);

// Takes the place of the binding that the key had, live or not.
void bind_idempotency_key(RegionWrite& write, const KeyedRequest& request, int64_t atom_id);

}  // namespace vorlane
