#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/storage_error.h"
#include "crypto/hmac.h"

namespace vorlane {

// The files of the audit log, byte for byte. docs/file-format.md draws them.

// The audit key of a database, hashed once: every tag starts from a copy of it.
using AuditKey = HmacSha256;

// An error that has only a text, as nearly all of the audit log's have.
inline StorageError audit_error(std::string text) { return StorageError::io(std::move(text)); }

// What an error says inside the text of another one.
inline std::string error_cause(const StorageError& error) {
  return error.kind() == StorageError::Io ? error.io_error().message() : error.what();
}

// Begins every segment.
struct AuditHeader {
  static constexpr uint32_t kMagic = 0x41554454;
  static constexpr size_t kSize = 64;
  static constexpr size_t kCountOffset = 24;

  uint32_t version = 2;         // 1: every segment has a chain of its own
  uint64_t binding = 0;         // the file_id of the database
  uint64_t created_ns = 0;      // since 1970
  uint64_t entry_count = 0;     // advisory: no tag covers it
  Digest32 predecessor_seed{};  // the last tag of the segment before, or zeros

  std::string encode() const;

  // Throws `InvalidMagic` or `UnsupportedVersion`.
  static AuditHeader decode(std::string_view bytes);

  // What the first tag of the segment is chained to.
  Digest32 chain_start() const { return version == 1 ? Digest32{} : predecessor_seed; }
};

enum class AuditEventKind : uint16_t {
  DatabaseCreated = 1,
  DatabaseOpened = 2,
  DatabaseClosed = 3,
  PassphraseChanged = 4,
  KeyBackupExported = 5,
  BackupCreated = 6,
  CompactionPerformed = 7,
  IntegrityCheckPerformed = 8,
};

std::string_view display_name(AuditEventKind kind);

// One entry as it lies in its segment. The views lead into the bytes that it was decoded from.
struct AuditEntry {
  static constexpr uint32_t kMagic = 0x454E5452;
  static constexpr size_t kOverhead = 60;
  static constexpr size_t kMaxDetail = 65535;
  static constexpr size_t kMaxSize = kOverhead + kMaxDetail;

  uint64_t time_ns;
  uint64_t sequence;
  AuditEventKind kind;
  std::string_view detail;
  std::string_view mac_input;  // all between the magic and the tag
  Digest32 tag;

  size_t size() const { return kOverhead + detail.size(); }

  // The entry that the bytes begin with, if they do.
  static std::optional<AuditEntry> decode(std::string_view bytes);
};

struct NewAuditEntry {
  uint64_t time_ns;
  uint64_t sequence;
  AuditEventKind kind;
  std::string_view detail;  // at most AuditEntry::kMaxDetail bytes

  // Chains the entry to the tag before it and sets `tip` to its own.
  std::string encode(const AuditKey& key, Digest32& tip) const;
};

// Whether the entry follows the one that has the tag `previous`.
bool audit_entry_mac(const AuditKey& key, const Digest32& previous, const AuditEntry& entry);

// What the detail of an entry says.
struct CreatedDetail {
  uint8_t kdf;                 // as key files number them
  bool legacy_cipher_request;  // ChaCha20 was asked for; AES-256-CTR is in effect
};
struct RawDetail {
  std::string bytes;  // those of another release, or damaged ones
};
using AuditDetail = std::variant<std::monostate, CreatedDetail, std::string, uint32_t, RawDetail>;

AuditDetail decode_audit_detail(AuditEventKind kind, std::string_view detail);

// The detail for people, perhaps empty.
std::string audit_entry_detail_text(AuditEventKind kind, std::string_view detail);

std::string encode_created_detail(uint8_t kdf);

// The detail of an entry that names a file.
std::string encode_path_detail(std::string_view path);

// Written twice during a rotation, under two markers: before the first segment moves and after the last.
struct RotationRecord {
  static constexpr std::string_view kPrepared = "VRNROT01";
  static constexpr std::string_view kCommitted = "VRNROTC1";

  uint64_t rotation_id = 0;
  uint64_t time_ns = 0;
  uint32_t retention = 0;             // how many segments stay beside the live one
  std::vector<uint32_t> generations;  // those before the rotation: 0, 1, 2 and so on

  bool operator==(const RotationRecord&) const = default;

  std::string encode(std::string_view marker, const AuditKey& key) const;
  static RotationRecord decode(std::string_view bytes, std::string_view marker, const AuditKey& key);
};

// Nothing when there is no such file.
std::optional<RotationRecord> read_rotation_record(const std::string& path, std::string_view marker,
                                                   const AuditKey& key);

// Nanoseconds since 1970; 0 when the clock reads earlier.
uint64_t audit_clock();

// The live segment lies beside the database; the other files beside the live segment, whose path is
// `audit_path`.
std::string audit_log_path(const std::string& database_path);
std::string audit_upgrade_image_path(const std::string& audit_path);
std::string rotation_work_dir_path(const std::string& audit_path);
std::string audit_generation_path(const std::string& audit_path, uint32_t number);

// One segment of a log: 0 is the live one, higher numbers are older.
struct AuditGeneration {
  std::string path;
  uint32_t number;
};

struct AuditGenerations {
  std::vector<AuditGeneration> list;  // by number
  bool malformed = false;             // something has the name of a segment but cannot be one

  // Whether the list is whole: 0, 1, 2 and so on.
  bool sound() const;
};

AuditGenerations list_audit_generations(const std::string& audit_path);

}  // namespace vorlane
