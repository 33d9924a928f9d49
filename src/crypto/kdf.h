#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/secret.h"

namespace vorlane {

using Salt16 = std::array<uint8_t, 16>;

// How a passphrase is stretched to a key: the identifier and the three numbers that key files store.
struct Kdf {
  enum Id : uint8_t { Argon2id = 0, Pbkdf2 = 1 };

  static Kdf argon2id(uint32_t memory_kib, uint32_t passes, uint32_t lanes) {
    return {Argon2id, {memory_kib, passes, lanes}};
  }
  static Kdf pbkdf2(uint32_t iterations) { return {Pbkdf2, {iterations, 0, 0}}; }

  bool operator==(const Kdf&) const = default;

  Id id;
  std::array<uint32_t, 3> parameters;
};

// Parameters that are too weak, or that this machine cannot serve, throw `Io`.
void check_kdf(const Kdf& kdf);

// The key-encryption key of a passphrase; slow on purpose. The parameters are checked first.
Key32 derive_kek(const Kdf& kdf, std::string_view passphrase, const Salt16& salt);

}  // namespace vorlane
