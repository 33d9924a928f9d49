#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "crypto/subkeys.h"

namespace vorlane::content_cipher {

// Seals secrets of any length that are kept inside ordinary values: nonce (16 bytes), ciphertext, tag (32).
inline constexpr size_t kOverhead = 48;

// `context` names the item that is sealed. It is no part of the result, but nothing else opens it.
std::string seal(const ContentKeys& keys, uint64_t context, std::string_view plaintext);

// Throws `RegionSealTampered` for whatever `seal` did not make with the same keys and context.
SecretBytes open(const ContentKeys& keys, uint64_t context, std::string_view sealed);

}  // namespace vorlane::content_cipher
