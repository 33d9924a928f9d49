#include "sql/connection/transaction.h"

#include <utility>

namespace vorlane {

Transaction::Transaction(Connection& connection, std::string_view begin) : connection_(&connection) {
  connection.execute(begin);
}

Transaction::Transaction(Transaction&& other) noexcept
    : connection_(std::exchange(other.connection_, nullptr)) {}

Transaction::~Transaction() {
  if (connection_ != nullptr) connection_->abandon_transaction();
}

void Transaction::commit() {
  VORLANE_CHECK(connection_ != nullptr, "the transaction has ended");
  const Transaction ending = std::move(*this);
  ending.connection_->execute("COMMIT");
}

}  // namespace vorlane
