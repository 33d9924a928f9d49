#pragma once

#include <cstdint>
#include <optional>

#include "base/secret.h"

namespace vorlane {

// AES-256 key wrap (RFC 3394): a key under another key, with a check of its own.
using WrappedKey = SecretArray<40>;

WrappedKey aes_kw_wrap(const Key32& kek, const Key32& key);

// Throws `KeyUnwrapFailed` when it was wrapped under another key or has changed since.
Key32 aes_kw_unwrap(const Key32& kek, const WrappedKey& wrapped);

// The same for those who have an answer of their own to a wrong key.
std::optional<Key32> try_aes_kw_unwrap(const Key32& kek, const WrappedKey& wrapped);

}  // namespace vorlane
