#include "crypto/content_cipher.h"

#include "base/byte_order.h"
#include "base/random.h"
#include "base/storage_error.h"
#include "crypto/aes_ctr.h"
#include "crypto/hmac.h"

namespace vorlane::content_cipher {
namespace {

constexpr size_t kNonceSize = sizeof(Nonce16);

// Covers everything before the tag, and the context.
Digest32 tag_of(const ContentKeys& keys, uint64_t context, std::string_view nonce_and_ciphertext) {
  std::array<uint8_t, 8> context_bytes;
  store_le<uint64_t>(context_bytes.data(), context);
  return HmacSha256(keys.mac_key).add(view(context_bytes)).add(nonce_and_ciphertext).finish();
}

}  // namespace

std::string seal(const ContentKeys& keys, uint64_t context, std::string_view plaintext) {
  const Nonce16 nonce = random_bytes<kNonceSize>();
  std::string sealed;
  sealed.reserve(plaintext.size() + kOverhead);
  sealed.append(view(nonce));
  sealed.resize(kNonceSize + plaintext.size());
  aes256_ctr(keys.encryption_key, nonce, plaintext, sealed.data() + kNonceSize);
  sealed.append(view(tag_of(keys, context, sealed)));
  return sealed;
}

SecretBytes open(const ContentKeys& keys, uint64_t context, std::string_view sealed) {
  if (sealed.size() < kOverhead) throw StorageError(StorageError::RegionSealTampered);
  const size_t size = sealed.size() - kOverhead;

  ByteReader reader(sealed);
  Nonce16 nonce;
  Digest32 tag;
  reader.take(nonce);
  const std::string_view ciphertext = reader.take(size);
  reader.take(tag);
  if (!ct_eq_32(tag, tag_of(keys, context, sealed.substr(0, kNonceSize + size))))
    throw StorageError(StorageError::RegionSealTampered);

  SecretBytes plaintext(size);
  aes256_ctr(keys.encryption_key, nonce, ciphertext, plaintext.data());
  return plaintext;
}

}  // namespace vorlane::content_cipher
