#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/ids.h"
#include "base/secret.h"
#include "crypto/aes_ctr.h"
#include "crypto/hmac.h"
#include "page/page.h"

namespace vorlane {

// Seals the pages of one database for its file and opens them again: nonce, AES-256-CTR, then a tag that also
// covers the page's number and the database's key binding. Immutable: any number of threads use it at once,
// and nothing is allocated.
class PageCipher {
 public:
  using Body = std::array<uint8_t, kPageSize>;
  using Sealed = std::span<char, kSealedPageSize>;
  using ConstSealed = std::span<const char, kSealedPageSize>;

  PageCipher(const Key32& page_key, const Key32& mac_key, uint32_t key_binding) noexcept;

  void encrypt_page(PageId id, const Body& body, Sealed sealed) const;

  // The same for those who seal many pages: drawing their nonces together costs hardly more than drawing one.
  // The nonce is fresh from fill_random() and serves this page alone.
  void encrypt_page(PageId id, const Body& body, const Nonce16& nonce, Sealed sealed) const;

  // Throws `PageTampered`, and leaves the body as it was, for anything but what was sealed here as this page.
  void decrypt_page(PageId id, ConstSealed sealed, Body& body) const;

 private:
  Digest32 page_mac(PageId id, std::string_view nonce_and_ciphertext) const noexcept;

  Key32 page_key_;
  HmacSha256 page_mac_state_;  // keyed, and has taken in the key binding
};

}  // namespace vorlane
