#include "sql/connection/txn_control.h"

#include <atomic>
#include <utility>

#include "sql/connection/time_zone.h"
#include "sql/executor/statement.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

class SessionControl {
 public:
  explicit SessionControl(Session& session) : session_(session) {}

  void operator()(const BeginStmt& begin) const {
    if (session_.transaction != nullptr) throw SqlError(SqlError::TransactionAlreadyActive);
    auto begun = std::make_unique<ExplicitTxn>(session_, begin.access_mode);
    begun->txn().check();
    check_recovery(session_.catalog);
    session_.transaction = std::move(begun);
    static std::atomic<uint64_t> last_number = 0;
    session_.transaction_number = ++last_number;
  }

  void operator()(const CommitStmt&) const { end_transaction()->commit(); }
  void operator()(const RollbackStmt&) const { end_transaction(); }

  void operator()(const SavepointStmt& savepoint) const { sound_transaction().set_savepoint(savepoint.name); }
  void operator()(const ReleaseSavepointStmt& release) const {
    sound_transaction().release_savepoint(release.name);
  }
  void operator()(const RollbackToStmt& rollback) const { transaction().roll_back_to(rollback.name); }

  void operator()(const SetTimezoneStmt& set) const {
    poll_cancel(session_.database->effective_cancel_token().get());
    if (session_.transaction != nullptr) sound_transaction();
    set_time_zone(session_, set);
  }

  template <class Other>
  void operator()(const Other&) const {
    VORLANE_CHECK(false, "the statement does not control the session");
  }

 private:
  ExplicitTxn& transaction() const {
    if (session_.transaction == nullptr) throw SqlError(SqlError::NoActiveTransaction);
    return *session_.transaction;
  }
  // Behind a failure only a rollback goes on. Whoever released the savepoint before it, or set one of the
  // same name behind it, would have lost the way back.
  ExplicitTxn& sound_transaction() const {
    transaction().txn().check();
    return transaction();
  }
  std::unique_ptr<ExplicitTxn> end_transaction() const {
    transaction();
    return std::move(session_.transaction);
  }

  Session& session_;
};

}  // namespace

void control_session(Session& session, const Statement& statement) {
  std::visit(SessionControl(session), statement.node);
}

}  // namespace vorlane
