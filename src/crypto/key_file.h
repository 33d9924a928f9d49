#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "crypto/kdf.h"
#include "crypto/key_wrap.h"
#include "crypto/subkeys.h"

namespace vorlane {

struct KeyBackup;
struct UnlockedKeyFile;

// The key file that lies beside a database, as it is stored. It holds the root key only wrapped, under the
// key that comes from the passphrase.
struct KeyFile {
  static constexpr size_t kSize = 172;
  static constexpr uint32_t kMagic = 0x4B455953;

  enum Flag : uint16_t {
    kAuthenticated = 1,    // the tag hangs on the root key, and commit slots must carry tags
    kCurrentAuditLog = 2,  // the audit log must have its current format; never without the first
  };

  uint64_t file_id = 0;  // ties it to one database file
  Salt16 salt = {};
  Kdf kdf = {};
  uint8_t cipher = 0;
  uint16_t flags = 0;
  WrappedKey wrapped_root_key = {};
  uint32_t key_binding = 0;  // goes into the tag of every page
  WrappedKey spare_key = {};
  uint32_t spare_key_binding = 0;
  uint8_t pending = 0;
  Digest32 tag = {};

  // Makes a root key and its key file.
  static UnlockedKeyFile create(std::string_view passphrase, uint64_t file_id, const Kdf& kdf);

  // Reads, checks and unlocks the key file of the database `file_id`.
  static UnlockedKeyFile parse(std::string_view bytes, std::string_view passphrase, uint64_t file_id);

  // The key file of a restored database, under the key of its new passphrase.
  static KeyFile restore_from_backup(const KeyBackup& backup, uint16_t flags, const Salt16& salt,
                                     const Key32& kek);

  // The stored form, kSize bytes, and back. Decoding checks the fields but not the tag.
  std::string encode() const;
  static KeyFile decode(std::string_view bytes);

  // The root key. Throws `BadPassphrase` for a wrong key and `KeyFileIntegrity` for a wrong tag; which one a
  // wrong passphrase gives depends on what the tag hangs on.
  Key32 unlock(const Key32& kek) const;

  // Puts the root key under the key of another passphrase, and seals the file.
  void rewrap(const Key32& root_key, const Salt16& new_salt, const Key32& new_kek);

  // Makes the tag anew after a change of an authenticated key file; `mac_key` is
  // derive_keyfile_data_mac_key().
  void reseal(const Key32& mac_key);

 private:
  std::string body() const;  // all but the tag
  void seal(const Key32& mac_key);
};

struct UnlockedKeyFile {
  KeyFile file;
  RootSubkeys keys;
  RegionStoreKeys region_keys;
};

// What a key backup holds: the root key, under a passphrase of its own, and what a new key file needs beside
// it.
struct KeyBackup {
  static constexpr size_t kSize = 124;
  static constexpr uint32_t kMagic = 0x4B455942;

  uint64_t file_id = 0;
  Kdf kdf = {};
  uint16_t flags = 0;
  uint32_t key_binding = 0;
  Key32 root_key;

  std::string seal(std::string_view passphrase) const;
  static KeyBackup open(std::string_view bytes, std::string_view passphrase);
};

}  // namespace vorlane
