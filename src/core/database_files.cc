#include "core/database_files.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>

#include "base/byte_order.h"
#include "base/storage_error.h"
#include "base/utf8.h"
#include "core/atom_store.h"
#include "core/audit/log.h"
#include "core/region_store.h"
#include "crypto/key_file.h"
#include "io/directory.h"
#include "io/durable_file.h"

namespace vorlane {

std::string key_file_path(const std::string& database_path) { return database_path + ".vorlane-keys"; }
std::string unnamed_database_path(const std::string& database_path) { return database_path + ".vorlane-new"; }

DatabaseFile open_database_file(const std::string& path) {
  LockedFile file(File::open(path, O_RDWR));
  std::array<char, FileHeader::kSize> header;
  if (file->read_at(0, header) < header.size())
    throw StorageError::io("the file is too short for a database");
  return {std::move(file), FileHeader::decode({header.data(), header.size()})};
}

bool is_file_of_a_database(const std::string& path) {
  std::error_code absent;
  if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(path, absent))) return false;
  std::array<char, sizeof(uint32_t)> begin = {};
  open_regular_file(path, Access::Read).read_at(0, begin);
  const uint32_t magics[] = {FileHeader::kMagic, KeyFile::kMagic, AuditHeader::kMagic,
                             RegionKeyStore::kKind.magic, AtomKeyStore::kKind.magic};
  return std::ranges::count(magics, load_le<uint32_t>(begin.data())) > 0;
}

bool has_keys(const FileHeader& header, const RootSubkeys& keys) {
  const Digest32 key_check = derive_key_check(keys);
  bool has_others = false;
  for (const CommitSlot& slot : header.slots) {
    if (!slot.checksum_ok()) continue;
    if (slot.key_check == key_check) return true;
    has_others = true;
  }
  return !has_others;
}

std::string read_whole_file(const std::string& path, size_t size) {
  const File file = open_regular_file(path, Access::Read);
  if (const uint64_t found = file.size(); found != size)
    throw StorageError::io(
        fmt::format("{} has incorrect size: expected {} bytes, found {}", to_utf8_lossy(path), size, found));
  std::string bytes(size + 1, '\0');
  if (file.read_at(0, bytes) != size)
    throw StorageError::io(fmt::format("{} changed size while it was being read", to_utf8_lossy(path)));
  bytes.pop_back();
  return bytes;
}

bool is_left_unread(const StorageError& error) {
  if (error.kind() != StorageError::Io) return false;
  const int code = error.io_error().code;
  return code != ENOENT && code != 0;  // 0: it has a wrong size or content
}

}  // namespace vorlane
