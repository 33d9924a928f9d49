#include "sync/node_id.h"

#include <utility>

#include "base/bytes.h"
#include "base/random.h"
#include "core/database.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// In the tree without a name, which never travels.
constexpr std::string_view kNodeIdKey = "__vorlane_node_id";

bool read_node_id(DatabaseCore& database, std::string& id) {
  const std::unique_ptr<ReadTxn> txn = database.begin_read();
  txn->check();
  return txn->get(txn->default_tree(), kNodeIdKey, id);
}

std::string create_node_id(DatabaseCore& database) {
  std::unique_ptr<WriteTxn> txn = database.begin_write();
  std::string id;
  if (txn->get(txn->default_table(), kNodeIdKey, id)) return id;  // somebody else was faster
  id = view(random_bytes<sizeof(uint64_t)>());
  txn->insert(txn->default_table(), kNodeIdKey, id);
  commit(std::move(txn));
  return id;
}

}  // namespace

uint64_t sync_node_id(DatabaseCore& database) {
  std::string id;
  if (!read_node_id(database, id)) id = create_node_id(database);
  if (id.size() != sizeof(uint64_t)) throw StorageError(StorageError::DatabaseCorrupted);
  return load_be<uint64_t>(id.data());
}

}  // namespace vorlane
