#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "core/database.h"
#include "python/options.h"
#include "sql/connection/connection.h"

namespace vorlane {

// Tells threads apart; no other thread of the process ever has the same number.
uint64_t current_thread_number() noexcept;

struct SessionShare;

// The SQL session that all handles of one thread share for one file, so they see one transaction. That
// belongs to the handle that began it, and ends with it: else the others would go on in it, and lose what
// they write.
struct SqlSession {
  explicit SqlSession(std::shared_ptr<DatabaseCore> open_database)
      : database(std::move(open_database)), connection(database), thread(current_thread_number()) {}

  // Whether a transaction is open whose owner is gone.
  bool has_orphan() const noexcept { return connection.in_transaction() && owner.expired(); }

  bool is_owned_by(const std::shared_ptr<SessionShare>& share) const noexcept {
    return !owner.owner_before(share) && !share.owner_before(owner);
  }

  const std::shared_ptr<DatabaseCore> database;
  Connection connection;
  const uint64_t thread;
  std::weak_ptr<SessionShare> owner;  // of the open transaction, if there is one
};

// What one handle has of a session. It may end on any thread, but only on that of the session no statement of
// another handle can be running. Elsewhere it leaves the transaction to the next call.
struct SessionShare {
  explicit SessionShare(std::shared_ptr<SqlSession> shared) : session(std::move(shared)) {}
  ~SessionShare() {
    if (session->thread == current_thread_number() && session->has_orphan())
      session->connection.abandon_transaction();
  }
  SessionShare(const SessionShare&) = delete;
  SessionShare& operator=(const SessionShare&) = delete;

  const std::shared_ptr<SqlSession> session;
};

// What connect() was asked for.
struct ConnectRequest {
  std::string path;
  SecretBytes passphrase;
  std::optional<bool> create;  // nothing: open what is there, else create
  bool region_keys;
  std::optional<DatabaseOptions> options;
};

// Opens or creates a file, unless this process has it open: then what is open is used, if the request fits
// it. Call both without the interpreter lock, since they wait for others who open, and derive keys.
std::shared_ptr<SqlSession> open_session(const ConnectRequest& request);
std::shared_ptr<SqlSession> create_session_in_memory(const ConnectRequest& request);

}  // namespace vorlane
