#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace vorlane {

class DatabaseCore;
class MemoryEngine;

enum class AtomVerdict : uint8_t {
  Authentic,  // its bytes were sealed under its key and for its id
  Tampered,
  KeyErased,  // the row is still there
  Missing,
  PlaintextUnattested,
};

std::string_view verdict_name(AtomVerdict verdict) noexcept;  // "authentic", ..., "plaintext_unattested"

struct AtomAttestation {
  int64_t atom_id;
  AtomVerdict verdict;
  bool aad_bound = false;                 // the key unwrapped, and the seal was tested with the atom's id
  std::optional<uint32_t> key_slot = {};  // as the row has it
  std::optional<uint64_t> key_gen = {};   // as that slot has it
};

// One attestation for each id, in their order, from the stored bytes. Expired atoms count like others, and
// damage to an atom is a verdict, never an error. Without ids only the second looks for the region.
std::vector<AtomAttestation> verify(MemoryEngine& engine, std::string_view region,
                                    std::span<const int64_t> ids);
std::vector<AtomAttestation> verify_without_model(DatabaseCore& database, std::string_view region,
                                                  std::span<const int64_t> ids);

}  // namespace vorlane
