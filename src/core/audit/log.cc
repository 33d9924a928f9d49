#include "core/audit/log.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <utility>

#include "base/byte_order.h"
#include "base/utf8.h"
#include "core/audit/entry_reader.h"
#include "core/audit/rotation.h"
#include "core/audit/verify.h"
#include "io/directory.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

constexpr size_t kCopyChunk = 65536;

void check_settings(const AuditSettings& settings) {
  if (settings.max_rotated_files == 0) throw audit_error("audit max_rotated_files must be at least 1");
}

// The segment has its whole header from the moment that it has its name, which is that of the database with
// an extension.
void create_segment_file(const std::string& path, const AuditHeader& header) {
  if (path_exists(path)) throw path_error(path, EEXIST);
  const std::string database_path = std::filesystem::path(path).replace_extension();
  if (const auto unflushed = atomic_write_file(path, header.encode(), rights_of(database_path))) {
    try {
      remove_file(path);
    } catch (const StorageError& second) {
      throw audit_error(fmt::format("audit header creation failed ({}); cleanup also failed ({})",
                                    unflushed->message(), error_cause(second)));
    }
    throw StorageError(StorageError::Io, *unflushed);
  }
}

// Whether the bytes after the last entry are what a crash leaves of an append: its beginning, or zeros where
// the system had made room but not yet written.
bool is_torn_entry(std::string_view tail) {
  std::string magic;
  append_le<uint32_t>(magic, AuditEntry::kMagic);
  if (tail.size() < magic.size()) return true;
  return std::equal(magic.begin(), magic.end(), tail.begin(),
                    [](char expected, char found) { return found == expected || found == 0; });
}

void copy_rest(const File& from, uint64_t offset, File& to) {
  std::string chunk(kCopyChunk, '\0');
  while (const size_t size = from.read_at(offset, chunk)) {
    to.write_at(offset, std::string_view(chunk).substr(0, size));
    offset += size;
  }
}

}  // namespace

std::unique_ptr<AuditLog> AuditLog::open_or_create(AuditIdentity identity, const AuditSettings& settings,
                                                   uint32_t least_version, uint32_t new_version) {
  recover_audit_rotation(identity.path, identity.key);
  if (path_exists(identity.path)) return open(std::move(identity), settings, least_version);
  if (path_exists(audit_upgrade_image_path(identity.path)))
    throw audit_error("an incomplete audit upgrade exists beside the new audit path");
  check_no_retained_generations(identity.path);
  return create(std::move(identity), settings, new_version);
}

std::unique_ptr<AuditLog> AuditLog::open(AuditIdentity identity, const AuditSettings& settings,
                                         uint32_t least_version) {
  check_settings(settings);
  recover_audit_rotation(identity.path, identity.key);
  recover_audit_upgrade(identity.path);
  File file = open_regular_file(identity.path, Access::ReadWrite);
  const AuditHeader header = read_audit_header(file);
  if (header.binding != identity.binding) throw StorageError(StorageError::KeyFileMismatch);
  if (header.version < least_version)
    throw audit_error("audit-log downgrade detected: this database requires a v2 audit header");

  std::unique_ptr<AuditLog> log(new AuditLog(std::move(identity), settings, header));
  log->file_ = std::move(file);
  log->end_ = log->file_.size();
  log->scan_entries();
  if (log->header_.entry_count == 0) log->continue_sequence();
  return log;
}

std::unique_ptr<AuditLog> AuditLog::create(AuditIdentity identity, const AuditSettings& settings,
                                           uint32_t version) {
  check_settings(settings);
  const AuditHeader header{.version = version, .binding = identity.binding, .created_ns = audit_clock()};
  std::unique_ptr<AuditLog> log(new AuditLog(std::move(identity), settings, header));
  create_segment_file(log->path(), header);
  log->remove_on_drop_ = true;
  log->file_ = open_regular_file(log->path(), Access::ReadWrite);
  return log;
}

AuditLog::AuditLog(AuditIdentity identity, const AuditSettings& settings, const AuditHeader& header)
    : identity_(std::move(identity)), settings_(settings), header_(header), tip_(header.chain_start()) {}

AuditLog::~AuditLog() {
  if (!remove_on_drop_ || fork_guard_.is_forked()) return;
  try {
    remove_files();
  } catch (...) {  // this takes neither memory nor a descriptor
    unlink(path().c_str());
  }
}

void AuditLog::remove_files() {
  recover_audit_rotation(path(), key());
  const AuditGenerations generations = list_audit_generations(path());
  for (auto segment = generations.list.rbegin(); segment != generations.list.rend(); ++segment)
    remove_file(segment->path);
  sync_directory(path());
}

// Finds the end of the chain. Tags are not checked: that is for those who verify the log. But a last entry
// may have reached the disk in part, and then ends in zeros. The header does not count such a one: what it
// counts was whole.
void AuditLog::scan_entries() {
  const uint64_t promised = std::exchange(header_.entry_count, 0);
  AuditEntryReader reader(file_, file_.size());
  uint64_t offset = AuditHeader::kSize, end = offset;
  while (const auto entry = reader.find_entry(offset)) {
    const bool may_be_unfinished = header_.entry_count >= promised && offset + entry->size() == end_;
    if (may_be_unfinished && entry->tag.back() == 0 && !audit_entry_mac(key(), tip_, *entry)) break;
    last_sequence_ = entry->sequence;
    tip_ = entry->tag;
    ++header_.entry_count;
    end = offset += entry->size();
  }
  missing_at_open_ = promised - std::min(promised, header_.entry_count);
  cut_torn_tail(end);
}

void AuditLog::cut_torn_tail(uint64_t end) {
  std::array<char, sizeof(AuditEntry::kMagic)> tail;
  const size_t size = file_.read_at(end, tail);
  if (size == 0 || !is_torn_entry({tail.data(), size})) return;
  file_.set_size(end);
  file_.sync();
  end_ = end;
}

// An empty live segment goes on where the newest entry of the older ones ended.
void AuditLog::continue_sequence() {
  const AuditGenerations generations = list_audit_generations(path());
  if (!generations.sound()) throw audit_error("audit generations are missing, malformed, or non-contiguous");
  AuditHeader newer = header_;
  for (const AuditGeneration& generation : generations.list) {
    if (generation.number == 0) continue;
    const SegmentReport older = verify_audit_segment(generation.path, key());
    if (!older.chain_valid || older.header.binding != identity_.binding)
      throw audit_error("cannot resume sequence from an invalid audit predecessor");
    if (newer.version == 2 && older.header.version == 2 && newer.predecessor_seed != older.tip)
      throw audit_error("audit predecessor seed does not match the older segment tip");
    if (older.last_sequence) {
      last_sequence_ = *older.last_sequence;
      return;
    }
    newer = older.header;
  }
}

void AuditLog::append(AuditEventKind kind, std::string_view detail) {
  if (unavailable_)
    throw audit_error(
        "audit writer is unavailable after an incomplete append or rotation; reopen the database");
  if (detail.size() > AuditEntry::kMaxDetail) throw audit_error("audit entry detail exceeds 65535 bytes");
  if (last_sequence_ == UINT64_MAX) throw audit_error("audit sequence number overflow");
  // Somebody has copied a saved log over this one. It is sound, and would not be with an entry of ours.
  if (file_.size() != end_) throw audit_error("the audit log was changed while the database was open");

  unavailable_ = true;  // unless all of this goes well
  recover_audit_rotation(path(), key());
  if (header_.entry_count > 0 && end_ >= settings_.max_segment_bytes) rotate();
  unavailable_ = false;
  write_entry(kind, detail);
}

void AuditLog::rotate() {
  file_.sync();
  AuditHeader successor{.version = header_.version, .binding = header_.binding, .created_ns = audit_clock()};
  if (successor.version == 2) successor.predecessor_seed = tip_;
  rotate_audit_segments(path(), key(), successor, settings_.max_rotated_files);
  file_ = open_regular_file(path(), Access::ReadWrite);
  end_ = AuditHeader::kSize;
  header_ = successor;
  tip_ = successor.chain_start();
}

void AuditLog::write_entry(AuditEventKind kind, std::string_view detail) {
  Digest32 tip = tip_;
  const NewAuditEntry entry{audit_clock(), last_sequence_ + 1, kind, detail};
  const std::string bytes = entry.encode(key(), tip);
  try {
    file_.write_at(end_, bytes);
    file_.sync_contents();
  } catch (const StorageError& failure) {
    take_back(failure);
    throw;
  }
  end_ += bytes.size();
  last_sequence_ = entry.sequence;
  tip_ = tip;
  ++header_.entry_count;

  std::string count;
  append_le<uint64_t>(count, header_.entry_count);
  try {
    file_.write_at(AuditHeader::kCountOffset, count);
  } catch (...) {  // the entry is written: only the next one must not rely on this file
    unavailable_ = true;
  }
}

// Removes an entry that could not be written whole. The one before may be what a killed process left in
// memory, and the flush has just told that it never came to the disk.
void AuditLog::take_back(const StorageError& failure) {
  file_.forget_cached();
  try {
    file_.set_size(end_);
    file_.sync();
  } catch (const StorageError& second) {
    unavailable_ = true;
    throw audit_error(fmt::format("audit append failed ({}); rollback also failed ({})", error_cause(failure),
                                  error_cause(second)));
  }
}

bool AuditLog::upgrade() {
  if (unavailable_) throw audit_error("audit writer is unavailable; reopen the database before upgrading");
  check_no_pending_audit_recovery(path());
  if (header_.version == 2) return false;

  AuditHeader upgraded = header_;
  upgraded.version = 2;  // whose chains start from the seed: from zeros, as this one did
  upgraded.predecessor_seed = {};
  unavailable_ = true;  // until it is sure which file is the live segment
  file_ = replace_live_segment(upgraded);
  header_ = upgraded;
  sync_directory(path());
  unavailable_ = false;
  return true;
}

// Puts a copy of the live segment under another header in its place.
File AuditLog::replace_live_segment(const AuditHeader& header) {
  const std::string image_path = audit_upgrade_image_path(path());
  try {
    File image = File::create(image_path, O_RDWR, file_.rights());
    image.write_at(0, header.encode());
    copy_rest(file_, AuditHeader::kSize, image);
    image.sync();
    move_file(image_path, path());
    return image;
  } catch (const StorageError& failure) {
    try {
      remove_file(image_path);
    } catch (const StorageError& second) {
      throw audit_error(fmt::format("audit rotation failed ({}); rollback also failed ({})",
                                    error_cause(failure), error_cause(second)));
    }
    unavailable_ = false;  // the old segment is
    throw;
  }
}

void check_no_retained_generations(const std::string& audit_path) {
  const AuditGenerations generations = list_audit_generations(audit_path);
  if (generations.malformed || (!generations.list.empty() && generations.list.back().number != 0))
    throw audit_error("cannot create a new audit log while retained or malformed rotated generations remain");
}

StorageError with_log_remedy(const StorageError& error, const std::string& audit_path) {
  if (error.kind() == StorageError::Io && error.io_error().code != 0) return error;  // the system refused
  return error.with_remedy(
      fmt::format("the audit log is damaged, or that of another database: move all files aside whose names "
                  "begin with {}",
                  to_utf8_lossy(audit_path)));
}

void recover_audit_upgrade(const std::string& audit_path) {
  const std::string image_path = audit_upgrade_image_path(audit_path);
  if (!path_exists(image_path)) return;
  if (!path_exists(audit_path)) throw audit_error("audit upgrade image exists without a live audit log");
  remove_file(image_path);
  sync_directory(image_path);
}

}  // namespace vorlane
