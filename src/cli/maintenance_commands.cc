#include "cli/maintenance_commands.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "cli/interrupt.h"
#include "core/database.h"
#include "txn/whole_file/integrity.h"

namespace vorlane {

DotOutcome show_statistics(Shell& shell, CommandWords) {
  const CommitSlot slot = shell.database->txn_manager().current_slot();
  return succeed(shell,
                 "Tree depth:       {}\n"
                 "Entry count:      {}\n"
                 "Total pages:      {}\n"
                 "High water mark:  {}\n"
                 "Merkle root:      {:02x}\n",
                 slot.depth, slot.entry_count, slot.total_pages, slot.high_water_mark,
                 fmt::join(slot.merkle_root, ""));
}

DotOutcome back_up_database(Shell& shell, CommandWords words) {
  if (words.empty()) return fail(shell, "Usage: .backup PATH\n");
  shell.database->backup(std::string(words[0]));
  return succeed(shell, "Backup created: {}\n", words[0]);
}

DotOutcome compact_database(Shell& shell, CommandWords words) {
  if (words.empty()) return fail(shell, "Usage: .compact PATH\n");
  shell.database->compact(std::string(words[0]));
  return succeed(shell, "Compacted to: {}\n", words[0]);
}

DotOutcome verify_database(Shell& shell, CommandWords) {
  const IntegrityReport report = integrity_check(shell.database->txn_manager(), interrupt_flag());
  Output& messages = *shell.messages;
  messages.print("Pages checked: {}\n", report.pages_checked);
  if (report.findings.empty()) return succeed(shell, "No errors found.\n");

  messages.print("Errors found: {}\n", report.findings.size());
  for (const IntegrityFinding& finding : report.findings) messages.print("  {}\n", finding.message);
  if (const auto altered = std::ranges::count_if(report.findings, &IntegrityFinding::is_tampering))
    messages.print("{} of those mean the bytes on disk were altered, not merely unreadable.\n", altered);
  return DotOutcome::Failed;
}

DotOutcome upgrade_database(Shell& shell, CommandWords) {
  const FormatUpgrade done = shell.database->upgrade_format();
  return succeed(shell, "Tables refreshed: {}\nCommit slots: {}\nAudit log: {}\n", done.tables,
                 done.header_is_sealed ? "sealed V1, header flag set" : "resealed, flag pending",
                 done.audit_log_rewritten ? "upgraded to v2" : "already current (or disabled)");
}

DotOutcome rekey_database(Shell& shell, CommandWords) {
  SecretBytes current, next, confirmed;
  try {
    current = shell.terminal.read_passphrase("Current passphrase: ");
    next = shell.terminal.read_passphrase("New passphrase: ");
    confirmed = shell.terminal.read_passphrase("Confirm new passphrase: ");
  } catch (const StorageError& error) {
    return fail(shell, "Error: {}\n", error_cause(error));
  }
  if (next != confirmed) return fail(shell, "Error: passphrases do not match\n");
  shell.database->change_passphrase(view(current), view(next));
  return succeed(shell, "Passphrase changed successfully.\n");
}

}  // namespace vorlane
