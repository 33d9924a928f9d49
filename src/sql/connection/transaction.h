#pragma once

#include "sql/connection/connection.h"

namespace vorlane {

// The transaction of a connection for the length of a block. Unless it was committed, its end rolls it back.
//
//   Transaction transaction = Transaction::write(connection);
//   connection.execute(...);
//   transaction.commit();
class [[nodiscard]] Transaction {
 public:
  // They fail as BEGIN READ ONLY and BEGIN do.
  static Transaction read(Connection& connection) { return {connection, "BEGIN READ ONLY"}; }
  static Transaction write(Connection& connection) { return {connection, "BEGIN"}; }

  Transaction(Transaction&& other) noexcept;
  Transaction& operator=(Transaction&&) = delete;
  ~Transaction();

  // Ends the transaction, whether it succeeds or not.
  void commit();

 private:
  Transaction(Connection& connection, std::string_view begin);

  Connection* connection_;  // null when the transaction has ended
};

}  // namespace vorlane
