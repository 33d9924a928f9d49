#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "sql/datetime/zone.h"
#include "sql/schema/catalog.h"
#include "sql/tree/statement.h"
#include "txn/write_txn.h"

namespace vorlane {

struct Session;

// A session's transaction from BEGIN to COMMIT or ROLLBACK. Unless it was committed, its end puts the
// session's catalog and time zone back to what they were.
class ExplicitTxn {
 public:
  ExplicitTxn(Session& session, AccessMode mode);
  ~ExplicitTxn();
  ExplicitTxn(const ExplicitTxn&) = delete;
  ExplicitTxn& operator=(const ExplicitTxn&) = delete;

  Txn& txn() const noexcept;
  int64_t start() const noexcept { return start_; }  // microseconds since 1970

  // Nothing but its end may follow, whether it succeeds or not.
  void commit();

  // Savepoints may have the same name: the newest counts. They fail with `SavepointNotFound`, and in a
  // read-only transaction, where nobody can set one, with `NoActiveTransaction`.
  void set_savepoint(const std::string& name);
  // Forgets the savepoint and all newer ones.
  void release_savepoint(std::string_view name);
  // The savepoint itself stays.
  void roll_back_to(std::string_view name);

  // The time zone of the session once the transaction is committed: what SET LOCAL does ends with it.
  void keep_time_zone(const TimeZone& zone) noexcept { zone_after_commit_ = zone; }

 private:
  using Writer = std::unique_ptr<WriteTxn>;
  using ReaderOrWriter = std::variant<std::unique_ptr<ReadTxn>, Writer>;

  struct Savepoint {
    std::string name;
    WriteTxn::Savepoint trees;
    Catalog catalog;
    TimeZone zone;
    TimeZone zone_after_commit;
  };

  static ReaderOrWriter begin(Session& session, AccessMode mode);
  std::vector<Savepoint>::iterator find_savepoint(std::string_view name);

  Session& session_;
  const int64_t start_;
  ReaderOrWriter txn_;
  std::vector<Savepoint> savepoints_;  // oldest first

  // What the session gets back.
  Catalog old_catalog_;
  const TimeZone old_zone_;
  TimeZone zone_after_commit_;
  bool committed_ = false;
};

}  // namespace vorlane
