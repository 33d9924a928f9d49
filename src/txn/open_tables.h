#pragma once

#include <tsl/robin_map.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/cancel.h"
#include "base/hash.h"
#include "txn/commit/commit.h"
#include "txn/manager.h"
#include "txn/table_names.h"
#include "txn/tree/btree.h"
#include "txn/write_pages.h"

namespace vorlane {

// What a write transaction knows under one name. It stays where it is until the transaction ends: when its
// table is dropped, renamed or rolled back there is none, and there may be one again.
struct OpenTable {
  bool exists() const noexcept { return tree.root != kNoPage; }
  bool existed() const noexcept { return committed.root != kNoPage; }
  TableRecord record() const noexcept { return {tree.root, tree.entry_count, tree.depth}; }

  const std::string name;
  const TableRecord committed;  // the table when the transaction began; without a root when there was none
  TableState tree;              // and as it is now

  // The last key that a foreign-key check has found here. It is still here.
  std::optional<std::string> verified_key;

  // How often an entry or the whole tree came, changed or went. Savepoints take it back.
  uint64_t changes = 0;

  bool rewrite = false;  // the commit writes the directory's record of it though nothing has changed
};

// The tables of one write transaction. The directory in the file hears of all changes at once, when the
// transaction commits.
class OpenTables {
 public:
  // What a savepoint remembers: the tables that were known by then.
  struct MarkedTable {
    OpenTable* table;
    TableRecord record;
    uint64_t changes;
  };
  using Mark = std::vector<MarkedTable>;

  // `base` is the state in which the transaction began.
  OpenTables(TxnManager& manager, const CommitSlot& base);

  // The tree without a name.
  OpenTable& default_table() noexcept { return default_table_; }

  // What lies under a name, be it nothing.
  OpenTable& at(std::string_view name, const std::shared_ptr<CancelFlag>& cancel);

  // Throws `TableAlreadyExists`, or `NamedTableHashCollision` when a commit slot could not tell the name from
  // that of another table. `renamed`, which may be null, is about to lose its name.
  void check_is_free(const OpenTable& name, const OpenTable* renamed);

  Mark mark();
  void roll_back(const Mark& mark);

  // The next key of each tree is looked for from its root.
  void forget_paths() noexcept;

  std::vector<const OpenTable*> all() const;

  // What the commit must know of all trees. The directory is brought up to date unless the commit slot has
  // room for what is new.
  CommitRequest describe(WritePages& pages) const;

 private:
  bool exists(std::string_view name) const;
  PageId write_directory(WritePages& pages) const;

  TxnManager& manager_;
  const CommitSlot& base_;
  OpenTable default_table_;
  tsl::robin_map<std::string_view, std::unique_ptr<OpenTable>, BytesHash> tables_;
  std::optional<std::vector<std::string>> committed_names_;  // of all tables, once somebody wanted them
};

}  // namespace vorlane
