#include "core/audit/verify.h"

#include "core/audit/entry_reader.h"
#include "io/durable_file.h"

namespace vorlane {
namespace {

void break_chain(SegmentReport& report, std::optional<uint64_t> at) {
  report.chain_valid = false;
  if (!report.chain_break_at) report.chain_break_at = at;
}

// The sequence number after the last verified one; nothing when there is none left.
std::optional<uint64_t> next_sequence(const SegmentReport& report) {
  if (!report.last_sequence) return std::nullopt;
  if (*report.last_sequence == UINT64_MAX) return std::nullopt;
  return *report.last_sequence + 1;
}

void accept(SegmentReport& report, const AuditEntry& entry) {
  if (!report.first_sequence) report.first_sequence = entry.sequence;
  report.last_sequence = entry.sequence;
  report.tip = entry.tag;
  ++report.entries_verified;
}

SegmentReport verify_segment_entries(const File& file, uint64_t size, const AuditHeader& header,
                                     const AuditKey& key) {
  SegmentReport report{.header = header, .tip = header.chain_start()};
  AuditEntryReader reader(file, size);
  uint64_t offset = AuditHeader::kSize;
  while (const auto entry = reader.read_entry_at(offset)) {
    const bool follows = report.entries_verified == 0 || entry->sequence == next_sequence(report);
    if (!follows || !audit_entry_mac(key, report.tip, *entry)) {
      break_chain(report, entry->sequence);
      return report;
    }
    accept(report, *entry);
    offset += entry->size();
  }
  // Behind an entry that is no longer readable there may be others.
  if (reader.find_entry(offset)) {
    const uint64_t missing = report.entries_verified == 0 ? 1 : next_sequence(report).value_or(UINT64_MAX);
    break_chain(report, missing);
  }
  return report;
}

using Reports = std::vector<SegmentVerification>;

// Segments are numbered without a gap, and each one starts from the tag that ends the one before it.
void check_neighbours(Reports& segments) {
  for (size_t i = 1; i < segments.size(); ++i) {
    const auto& [older_generation, older] = segments[i];
    auto& [generation, newer] = segments[i - 1];
    const bool adjacent = older_generation.number == generation.number + 1;
    const bool chained =
        newer.chain_valid && older.chain_valid && newer.header.version == 2 && older.header.version == 2;
    if (!adjacent || (chained && newer.header.predecessor_seed != older.tip))
      break_chain(newer, newer.first_sequence);
  }
}

// Sequence numbers go on from segment to segment, from the oldest to the live one.
void check_sequence(Reports& segments) {
  std::optional<uint64_t> expected;
  for (auto segment = segments.rbegin(); segment != segments.rend(); ++segment) {
    SegmentReport& report = segment->report;
    if (report.chain_valid && report.entries_verified == 0) continue;
    if (report.chain_valid && expected && report.first_sequence != expected)
      break_chain(report, report.first_sequence);
    expected = report.chain_valid ? next_sequence(report) : std::nullopt;
  }
}

}  // namespace

void check_no_pending_audit_recovery(const std::string& audit_path) {
  if (path_exists(rotation_work_dir_path(audit_path)))
    throw audit_error("audit rotation recovery is pending; reopen the database before verification");
  if (path_exists(audit_upgrade_image_path(audit_path)))
    throw audit_error("audit upgrade recovery is pending; reopen the database before verification");
}

SegmentReport verify_audit_segment(const std::string& segment_path, const AuditKey& key) {
  const File file = open_regular_file(segment_path, Access::Read);
  return verify_segment_entries(file, file.size(), read_audit_header(file), key);
}

AuditHistory read_audit_history(const std::string& database_path) {
  const std::string audit_path = audit_log_path(database_path);
  check_no_pending_audit_recovery(audit_path);
  const AuditGenerations generations = list_audit_generations(audit_path);
  if (generations.list.empty())
    throw audit_error("audit history is missing; no live or retained generation remains");
  AuditHistory history{{}, generations.malformed};
  for (const AuditGeneration& generation : generations.list) {
    File file = open_regular_file(generation.path, Access::Read);
    const uint64_t size = file.size();
    const AuditHeader header = read_audit_header(file);
    history.segments.push_back({generation, std::move(file), size, header});
  }
  return history;
}

std::vector<SegmentVerification> verify_audit_history(const AuditHistory& history, const AuditKey& key,
                                                      uint64_t file_id) {
  Reports segments;
  for (const AuditSegment& segment : history.segments)
    segments.push_back(
        {segment.generation, verify_segment_entries(segment.file, segment.size, segment.header, key)});

  SegmentReport& newest = segments.front().report;
  if (segments.front().generation.number != 0 || history.malformed)
    break_chain(newest, newest.first_sequence);
  check_neighbours(segments);
  check_sequence(segments);
  for (auto& [generation, report] : segments)
    if (report.header.binding != file_id) break_chain(report, report.first_sequence);
  return segments;
}

}  // namespace vorlane
