#include "core/audit/rotation.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "base/byte_order.h"
#include "base/random.h"
#include "io/directory.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

class Rotation {
 public:
  Rotation(const std::string& audit_path, const AuditKey& key)
      : live_(audit_path), folder_(rotation_work_dir_path(audit_path)), key_(key) {}

  bool is_pending() const;
  void run(const AuditHeader& successor, uint32_t retention);
  void recover();

 private:
  RotationRecord prepare(const AuditHeader& successor, uint32_t retention);
  void move_segments(const RotationRecord& record);
  void finish(const RotationRecord& record);
  void undo(const RotationRecord& record);
  void discard();

  void check_published(const RotationRecord& record) const;
  void retract_published(const RotationRecord& record);
  void return_parked(uint32_t number);
  void write_record(const std::string& path, const RotationRecord& record, std::string_view marker);
  void flush_both() const;
  void remove_folder();
  void check_empty_but_for(std::string_view name) const;

  std::string generation(uint32_t number) const { return audit_generation_path(live_, number); }
  std::string parked(uint32_t number) const { return fmt::format("{}/generation-{}", folder_, number); }

  const std::string live_;
  const std::string folder_;
  const std::string successor_ = folder_ + "/new";
  const std::string prepared_ = folder_ + "/prepared";
  const std::string committed_ = folder_ + "/committed";
  const AuditKey& key_;
};

bool Rotation::is_pending() const {
  struct stat status;
  if (lstat(system_path(folder_), &status) != 0) {
    if (errno == ENOENT) return false;
    throw StorageError::last_io_error();
  }
  if (!S_ISDIR(status.st_mode)) throw audit_error("audit rotation work path is not a directory");
  return true;
}

void Rotation::run(const AuditHeader& successor, uint32_t retention) {
  make_directory(folder_, rights_of(live_));
  sync_directory(folder_);
  const RotationRecord record = prepare(successor, retention);
  move_segments(record);
  write_record(committed_, record, RotationRecord::kCommitted);
  finish(record);
}

RotationRecord Rotation::prepare(const AuditHeader& successor, uint32_t retention) {
  create_file_durable(successor_, successor.encode(), rights_of(live_));
  const AuditGenerations generations = list_audit_generations(live_);
  if (!generations.sound()) throw audit_error("audit generations are missing, malformed, or non-contiguous");

  RotationRecord record{load_le<uint64_t>(random_bytes<8>().data()), successor.created_ns, retention, {}};
  for (const AuditGeneration& generation : generations.list) record.generations.push_back(generation.number);
  write_record(prepared_, record, RotationRecord::kPrepared);
  return record;
}

void Rotation::move_segments(const RotationRecord& record) {
  for (const uint32_t number : record.generations) move_file(generation(number), parked(number));
  move_file(successor_, live_);
  for (const uint32_t number : record.generations)
    if (number < record.retention) move_file(parked(number), generation(number + 1));
  flush_both();
}

void Rotation::recover() {
  // Its maker may have ended before he opened it to others: then they cannot read it, but remove it.
  if (path_exists(live_) && rmdir(folder_.c_str()) == 0) return sync_directory(folder_);

  const auto prepared = read_rotation_record(prepared_, RotationRecord::kPrepared, key_);
  const auto committed = read_rotation_record(committed_, RotationRecord::kCommitted, key_);
  if (prepared && committed && *prepared != *committed)
    throw audit_error("audit rotation prepared and committed records disagree");
  if (committed) return finish(*committed);
  if (prepared) undo(*prepared);
  discard();
}

void Rotation::finish(const RotationRecord& record) {
  sync_directory(committed_);  // before anything goes that only an undo needs
  check_published(record);
  for (const uint32_t number : record.generations)
    if (number >= record.retention) remove_file(parked(number));
  for (const std::string& path : {prepared_, prepared_ + ".tmp", committed_ + ".tmp"}) remove_file(path);
  check_empty_but_for("committed");
  flush_both();
  remove_file(committed_);
  remove_folder();
}

void Rotation::check_published(const RotationRecord& record) const {
  if (!path_exists(live_) || path_exists(successor_))
    throw audit_error("committed audit rotation is missing its live successor");
  const size_t retained = std::min<size_t>(record.generations.size(), record.retention);
  const AuditGenerations generations = list_audit_generations(live_);
  if (!generations.sound() || generations.list.size() != 1 + retained)
    throw audit_error("committed audit generations do not match the authenticated rotation record");
}

void Rotation::undo(const RotationRecord& record) {
  if (!path_exists(successor_)) retract_published(record);
  for (auto number = record.generations.rbegin(); number != record.generations.rend(); ++number)
    return_parked(*number);
  flush_both();
}

// Brings the successor back from the live place, and every segment that has moved up back into the folder.
void Rotation::retract_published(const RotationRecord& record) {
  for (auto number = record.generations.rbegin(); number != record.generations.rend(); ++number) {
    if (*number >= record.retention || path_exists(parked(*number))) continue;
    if (!path_exists(generation(*number + 1)))
      throw audit_error(fmt::format("missing published audit generation {}", *number + 1));
    move_file(generation(*number + 1), parked(*number));
  }
  if (!path_exists(live_)) throw audit_error("published audit successor is missing during rollback");
  move_file(live_, successor_);
}

void Rotation::return_parked(uint32_t number) {
  const bool is_parked = path_exists(parked(number));
  if (is_parked == path_exists(generation(number)))
    throw audit_error(fmt::format("ambiguous audit rotation staging state for generation {}", number));
  if (is_parked) move_file(parked(number), generation(number));
}

void Rotation::discard() {
  if (!path_exists(live_)) throw audit_error("audit rotation work exists but the live log is missing");
  for (const std::string& path : {prepared_, prepared_ + ".tmp", committed_ + ".tmp"}) remove_file(path);
  sync_directory(prepared_);  // without "new", a record would say that the live segment is the successor
  remove_file(successor_);
  remove_folder();
}

void Rotation::write_record(const std::string& path, const RotationRecord& record, std::string_view marker) {
  const std::string temporary = path + ".tmp";
  create_file_durable(temporary, record.encode(marker, key_), rights_of(live_));
  move_file(temporary, path);
  sync_directory(path);
}

void Rotation::flush_both() const {
  sync_directory(live_);
  sync_directory(prepared_);
}

void Rotation::remove_folder() {
  check_empty_but_for("");
  remove_directory(folder_);
  sync_directory(folder_);
}

void Rotation::check_empty_but_for(std::string_view name) const {
  for (const std::string& found : names_in(folder_))
    if (found != name)
      throw audit_error(fmt::format("unexpected audit rotation artifact: {}/{}", folder_, found));
}

}  // namespace

void recover_audit_rotation(const std::string& audit_path, const AuditKey& key) {
  Rotation rotation(audit_path, key);
  if (rotation.is_pending()) rotation.recover();
}

void rotate_audit_segments(const std::string& audit_path, const AuditKey& key, const AuditHeader& successor,
                           uint32_t retention) {
  try {
    Rotation(audit_path, key).run(successor, retention);
  } catch (const StorageError& failure) {
    try {
      recover_audit_rotation(audit_path, key);
    } catch (const StorageError& second) {
      throw audit_error(fmt::format("audit rotation failed ({}); rollback also failed ({})",
                                    error_cause(failure), error_cause(second)));
    }
    throw;
  }
}

}  // namespace vorlane
