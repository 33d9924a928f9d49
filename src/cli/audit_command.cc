#include "cli/audit_command.h"

#include <filesystem>

#include "base/ascii.h"
#include "base/utf8.h"
#include "core/audit/entry_reader.h"
#include "core/database.h"

namespace vorlane {
namespace {

std::string path_display_name(const std::string& path) {
  return to_utf8_lossy(std::filesystem::path(path).filename().native());
}

// How many entries its header promises beyond those that are there.
uint64_t shortfall_of(const SegmentReport& report) {
  return report.header.entry_count - std::min(report.entries_verified, report.header.entry_count);
}

// --- Showing.

std::vector<SegmentVerification> verify_whole(const AuditReading& log, uint64_t file_id) {
  if (log.missing_at_open > 0)
    throw audit_error(fmt::format("audit history was short by {} entries when opened", log.missing_at_open));
  std::vector<SegmentVerification> verified = verify_audit_history(log.history, log.key, file_id);
  for (const auto& [generation, report] : verified) {
    if (!report.chain_valid)
      throw audit_error(fmt::format("audit generation {} failed authentication", generation.number));
    if (shortfall_of(report) > 0)
      throw audit_error(
          fmt::format("audit generation {} is shorter than its header count", generation.number));
  }
  return verified;
}

void show_entry(const AuditEntry& entry, Output& output) {
  const std::string detail = audit_entry_detail_text(entry.kind, entry.detail);
  output.print("[seq={:>4}] {:>20} {}{}{}\n", entry.sequence, entry.time_ns, display_name(entry.kind),
               detail.empty() ? "" : "  ", detail);
  output.flush_if_full();
}

// The file is read a second time, so each entry is tested again before it is shown.
void show_segment(const AuditSegment& segment, const SegmentReport& report, const AuditKey& key,
                  Output& output) {
  const auto changed = [] {
    return audit_error("audit history changed while its verified snapshot was read");
  };
  AuditEntryReader reader(segment.file, segment.size);
  Digest32 tag = segment.header.chain_start();
  uint64_t offset = AuditHeader::kSize, count = 0, sequence = 0;
  while (const std::optional<AuditEntry> entry = reader.read_entry_at(offset)) {
    if (!audit_entry_mac(key, tag, *entry) || (count > 0 && entry->sequence != sequence + 1)) throw changed();
    if (count++ == 0) output.print("-- {} --\n", path_display_name(segment.generation.path));
    show_entry(*entry, output);
    tag = entry->tag;
    sequence = entry->sequence;
    offset += entry->size();
  }
  if (count != report.entries_verified) throw changed();
}

DotOutcome show_log(Shell& shell) {
  const std::optional<AuditReading> log = shell.database->read_audit_log();
  if (!log) return succeed(shell, "Audit logging is not enabled.\n");
  const std::vector<SegmentVerification> verified = verify_whole(*log, shell.database->file_id());
  uint64_t total = 0;
  for (size_t i = verified.size(); i-- > 0;) {
    show_segment(log->history.segments[i], verified[i].report, log->key, *shell.messages);
    total += verified[i].report.entries_verified;
  }
  return total == 0 ? succeed(shell, "No audit entries.\n") : succeed(shell, "Total: {} entries\n", total);
}

// --- Verifying.

void show_break(const std::string& name, const SegmentReport& report, Output& output) {
  output.print("{}: BROKEN\n", name);
  if (report.chain_break_at) output.print("  chain break at sequence: {}\n", *report.chain_break_at);
  if (report.header.entry_count != report.entries_verified)
    output.print("  header declared {}, verified {} before the break\n", report.header.entry_count,
                 report.entries_verified);
}

DotOutcome verify_log(Shell& shell) {
  Output& output = *shell.messages;
  uint64_t verified = 0, shortfall = 0;
  bool valid = true;
  for (const auto& [generation, report] : shell.database->audit_report()) {
    const std::string name = path_display_name(generation.path);
    verified += report.entries_verified;
    if (report.chain_valid) {
      output.print("{}: valid ({} entries)\n", name, report.entries_verified);
      shortfall += std::min(shortfall_of(report), UINT64_MAX - shortfall);
    } else {
      show_break(name, report, output);
      valid = false;
    }
  }
  output.print("Entries verified: {}\nHMAC chain: {}\n", verified, valid ? "valid" : "BROKEN");
  if (shortfall > 0)
    return fail(shell, "Header-count consistency: short by {} entries (count is not authenticated)\n",
                shortfall);
  output.print("Header-count consistency: no mismatch observed (not an anti-rollback guarantee)\n");
  return valid ? DotOutcome::Done : DotOutcome::Failed;
}

}  // namespace

DotOutcome run_audit_command(Shell& shell, CommandWords words) {
  if (words.size() == 1 && equals_ignore_case(words[0], "verify")) return verify_log(shell);
  if (!words.empty()) return fail(shell, "Usage: .audit [verify]\n");
  try {
    return show_log(shell);
  } catch (const StorageError& error) {
    return fail(shell, "Error verifying audit history: {}\n", error.what());
  }
}

}  // namespace vorlane
