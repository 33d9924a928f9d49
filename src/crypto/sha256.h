#pragma once

#include <openssl/sha.h>

#include <array>
#include <cstdint>
#include <string_view>

namespace vorlane {

using Digest32 = std::array<uint8_t, 32>;

// SHA-256 as a plain value: a copy goes on from the same state, and nothing is allocated.
class Sha256 {
 public:
  Sha256() noexcept;

  void add(std::string_view bytes) noexcept;

  // Ends the computation: the value may only be destroyed or assigned to after it.
  void finish(Digest32& digest) noexcept;

 private:
  SHA256_CTX state_;
};

}  // namespace vorlane
