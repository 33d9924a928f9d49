#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/audit/format.h"
#include "io/file.h"

namespace vorlane {

// Reading the audit log says how much of it is authentic. It changes nothing and takes no lock: whoever wants
// a snapshot of a log in use holds its writer while the segments are opened.

// What was found in one segment. An unfinished entry at its end does not break the chain.
struct SegmentReport {
  AuditHeader header;
  bool chain_valid = true;
  std::optional<uint64_t> chain_break_at;  // a sequence number
  uint64_t entries_verified = 0;           // from the first one on
  std::optional<uint64_t> first_sequence;
  std::optional<uint64_t> last_sequence;
  Digest32 tip{};  // the tag of the last verified entry, or what the first one is chained to
};

struct AuditSegment {
  AuditGeneration generation;
  File file;
  uint64_t size;  // what is appended later is not read
  AuditHeader header;
};

// All segments of a log, the live one first.
struct AuditHistory {
  std::vector<AuditSegment> segments;
  bool malformed;
};

struct SegmentVerification {
  AuditGeneration generation;
  SegmentReport report;
};

// Throws while a rotation or an upgrade waits to be finished or undone.
void check_no_pending_audit_recovery(const std::string& audit_path);

SegmentReport verify_audit_segment(const std::string& segment_path, const AuditKey& key);

AuditHistory read_audit_history(const std::string& database_path);

// Verifies each segment, and that together they are the whole log of the database with this file_id.
std::vector<SegmentVerification> verify_audit_history(const AuditHistory& history, const AuditKey& key,
                                                      uint64_t file_id);

}  // namespace vorlane
