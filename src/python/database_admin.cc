#include <algorithm>

#include "base/byte_order.h"
#include "core/key_admin.h"
#include "python/database.h"
#include "python/index_report.h"
#include "txn/whole_file/integrity.h"

namespace vorlane {
namespace {

PyRef finding_to_python(const IntegrityFinding& finding) {
  return make_dict({{"kind", to_python(finding.name())},
                    {"message", to_python(finding.message)},
                    {"tampered", to_python(finding.is_tampering())}});
}

PyRef check_integrity(const DatabaseHandle& handle, bool quiet) {
  DatabaseCore& database = *check_owner_thread(handle).database;
  const IntegrityReport report = without_lock([&] {
    IntegrityReport checked =
        integrity_check(database.txn_manager(), database.effective_cancel_token().get());
    std::string count;
    append_le<uint32_t>(count, static_cast<uint32_t>(checked.findings.size()));
    if (!quiet) database.record("integrity check", AuditEventKind::IntegrityCheckPerformed, count);
    return checked;
  });
  const auto tampered = std::ranges::count_if(report.findings, &IntegrityFinding::is_tampering);
  return make_dict({{"ok", to_python(report.findings.empty())},
                    {"pages_checked", to_python(report.pages_checked)},
                    {"error_count", to_python(report.findings.size())},
                    {"tampered_count", to_python(tampered)},
                    {"errors", make_list(report.findings, finding_to_python)}});
}

void backup(const DatabaseHandle& handle, std::string_view dest) {
  DatabaseCore& database = *check_owner_thread(handle).database;
  without_lock([&] { database.backup(std::string(dest)); });
}

void compact(const DatabaseHandle& handle, std::string_view dest) {
  DatabaseCore& database = *check_owner_thread(handle).database;
  without_lock([&] { database.compact(std::string(dest)); });
}

bool verify_passphrase(const DatabaseHandle& handle, std::string_view passphrase) {
  DatabaseCore& database = *check_owner_thread(handle).database;
  return without_lock([&] { return database.verify_passphrase(passphrase); });
}

void change_passphrase(const DatabaseHandle& handle, std::string_view old_one, std::string_view new_one) {
  DatabaseCore& database = *check_owner_thread(handle).database;
  without_lock([&] { database.change_passphrase(old_one, new_one); });
}

void export_key_backup(const DatabaseHandle& handle, std::string_view passphrase,
                       std::string_view backup_passphrase, std::string_view dest) {
  DatabaseCore& database = *check_owner_thread(handle).database;
  without_lock([&] { database.export_key_backup(passphrase, backup_passphrase, std::string(dest)); });
}

void restore_key(std::string_view backup_path, std::string_view backup_passphrase,
                 std::string_view new_passphrase, std::string_view database_path) {
  without_lock([&] {
    restore_key_from_backup(std::string(backup_path), backup_passphrase, new_passphrase,
                            std::string(database_path));
  });
}

PyRef verify_audit_log(const DatabaseHandle& handle) {
  DatabaseCore& database = *check_owner_thread(handle).database;
  const SegmentReport report = without_lock([&] { return database.verify_live_audit_segment(); });
  return make_dict({{"entries_verified", to_python(report.entries_verified)},
                    {"chain_valid", to_python(report.chain_valid)},
                    {"chain_break_at", to_python(report.chain_break_at)}});
}

PyRef ann_cache_status(const DatabaseHandle& handle, std::string_view table, std::string_view column) {
  Connection& connection = check_owner_thread(handle).connection;
  const auto status = without_lock([&] { return connection.ann_cache_status(table, column); });
  if (!status) return none();
  PyRef dict = ann_cache_status_dict(*status);
  check_status(PyDict_SetItemString(dict.get(), "generation", to_python(status->generation).get()));
  return dict;
}

PyRef persist_ann_index(const DatabaseHandle& handle, std::string_view table, std::string_view column) {
  Connection& connection = check_owner_thread(handle).connection;
  return ann_manifest_dict(without_lock([&] { return connection.persist_ann_index(table, column); }));
}

}  // namespace

std::vector<FunctionDefinition> describe_database_admin() {
  return {
      define_method<check_integrity>(
          "integrity_check($self, quiet=False)",
          "Verify page integrity. Returns counts plus every finding's stable kind,\n"
          "message, and tamper classification. `quiet=True` writes no audit entry."),
      define_method<backup>("backup($self, dest)",
                            "Write a consistent encrypted copy of the database to `dest`."),
      define_method<compact>("compact($self, dest)",
                             "Write a compacted (free-space-reclaimed) copy of the database to `dest`."),
      define_method<verify_passphrase>("verify_passphrase($self, passphrase)",
                                       "Whether `passphrase` unwraps this database, read from the key file."),
      define_method<change_passphrase>(
          "change_passphrase($self, old, new)",
          "Re-wrap the root key under a new passphrase (data is not re-encrypted)."),
      define_method<persist_ann_index>(
          "persist_ann_index($self, table, column)",
          "Freeze the ANN index for a VECTOR `column` of `table` into a persisted\n"
          "segment so a later cold open LOADs its graph instead of rebuilding it.\n"
          "Returns the segment manifest dict."),
      define_method<ann_cache_status>(
          "ann_cache_status($self, table, column)",
          "How a VECTOR `column`'s ANN queries are served: `None` if nothing is cached,\n"
          "else the source dict plus `{\"generation\": int}`."),
      define_method<export_key_backup>(
          "export_key_backup($self, db_pass, backup_pass, dest)",
          "Export an encrypted key escrow (under its own `backup_pass`) for disaster\n"
          "recovery; restore later with `restore_key_from_backup` if the DB passphrase\n"
          "is lost. Requires the current DB passphrase. A file at `dest` is replaced."),
      define_function<restore_key>(
          "restore_key_from_backup(backup, backup_pass, new_db_pass, db_path)",
          "Recreate a key file from an escrow `backup` under `new_db_pass`, for the\n"
          "database at `db_path`. Static: no open handle needed, and none may be open.",
          METH_STATIC),
      define_method<verify_audit_log>(
          "verify_audit_log($self)",
          "Verify the live audit segment's HMAC chain (on by default for file\n"
          "databases): `{entries_verified, chain_valid, chain_break_at}`. This\n"
          "single-segment check does not authenticate the mutable header count or\n"
          "provide an anti-rollback guarantee."),
  };
}

}  // namespace vorlane
