#include "crypto/key_file.h"

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/random.h"
#include "base/storage_error.h"
#include "crypto/hmac.h"

namespace vorlane {
namespace {

constexpr uint32_t kVersion = 1;
constexpr uint8_t kNewestCipher = 1;  // a request of old times that is served with AES-256-CTR, like 0
constexpr size_t kReservedSize = 3;
constexpr size_t kTagSize = sizeof(Digest32);

void check_version(uint32_t version) {
  if (version != kVersion) throw StorageError(StorageError::UnsupportedVersion, version);
}

void check_algorithms(uint8_t cipher, uint8_t kdf) {
  if (cipher > kNewestCipher) throw StorageError(StorageError::UnsupportedCipher, cipher);
  if (kdf > Kdf::Pbkdf2) throw StorageError(StorageError::UnsupportedKdf, kdf);
}

void check_flags(uint16_t flags) {
  constexpr uint16_t kBoth = KeyFile::kAuthenticated | KeyFile::kCurrentAuditLog;
  if (flags != 0 && flags != KeyFile::kAuthenticated && flags != kBoth)
    throw StorageError(StorageError::KeyFileIntegrity);
}

void take_parameters(ByteReader& reader, Kdf& kdf) {
  for (uint32_t& parameter : kdf.parameters) parameter = reader.take<uint32_t>();
}

void append_parameters(std::string& bytes, const Kdf& kdf) {
  for (const uint32_t parameter : kdf.parameters) append_le<uint32_t>(bytes, parameter);
}

Key32 unwrap_root_key(const Key32& kek, const WrappedKey& wrapped) {
  if (const auto root_key = try_aes_kw_unwrap(kek, wrapped)) return *root_key;
  throw StorageError(StorageError::BadPassphrase);
}

Key32 tag_key_of_root(const Key32& root_key) {
  return derive_keyfile_data_mac_key(derive_root_subkeys(root_key).mac_key);
}

UnlockedKeyFile with_keys(const KeyFile& file, const Key32& root_key) {
  return {file, derive_root_subkeys(root_key), derive_region_store_keys(root_key)};
}

Key32 new_root_key() {
  Key32 key;
  fill_random(key);
  return key;
}

}  // namespace

UnlockedKeyFile KeyFile::create(std::string_view passphrase, uint64_t file_id, const Kdf& kdf) {
  KeyFile file;
  file.file_id = file_id;
  file.kdf = kdf;
  file.flags = kAuthenticated | kCurrentAuditLog;
  file.key_binding = 1;

  const auto salt = random_bytes<sizeof(Salt16)>();
  const Key32 root_key = new_root_key();
  file.rewrap(root_key, salt, derive_kek(kdf, passphrase, salt));
  return with_keys(file, root_key);
}

UnlockedKeyFile KeyFile::parse(std::string_view bytes, std::string_view passphrase, uint64_t file_id) {
  const KeyFile file = decode(bytes);
  if (file.file_id != file_id) throw StorageError(StorageError::KeyFileMismatch);
  return with_keys(file, file.unlock(derive_kek(file.kdf, passphrase, file.salt)));
}

KeyFile KeyFile::restore_from_backup(const KeyBackup& backup, uint16_t flags, const Salt16& salt,
                                     const Key32& kek) {
  check_flags(flags);
  KeyFile file;
  file.file_id = backup.file_id;
  file.kdf = backup.kdf;
  file.flags = flags;
  file.key_binding = backup.key_binding;
  file.rewrap(backup.root_key, salt, kek);
  return file;
}

std::string KeyFile::body() const {
  std::string bytes;
  bytes.reserve(kSize);
  append_le<uint32_t>(bytes, KeyFile::kMagic);
  append_le<uint32_t>(bytes, kVersion);
  append_le<uint64_t>(bytes, file_id);
  bytes.append(view(salt));
  append_parameters(bytes, kdf);
  append_le<uint8_t>(bytes, cipher);
  append_le<uint8_t>(bytes, kdf.id);
  append_le<uint16_t>(bytes, flags);
  bytes.append(view(wrapped_root_key));
  append_le<uint32_t>(bytes, key_binding);
  bytes.append(view(spare_key));
  append_le<uint32_t>(bytes, spare_key_binding);
  append_le<uint8_t>(bytes, pending);
  bytes.append(kReservedSize, '\0');
  return bytes;
}

std::string KeyFile::encode() const { return body().append(view(tag)); }

KeyFile KeyFile::decode(std::string_view bytes) {
  ByteReader reader(bytes);
  if (reader.take<uint32_t>() != KeyFile::kMagic) throw StorageError(StorageError::InvalidKeyFileMagic);
  check_version(reader.take<uint32_t>());

  KeyFile file;
  file.file_id = reader.take<uint64_t>();
  reader.take(file.salt);
  take_parameters(reader, file.kdf);
  file.cipher = reader.take<uint8_t>();
  const auto kdf_id = reader.take<uint8_t>();
  check_algorithms(file.cipher, kdf_id);
  file.kdf.id = Kdf::Id{kdf_id};
  file.flags = reader.take<uint16_t>();
  check_flags(file.flags);
  reader.take(file.wrapped_root_key);
  file.key_binding = reader.take<uint32_t>();
  reader.take(file.spare_key);
  file.spare_key_binding = reader.take<uint32_t>();
  file.pending = reader.take<uint8_t>();
  const bool reserved_is_zero = reader.take(kReservedSize) == std::string_view("\0\0\0", kReservedSize);
  if (file.pending > 1 || !reserved_is_zero) throw StorageError(StorageError::KeyFileIntegrity);
  reader.take(file.tag);
  return file;
}

Key32 KeyFile::unlock(const Key32& kek) const {
  const auto check_tag = [this](const Key32& mac_key) {
    if (!verify_mac(mac_key, body(), tag)) throw StorageError(StorageError::KeyFileIntegrity);
  };
  if ((flags & kAuthenticated) == 0) check_tag(derive_legacy_keyfile_mac_key(kek));
  const Key32 root_key = unwrap_root_key(kek, wrapped_root_key);
  if ((flags & kAuthenticated) != 0) check_tag(tag_key_of_root(root_key));
  return root_key;
}

void KeyFile::rewrap(const Key32& root_key, const Salt16& new_salt, const Key32& new_kek) {
  salt = new_salt;
  wrapped_root_key = aes_kw_wrap(new_kek, root_key);
  seal((flags & kAuthenticated) != 0 ? tag_key_of_root(root_key) : derive_legacy_keyfile_mac_key(new_kek));
}

void KeyFile::reseal(const Key32& mac_key) {
  VORLANE_CHECK((flags & kAuthenticated) != 0, "the tag of this key file hangs on its passphrase");
  seal(mac_key);
}

void KeyFile::seal(const Key32& mac_key) {
  cipher = 0;
  pending = 0;
  tag = hmac_sha256(mac_key, body());
}

std::string KeyBackup::seal(std::string_view passphrase) const {
  const auto salt = random_bytes<sizeof(Salt16)>();
  const Key32 kek = derive_kek(kdf, passphrase, salt);

  std::string bytes;
  bytes.reserve(kSize);
  append_le<uint32_t>(bytes, KeyBackup::kMagic);
  append_le<uint32_t>(bytes, kVersion);
  append_le<uint64_t>(bytes, file_id);
  append_le<uint8_t>(bytes, 0);  // cipher
  append_le<uint8_t>(bytes, kdf.id);
  append_le<uint16_t>(bytes, flags);
  append_parameters(bytes, kdf);
  bytes.append(view(salt));
  bytes.append(view(aes_kw_wrap(kek, root_key)));
  append_le<uint32_t>(bytes, key_binding);
  return bytes.append(view(hmac_sha256(derive_key_backup_mac_key(kek), bytes)));
}

KeyBackup KeyBackup::open(std::string_view bytes, std::string_view passphrase) {
  ByteReader reader(bytes);
  const auto magic = reader.take<uint32_t>();
  if (magic != KeyBackup::kMagic) throw StorageError(StorageError::InvalidMagic, KeyBackup::kMagic, magic);
  check_version(reader.take<uint32_t>());

  KeyBackup backup;
  backup.file_id = reader.take<uint64_t>();
  const auto cipher = reader.take<uint8_t>();
  const auto kdf_id = reader.take<uint8_t>();
  check_algorithms(cipher, kdf_id);
  backup.kdf.id = Kdf::Id{kdf_id};
  backup.flags = reader.take<uint16_t>();
  check_flags(backup.flags);
  take_parameters(reader, backup.kdf);
  Salt16 salt;
  reader.take(salt);
  WrappedKey wrapped;
  reader.take(wrapped);
  backup.key_binding = reader.take<uint32_t>();
  Digest32 tag;
  reader.take(tag);

  const Key32 kek = derive_kek(backup.kdf, passphrase, salt);
  if (!verify_mac(derive_key_backup_mac_key(kek), bytes.substr(0, kSize - kTagSize), tag))
    throw StorageError(StorageError::KeyFileIntegrity);
  backup.root_key = unwrap_root_key(kek, wrapped);
  return backup;
}

}  // namespace vorlane
