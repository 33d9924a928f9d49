#include "crypto/page_cipher.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/random.h"
#include "base/storage_error.h"

namespace vorlane {
namespace {

constexpr size_t kCiphertext = sizeof(Nonce16);
constexpr size_t kTag = kCiphertext + kPageSize;
static_assert(kTag + sizeof(Digest32) == kSealedPageSize);

std::array<uint8_t, 4> little_endian(uint32_t number) noexcept {
  std::array<uint8_t, 4> bytes;
  store_le<uint32_t>(bytes.data(), number);
  return bytes;
}

}  // namespace

PageCipher::PageCipher(const Key32& page_key, const Key32& mac_key, uint32_t key_binding) noexcept
    : page_key_(page_key), page_mac_state_(mac_key) {
  page_mac_state_.add(view(little_endian(key_binding)));
}

Digest32 PageCipher::page_mac(PageId id, std::string_view nonce_and_ciphertext) const noexcept {
  HmacSha256 mac = page_mac_state_;
  return mac.add(view(little_endian(id))).add(nonce_and_ciphertext).finish();
}

void PageCipher::encrypt_page(PageId id, const Body& body, Sealed sealed) const {
  encrypt_page(id, body, random_bytes<sizeof(Nonce16)>(), sealed);
}

void PageCipher::encrypt_page(PageId id, const Body& body, const Nonce16& nonce, Sealed sealed) const {
  std::copy(nonce.begin(), nonce.end(), sealed.begin());
  aes256_ctr(page_key_, nonce, view(body), sealed.data() + kCiphertext);
  const Digest32 tag = page_mac(id, {sealed.data(), kTag});
  std::copy(tag.begin(), tag.end(), sealed.begin() + kTag);
}

void PageCipher::decrypt_page(PageId id, ConstSealed sealed, Body& body) const {
  ByteReader reader({sealed.data(), sealed.size()});
  Nonce16 nonce;
  Digest32 tag;
  reader.take(nonce);
  const std::string_view ciphertext = reader.take(kPageSize);
  reader.take(tag);
  if (!ct_eq_32(tag, page_mac(id, {sealed.data(), kTag}))) throw StorageError(StorageError::PageTampered, id);
  aes256_ctr(page_key_, nonce, ciphertext, reinterpret_cast<char*>(body.data()));
}

}  // namespace vorlane
