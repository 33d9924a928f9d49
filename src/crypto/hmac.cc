#include "crypto/hmac.h"

#include <algorithm>

namespace vorlane {

HmacSha256::HmacSha256(std::string_view key) noexcept {
  SecretArray<64> block;
  if (key.size() <= block.size()) {
    std::copy(key.begin(), key.end(), block.begin());
  } else {
    Key32 digest;
    Sha256 hash;
    hash.add(key);
    hash.finish(digest);
    std::copy(digest.begin(), digest.end(), block.begin());
  }
  for (uint8_t& byte : block) byte ^= 0x36;
  inner_.add(view(block));
  for (uint8_t& byte : block) byte ^= 0x36 ^ 0x5C;
  outer_.add(view(block));
}

void HmacSha256::finish(Digest32& tag) noexcept {
  inner_.finish(tag);
  outer_.add(view(tag));
  outer_.finish(tag);
}

Digest32 HmacSha256::finish() noexcept {
  Digest32 tag;
  finish(tag);
  return tag;
}

Key32 HmacSha256::finish_key() noexcept {
  Key32 key;
  finish(key);
  return key;
}

}  // namespace vorlane
