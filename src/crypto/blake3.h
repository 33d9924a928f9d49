#pragma once

#include <blake3.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/secret.h"

namespace vorlane {

// BLAKE3 as a plain value. Its digest has any length that is asked for.
class Blake3 {
 public:
  Blake3() noexcept { blake3_hasher_init(&state_); }

  // In key-derivation mode: digests of one context never equal those of another, or plain ones.
  explicit Blake3(std::string_view context) noexcept {
    blake3_hasher_init_derive_key_raw(&state_, context.data(), context.size());
  }

  Blake3& add(std::string_view bytes) noexcept {
    blake3_hasher_update(&state_, bytes.data(), bytes.size());
    return *this;
  }

  template <size_t N>
  std::array<uint8_t, N> finish() const noexcept {
    std::array<uint8_t, N> digest;
    blake3_hasher_finalize(&state_, digest.data(), N);
    return digest;
  }

 protected:
  blake3_hasher state_;
};

// BLAKE3 of private bytes, which is a MAC where it has a key. Its state holds the key and the last bytes that
// were added, so it is overwritten at the end.
class SecretBlake3 : private Blake3 {
 public:
  explicit SecretBlake3(const Key32* key) noexcept {
    if (key != nullptr) blake3_hasher_init_keyed(&state_, key->data());
  }
  ~SecretBlake3() { OPENSSL_cleanse(&state_, sizeof state_); }
  SecretBlake3(const SecretBlake3&) = delete;
  SecretBlake3& operator=(const SecretBlake3&) = delete;

  using Blake3::add;
  using Blake3::finish;
};

}  // namespace vorlane
