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

// The SQL session that all handles of one thread share for one file, so they see one transaction.
struct SqlSession {
  explicit SqlSession(std::shared_ptr<DatabaseCore> open_database)
      : database(std::move(open_database)), connection(database), thread(current_thread_number()) {}

  const std::shared_ptr<DatabaseCore> database;
  Connection connection;
  const uint64_t thread;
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
