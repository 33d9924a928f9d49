#include "crypto/subkeys.h"

#include "crypto/labels.h"

namespace vorlane {
namespace {

constexpr std::array<uint8_t, 32> kNoSalt = {};

// Differs from "no salt", so that a key file's tag has no relation to any other subkey.
constexpr std::array<uint8_t, 32> kKeyFileSalt = {
    0x9A, 0x41, 0x0C, 0xE7, 0x5D, 0x23, 0xB8, 0x6F, 0x14, 0xD2, 0x7E, 0x95, 0x3B, 0xC6, 0x08, 0xF1,
    0x62, 0xAD, 0x57, 0x1E, 0xE3, 0x89, 0x30, 0xCB, 0x76, 0x0F, 0xB4, 0x5A, 0xD8, 0x21, 0x9C, 0x43};

// HKDF-SHA256 (RFC 5869) with outputs of one block.
class Hkdf {
 public:
  explicit Hkdf(const Key32& input_key, const std::array<uint8_t, 32>& salt = kNoSalt) noexcept
      : extracted_(HmacSha256(view(salt)).add(view(input_key)).finish_key()) {}

  Key32 expand(std::string_view label) const noexcept {
    HmacSha256 mac = extracted_;
    return mac.add(label).add("\x01").finish_key();
  }

 private:
  HmacSha256 extracted_;  // keyed with the extracted key
};

}  // namespace

RootSubkeys derive_root_subkeys(const Key32& root_key) noexcept {
  const Hkdf hkdf(root_key);
  return {hkdf.expand(label::kPageKey), hkdf.expand(label::kDataMacKey), hkdf.expand(label::kAuditKey)};
}

RegionStoreKeys derive_region_store_keys(const Key32& root_key) noexcept {
  const Hkdf hkdf(root_key);
  return {hkdf.expand(label::kRegionWrapKey), hkdf.expand(label::kRegionStoreMacKey)};
}

ContentKeys derive_content_keys(const Key32& content_key) noexcept {
  const Hkdf hkdf(content_key);
  return {hkdf.expand(label::kContentEncryptionKey), hkdf.expand(label::kContentMacKey)};
}

Key32 derive_atom_wrap_key(const Key32& region_key) noexcept {
  return Hkdf(region_key).expand(label::kAtomWrapKey);
}

Key32 derive_identity_mac_key(const Key32& region_key) noexcept {
  return Hkdf(region_key).expand(label::kIdentityMacKey);
}

Key32 derive_keyfile_data_mac_key(const Key32& mac_key) noexcept {
  return Hkdf(mac_key, kKeyFileSalt).expand(label::kKeyFileDataMacKey);
}

Key32 derive_legacy_keyfile_mac_key(const Key32& kek) noexcept {
  return Hkdf(kek).expand(label::kLegacyKeyFileMacKey);
}

Key32 derive_key_backup_mac_key(const Key32& kek) noexcept {
  return Hkdf(kek).expand(label::kKeyBackupMacKey);
}

Digest32 derive_key_check(const RootSubkeys& keys) noexcept {
  return hmac_sha256(keys.mac_key, view(keys.page_key));
}

}  // namespace vorlane
