#include "sql/connection/explicit_txn.h"

#include <algorithm>
#include <utility>

#include "base/clock.h"
#include "sql/connection/session.h"
#include "sql/value/sql_error.h"

namespace vorlane {

ExplicitTxn::ReaderOrWriter ExplicitTxn::begin(Session& session, AccessMode mode) {
  if (mode == AccessMode::ReadOnly) return session.begin_read();
  return session.begin_write();
}

ExplicitTxn::ExplicitTxn(Session& session, AccessMode mode)
    : session_(session),
      start_(wall_clock_micros()),
      txn_(begin(session, mode)),
      old_catalog_(session.catalog),
      old_zone_(session.time_zone),
      zone_after_commit_(session.time_zone) {}

ExplicitTxn::~ExplicitTxn() {
  session_.time_zone = committed_ ? zone_after_commit_ : old_zone_;
  if (!committed_) session_.catalog.restore(std::move(old_catalog_));
}

Txn& ExplicitTxn::txn() const noexcept {
  return std::visit([](const auto& txn) -> Txn& { return *txn; }, txn_);
}

void ExplicitTxn::commit() {
  if (Writer* const writer = std::get_if<Writer>(&txn_)) {
    const StatementContext context = session_.make_context(**writer);
    commit_statements(std::move(*writer), session_.catalog, context, *session_.database);
  }
  committed_ = true;
}

// Savepoints.

void ExplicitTxn::set_savepoint(const std::string& name) {
  WriteTxn* const writer = txn().writer();
  if (writer == nullptr) throw SqlError(SqlError::NoActiveTransaction);
  savepoints_.push_back(
      {name, writer->set_savepoint(), session_.catalog, session_.time_zone, zone_after_commit_});
}

std::vector<ExplicitTxn::Savepoint>::iterator ExplicitTxn::find_savepoint(std::string_view name) {
  const auto found = std::find_if(savepoints_.rbegin(), savepoints_.rend(),
                                  [&](const Savepoint& savepoint) { return savepoint.name == name; });
  if (found == savepoints_.rend()) throw SqlError(SqlError::SavepointNotFound, name);
  return std::prev(found.base());
}

void ExplicitTxn::release_savepoint(std::string_view name) {
  const auto savepoint = find_savepoint(name);
  const WriteTxn::Savepoint trees = std::move(savepoint->trees);
  savepoints_.erase(savepoint, savepoints_.end());  // also when the release fails half way
  txn().writer()->release(trees);
}

void ExplicitTxn::roll_back_to(std::string_view name) {
  const auto savepoint = find_savepoint(name);
  txn().writer()->roll_back_to(savepoint->trees);
  session_.catalog.restore(savepoint->catalog);
  session_.time_zone = savepoint->zone;
  zone_after_commit_ = savepoint->zone_after_commit;
  savepoints_.erase(std::next(savepoint), savepoints_.end());
}

}  // namespace vorlane
