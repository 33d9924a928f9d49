#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/bytes.h"
#include "base/secret.h"
#include "crypto/sha256.h"

namespace vorlane {

// HMAC-SHA256 as a plain value. A copy goes on from the same state, so whoever computes many tags under one
// key keeps the keyed state and starts each tag from a copy. It is overwritten when it ends.
class HmacSha256 {
 public:
  explicit HmacSha256(std::string_view key) noexcept;
  explicit HmacSha256(const Key32& key) noexcept : HmacSha256(view(key)) {}
  HmacSha256(const HmacSha256&) = default;
  HmacSha256& operator=(const HmacSha256&) = default;
  ~HmacSha256() { OPENSSL_cleanse(this, sizeof *this); }

  HmacSha256& add(std::string_view bytes) noexcept {
    inner_.add(bytes);
    return *this;
  }

  // Either ends the computation.
  Digest32 finish() noexcept;
  Key32 finish_key() noexcept;

 private:
  void finish(Digest32& tag) noexcept;

  Sha256 inner_;  // has taken in the inner key block, then the message
  Sha256 outer_;  // has taken in the outer key block
};

inline Digest32 hmac_sha256(const Key32& key, std::string_view message) noexcept {
  return HmacSha256(key).add(message).finish();
}

// Whether two tags are equal, in a time that does not tell where they differ.
inline bool ct_eq_32(const Digest32& a, const Digest32& b) noexcept {
  return CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}
inline bool ct_eq_16(const std::array<uint8_t, 16>& a, const std::array<uint8_t, 16>& b) noexcept {
  return CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

inline bool verify_mac(const Key32& key, std::string_view message, const Digest32& tag) noexcept {
  return ct_eq_32(hmac_sha256(key, message), tag);
}

}  // namespace vorlane
