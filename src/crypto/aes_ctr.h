#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/secret.h"

namespace vorlane {

// The first counter block of an encryption. Under one key none may ever be used twice.
using Nonce16 = std::array<uint8_t, 16>;

// AES-256 in counter mode, which encrypts and decrypts alike. `to` takes as many bytes as `from` has and may
// be the same memory. Nothing is allocated, and no trace of the key stays behind.
void aes256_ctr(const Key32& key, const Nonce16& nonce, std::string_view from, char* to);

}  // namespace vorlane
