#include "core/audit/format.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <filesystem>
#include <numeric>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/utf8.h"
#include "io/directory.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

// How many bytes of an entry follow its magic, beside the detail.
constexpr size_t kLengthOverhead = AuditEntry::kOverhead - sizeof(AuditEntry::kMagic);

constexpr uint32_t kRecordVersion = 1;
constexpr size_t kRecordOverhead = 36 + sizeof(Digest32);
constexpr size_t kMaxRecordSize = 0x1000000;

Digest32 chained_tag(const AuditKey& key, const Digest32& previous, std::string_view mac_input) {
  return AuditKey(key).add(view(previous)).add(mac_input).finish();
}

bool is_known(AuditEventKind kind) {
  return kind >= AuditEventKind::DatabaseCreated && kind <= AuditEventKind::IntegrityCheckPerformed;
}

// The number of an older segment from the end of its file name; nothing for 0, leading zeros and overflow.
std::optional<uint32_t> parse_generation(std::string_view digits) {
  uint32_t number = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (error != std::errc() || digits.front() == '0') return std::nullopt;
  return number;
}

bool is_decimal(std::string_view text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; });
}

}  // namespace

std::string AuditHeader::encode() const {
  std::string bytes;
  append_le<uint32_t>(bytes, kMagic);
  append_le<uint32_t>(bytes, version);
  append_le<uint64_t>(bytes, binding);
  append_le<uint64_t>(bytes, created_ns);
  append_le<uint64_t>(bytes, entry_count);
  bytes += view(predecessor_seed);
  return bytes;
}

AuditHeader AuditHeader::decode(std::string_view bytes) {
  ByteReader reader(bytes);
  const auto magic = reader.take<uint32_t>();
  if (magic != kMagic) throw StorageError(StorageError::InvalidMagic, kMagic, magic);
  AuditHeader header;
  header.version = reader.take<uint32_t>();
  if (header.version != 1 && header.version != 2)
    throw StorageError(StorageError::UnsupportedVersion, header.version);
  header.binding = reader.take<uint64_t>();
  header.created_ns = reader.take<uint64_t>();
  header.entry_count = reader.take<uint64_t>();
  reader.take(header.predecessor_seed);
  return header;
}

std::string_view display_name(AuditEventKind kind) {
  static constexpr std::string_view kNames[] = {
      "Database created",    "Database opened", "Database closed",      "Passphrase changed",
      "Key backup exported", "Backup created",  "Compaction performed", "Integrity check performed",
  };
  return kNames[static_cast<size_t>(kind) - 1];
}

std::optional<AuditEntry> AuditEntry::decode(std::string_view bytes) {
  std::optional<AuditEntry> entry;
  if (bytes.size() < kOverhead) return entry;
  ByteReader reader(bytes);
  const auto magic = reader.take<uint32_t>();
  const std::string_view mac_input = reader.rest();
  const auto length = reader.take<uint32_t>();
  const auto time_ns = reader.take<uint64_t>();
  const auto sequence = reader.take<uint64_t>();
  const auto kind = AuditEventKind{reader.take<uint16_t>()};
  const size_t detail_size = reader.take<uint16_t>();
  if (magic != kMagic || !is_known(kind) || length != kLengthOverhead + detail_size ||
      bytes.size() < kOverhead + detail_size)
    return entry;

  entry.emplace();  // in its place: long logs are read through here
  entry->time_ns = time_ns;
  entry->sequence = sequence;
  entry->kind = kind;
  entry->detail = reader.take(detail_size);
  entry->mac_input = mac_input.substr(0, mac_input.size() - reader.rest().size());
  reader.take(entry->tag);
  return entry;
}

std::string NewAuditEntry::encode(const AuditKey& key, Digest32& tip) const {
  std::string bytes;
  append_le<uint32_t>(bytes, AuditEntry::kMagic);
  append_le<uint32_t>(bytes, static_cast<uint32_t>(detail.size() + kLengthOverhead));
  append_le<uint64_t>(bytes, time_ns);
  append_le<uint64_t>(bytes, sequence);
  append_le<uint16_t>(bytes, static_cast<uint16_t>(kind));
  append_le<uint16_t>(bytes, static_cast<uint16_t>(detail.size()));
  bytes += detail;
  tip = chained_tag(key, tip, std::string_view(bytes).substr(sizeof(AuditEntry::kMagic)));
  bytes += view(tip);
  return bytes;
}

bool audit_entry_mac(const AuditKey& key, const Digest32& previous, const AuditEntry& entry) {
  return ct_eq_32(chained_tag(key, previous, entry.mac_input), entry.tag);
}

AuditDetail decode_audit_detail(AuditEventKind kind, std::string_view detail) {
  switch (kind) {
    case AuditEventKind::DatabaseOpened:
    case AuditEventKind::DatabaseClosed:
    case AuditEventKind::PassphraseChanged:
      if (detail.empty()) return std::monostate();
      break;
    case AuditEventKind::DatabaseCreated:
      if (detail.size() == 2 && (detail[0] | 1) == 1 && (detail[1] | 1) == 1)
        return CreatedDetail{static_cast<uint8_t>(detail[1]), detail[0] == 1};
      break;
    case AuditEventKind::KeyBackupExported:
    case AuditEventKind::BackupCreated:
    case AuditEventKind::CompactionPerformed:
      if (detail.size() >= 2 && load_le<uint16_t>(detail.data()) == detail.size() - 2 &&
          is_utf8(detail.substr(2)))
        return std::string(detail.substr(2));
      break;
    case AuditEventKind::IntegrityCheckPerformed:
      if (detail.size() == 4) return load_le<uint32_t>(detail.data());
      break;
  }
  return RawDetail{std::string(detail)};
}

std::string audit_entry_detail_text(AuditEventKind kind, std::string_view detail) {
  struct Text {
    std::string operator()(std::monostate) const { return {}; }
    std::string operator()(const CreatedDetail& created) const {
      return fmt::format("{}AES-256-CTR, {}",
                         created.legacy_cipher_request ? "legacy ChaCha20 request recorded; effective " : "",
                         created.kdf == 0 ? "Argon2id" : "PBKDF2-HMAC-SHA256");
    }
    std::string operator()(const std::string& text) const { return text; }
    std::string operator()(uint32_t errors) const {
      if (errors == 0) return "no errors";
      return errors == 1 ? "1 error" : fmt::format("{} errors", errors);
    }
    std::string operator()(const RawDetail& raw) const {
      return fmt::format("{} undecoded bytes", raw.bytes.size());
    }
  };
  return std::visit(Text(), decode_audit_detail(kind, detail));
}

std::string encode_created_detail(uint8_t kdf) { return {'\0', static_cast<char>(kdf)}; }

std::string encode_path_detail(std::string_view path) {
  if (path.size() > UINT16_MAX) throw audit_error("audit path detail exceeds 65535 bytes");
  std::string detail;
  append_le<uint16_t>(detail, static_cast<uint16_t>(path.size()));
  detail += path;
  return detail;
}

std::string RotationRecord::encode(std::string_view marker, const AuditKey& key) const {
  std::string bytes(marker);
  append_le<uint32_t>(bytes, kRecordVersion);
  append_le<uint64_t>(bytes, rotation_id);
  append_le<uint64_t>(bytes, time_ns);
  append_le<uint32_t>(bytes, retention);
  append_le<uint32_t>(bytes, static_cast<uint32_t>(generations.size()));
  for (const uint32_t number : generations) append_le<uint32_t>(bytes, number);
  bytes += view(AuditKey(key).add(bytes).finish());
  if (bytes.size() > kMaxRecordSize) throw audit_error("audit rotation record is too large");
  return bytes;
}

RotationRecord RotationRecord::decode(std::string_view bytes, std::string_view marker, const AuditKey& key) {
  if (bytes.size() < kRecordOverhead) throw audit_error("audit rotation record is truncated");
  ByteReader reader(bytes);
  if (reader.take(marker.size()) != marker) throw audit_error("audit rotation record has invalid magic");
  if (reader.take<uint32_t>() != kRecordVersion)
    throw audit_error("audit rotation record has unknown version");
  RotationRecord record;
  record.rotation_id = reader.take<uint64_t>();
  record.time_ns = reader.take<uint64_t>();
  record.retention = reader.take<uint32_t>();
  const size_t count = reader.take<uint32_t>();
  if (bytes.size() != kRecordOverhead + sizeof(uint32_t) * count)
    throw audit_error("audit rotation record has inconsistent generation count");
  for (size_t i = 0; i < count; ++i) record.generations.push_back(reader.take<uint32_t>());
  Digest32 tag;
  reader.take(tag);
  if (!ct_eq_32(AuditKey(key).add(bytes.substr(0, bytes.size() - tag.size())).finish(), tag))
    throw audit_error("audit rotation record authentication failed");

  if (record.retention == 0) throw audit_error("audit rotation record has zero retention");
  std::vector<uint32_t> expected(count);
  std::iota(expected.begin(), expected.end(), 0U);
  if (record.generations != expected || count == 0)
    throw audit_error("audit rotation record has an invalid generation list");
  return record;
}

std::optional<RotationRecord> read_rotation_record(const std::string& path, std::string_view marker,
                                                   const AuditKey& key) {
  const std::optional<File> file = find_regular_file(path, Access::Read);
  if (!file) return std::nullopt;
  const uint64_t size = file->size();
  if (size > kMaxRecordSize) throw audit_error("audit rotation record is not a bounded regular file");
  std::string bytes(size, '\0');
  bytes.resize(file->read_at(0, bytes));
  return RotationRecord::decode(bytes, marker, key);
}

uint64_t audit_clock() {
  const auto since_1970 = std::chrono::system_clock::now().time_since_epoch();
  const auto nanoseconds = std::chrono::duration_cast<std::chrono::nanoseconds>(since_1970).count();
  return nanoseconds < 0 ? 0 : static_cast<uint64_t>(nanoseconds);
}

std::string audit_log_path(const std::string& database_path) { return database_path + ".vorlane-audit"; }
std::string audit_upgrade_image_path(const std::string& audit_path) { return audit_path + ".upgrade"; }
std::string rotation_work_dir_path(const std::string& audit_path) { return audit_path + ".rotation-work"; }
std::string audit_generation_path(const std::string& audit_path, uint32_t number) {
  return number == 0 ? audit_path : fmt::format("{}.{}", audit_path, number);
}

bool AuditGenerations::sound() const {
  for (size_t i = 0; i < list.size(); ++i)
    if (list[i].number != i) return false;
  return !malformed && !list.empty();
}

AuditGenerations list_audit_generations(const std::string& audit_path) {
  const std::string prefix = std::filesystem::path(audit_path).filename().string() + '.';
  if (prefix.size() == 1) throw audit_error("audit log path has no file name");
  AuditGenerations generations;
  if (path_exists(audit_path)) generations.list.push_back({audit_path, 0});
  for (const std::string& name : names_in(directory_of(audit_path))) {
    if (!name.starts_with(prefix)) continue;
    const std::string_view suffix = std::string_view(name).substr(prefix.size());
    if (!is_decimal(suffix)) continue;
    const std::optional<uint32_t> number = parse_generation(suffix);
    const std::string path = audit_path + '.' + std::string(suffix);
    std::error_code unreadable;  // then it counts as no regular file
    if (number &&
        std::filesystem::symlink_status(path, unreadable).type() == std::filesystem::file_type::regular)
      generations.list.push_back({path, *number});
    else
      generations.malformed = true;
  }
  std::sort(generations.list.begin(), generations.list.end(),
            [](const AuditGeneration& a, const AuditGeneration& b) { return a.number < b.number; });
  return generations;
}

}  // namespace vorlane
