#pragma once

#include "base/secret.h"
#include "crypto/hmac.h"

namespace vorlane {

// Each key serves one purpose. They all come from the root key of a database, from the key of a memory region
// or from that of one sealed item, by HKDF-SHA256 with a label for each purpose.

struct RootSubkeys {
  Key32 page_key;  // encrypts pages
  Key32 mac_key;   // authenticates pages and commit slots
  Key32 audit_key;
};

struct RegionStoreKeys {
  Key32 wrap_key;  // wraps the keys of memory regions
  Key32 mac_key;   // authenticates the records of the key stores
};

struct ContentKeys {
  Key32 encryption_key;
  Key32 mac_key;
};

RootSubkeys derive_root_subkeys(const Key32& root_key) noexcept;
RegionStoreKeys derive_region_store_keys(const Key32& root_key) noexcept;
ContentKeys derive_content_keys(const Key32& content_key) noexcept;
Key32 derive_atom_wrap_key(const Key32& region_key) noexcept;
Key32 derive_identity_mac_key(const Key32& region_key) noexcept;

// The key of a key file's tag, from RootSubkeys::mac_key.
Key32 derive_keyfile_data_mac_key(const Key32& mac_key) noexcept;

// The keys of those tags that must be checked before there is a root key, from the key of the passphrase.
Key32 derive_legacy_keyfile_mac_key(const Key32& kek) noexcept;
Key32 derive_key_backup_mac_key(const Key32& kek) noexcept;

// Tells whether pages were written under these keys, without revealing them: every commit slot holds it.
Digest32 derive_key_check(const RootSubkeys& keys) noexcept;

}  // namespace vorlane
