#include "crypto/key_file.h"

#include <gtest/gtest.h>

#include <numeric>

#include "base/storage_error.h"
#include "support/hex.h"

namespace vorlane {
namespace {

constexpr uint64_t kFileId = 0x1122334455667788;
constexpr const char* kPassphrase = "correct horse";
const Kdf kIot = Kdf::argon2id(19456, 2, 1);

// The root key 00 01 02 ... under kPassphrase.
const std::string kAuthenticated = from_hex(
    "5359454b0100000088776655443322116465666768696a6b6c6d6e6f70717273004c00000200000001000000"
    "000003003ee520abe8d713a4ab0e47d20606862999f8138e5a8e89f01d9e9b18e52d7ef5261ef1647f68dd87"
    "0100000000000000000000000000000000000000000000000000000000000000000000000000000000000000"
    "000000000000000092c53d8e67e12a0e20da9bd2cea6fdd07fba5faa197e5ce82a34e3a36491373e");
const std::string kLegacy = from_hex(
    "5359454b0100000088776655443322116465666768696a6b6c6d6e6f70717273004c00000200000001000000"
    "000000003ee520abe8d713a4ab0e47d20606862999f8138e5a8e89f01d9e9b18e52d7ef5261ef1647f68dd87"
    "0100000000000000000000000000000000000000000000000000000000000000000000000000000000000000"
    "00000000000000007fd4cce5803cbc10e65c96f0f8cd75e795d2fee447f1da0b42aebe741e130199");
const std::string kBackup = from_hex(
    "4259454b01000000887766554433221100000300004c000002000000010000006465666768696a6b6c6d6e6f"
    "707172733ee520abe8d713a4ab0e47d20606862999f8138e5a8e89f01d9e9b18e52d7ef5261ef1647f68dd87"
    "010000001c6d02e4955a037856e4dc0bb1daced6654f492a0e214d04cf3d4233f88bf2ca");

Key32 sample_root_key() {
  Key32 key;
  std::iota(key.begin(), key.end(), 0);
  return key;
}

template <class Open>
std::string error_of(Open open) {
  try {
    open();
    return "";
  } catch (const StorageError& error) {
    return error.debug_text();
  }
}

std::string parse_error(const std::string& bytes, const char* passphrase = kPassphrase) {
  return error_of([&] { KeyFile::parse(bytes, passphrase, kFileId); });
}

std::string backup_error(const std::string& bytes, const char* passphrase = kPassphrase) {
  return error_of([&] { KeyBackup::open(bytes, passphrase); });
}

std::string with_byte(std::string bytes, size_t place, char byte) {
  bytes[place] = byte;
  return bytes;
}

TEST(KeyFile, GoldenBytes) {
  for (const std::string& bytes : {kAuthenticated, kLegacy}) {
    const UnlockedKeyFile unlocked = KeyFile::parse(bytes, kPassphrase, kFileId);
    EXPECT_EQ(unlocked.file.encode(), bytes);
    EXPECT_EQ(unlocked.file.kdf, kIot);
    EXPECT_EQ(unlocked.keys.audit_key, derive_root_subkeys(sample_root_key()).audit_key);
    EXPECT_EQ(unlocked.region_keys.mac_key, derive_region_store_keys(sample_root_key()).mac_key);

    KeyFile same = unlocked.file;
    same.rewrap(sample_root_key(), same.salt, derive_kek(kIot, kPassphrase, same.salt));
    EXPECT_EQ(same.encode(), bytes);
  }
}

TEST(KeyFile, EveryFieldIsChecked) {
  const struct {
    size_t place;
    char byte;
    const char* error;
  } cases[] = {
      {0, 0, "InvalidKeyFileMagic"},
      {4, 2, "UnsupportedVersion(2)"},
      {8, 0, "KeyFileMismatch"},
      {16, 0, "BadPassphrase"},     // salt
      {33, 0x20, "BadPassphrase"},  // memory
      {36, 3, "BadPassphrase"},     // passes
      {40, 2, "BadPassphrase"},     // lanes
      {44, 1, "KeyFileIntegrity"},  // cipher
      {44, 2, "UnsupportedCipher(2)"},
      {45, 1, "Io(Custom(\"PBKDF2 iterations too low: 19456 (minimum 600000)\"))"},
      {45, 2, "UnsupportedKdf(2)"},
      {46, 0, "KeyFileIntegrity"},  // flags
      {46, 1, "KeyFileIntegrity"},
      {46, 2, "KeyFileIntegrity"},
      {48, 0, "BadPassphrase"},     // wrapped root key
      {88, 2, "KeyFileIntegrity"},  // key binding
      {92, 1, "KeyFileIntegrity"},  // spare fields
      {132, 1, "KeyFileIntegrity"},
      {136, 1, "KeyFileIntegrity"},
      {136, 2, "KeyFileIntegrity"},
      {139, 1, "KeyFileIntegrity"},  // reserved
      {140, 0, "KeyFileIntegrity"},  // tag
  };
  for (const auto& [place, byte, error] : cases)
    EXPECT_EQ(parse_error(with_byte(kAuthenticated, place, byte)), error) << "byte " << place;
  EXPECT_EQ(parse_error(kAuthenticated, "wrong"), "BadPassphrase");
  EXPECT_EQ(parse_error(kLegacy, "wrong"), "KeyFileIntegrity");
}

TEST(KeyFile, KeepsTheRootKeyThroughItsLife) {
  const UnlockedKeyFile created = KeyFile::create("first", 5, kIot);
  KeyFile file = KeyFile::decode(created.file.encode());
  const Key32 root_key = file.unlock(derive_kek(kIot, "first", file.salt));

  const Salt16 salt = {1, 2, 3};
  file.cipher = 1;
  file.pending = 1;
  file.rewrap(root_key, salt, derive_kek(kIot, "second", salt));
  EXPECT_EQ(file.cipher + file.pending, 0);
  EXPECT_EQ(error_of([&] { KeyFile::parse(file.encode(), "first", 5); }), "BadPassphrase");
  EXPECT_EQ(KeyFile::parse(file.encode(), "second", 5).keys.page_key, created.keys.page_key);

  KeyFile upgraded = file;
  upgraded.flags = KeyFile::kAuthenticated;
  upgraded.reseal(derive_keyfile_data_mac_key(created.keys.mac_key));
  EXPECT_EQ(KeyFile::parse(upgraded.encode(), "second", 5).file.flags, KeyFile::kAuthenticated);

  const KeyBackup backup{5, kIot, file.flags, 77, root_key};
  const KeyBackup opened = KeyBackup::open(backup.seal("third"), "third");
  const KeyFile restored =
      KeyFile::restore_from_backup(opened, file.flags, salt, derive_kek(kIot, "fourth", salt));
  const UnlockedKeyFile unlocked = KeyFile::parse(restored.encode(), "fourth", 5);
  EXPECT_EQ(unlocked.keys.page_key, created.keys.page_key);
  EXPECT_EQ(unlocked.file.key_binding, 77);
}

TEST(KeyBackup, GoldenBytesAndChanges) {
  const KeyBackup backup = KeyBackup::open(kBackup, kPassphrase);
  EXPECT_EQ(backup.root_key, sample_root_key());
  EXPECT_EQ(backup.file_id, kFileId);
  EXPECT_EQ(backup.key_binding, 1);

  const struct {
    size_t place;
    char byte;
    const char* error;
  } cases[] = {
      {0, 0x53, "InvalidMagic { expected: 1262836034, found: 1262836051 }"},
      {4, 0, "UnsupportedVersion(0)"},
      {8, 0, "KeyFileIntegrity"},
      {16, 2, "UnsupportedCipher(2)"},
      {17, 2, "UnsupportedKdf(2)"},
      {18, 2, "KeyFileIntegrity"},
      {32, 0, "KeyFileIntegrity"},
      {48, 0, "KeyFileIntegrity"},
      {88, 0, "KeyFileIntegrity"},
      {123, 0, "KeyFileIntegrity"},
  };
  for (const auto& [place, byte, error] : cases)
    EXPECT_EQ(backup_error(with_byte(kBackup, place, byte)), error) << "byte " << place;
  EXPECT_EQ(backup_error(kBackup, "wrong"), "KeyFileIntegrity");
}

}  // namespace
}  // namespace vorlane
