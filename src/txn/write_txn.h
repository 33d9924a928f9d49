#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/storage_error.h"
#include "txn/companions.h"
#include "txn/manager.h"
#include "txn/open_tables.h"
#include "txn/read_txn.h"
#include "txn/snapshot_pages.h"
#include "txn/spilled_pages.h"
#include "txn/tree/btree.h"
#include "txn/txn.h"
#include "txn/write_pages.h"

namespace vorlane {

// Changes the database: nobody else sees anything of it before it is committed, and without a commit nothing
// has happened. There is one at a time, and it serves one thread.
//
// An operation that fails before it has changed anything, for want of a table or because of a key that is too
// long, leaves the transaction as it was. Any other failure poisons it: whatever follows fails as well, the
// commit included, until the transaction is rolled back to an earlier savepoint.
class WriteTxn final : public Txn {
 public:
  static constexpr size_t kMaxKey = 2048;
  static constexpr size_t kMaxInlineValue = 1920;  // longer ones lie in pages of their own

  // Throws `KeyTooLarge`. The name of a table is a key too, of the directory.
  static void check_key_size(std::string_view key);

  WriteTxn(TxnManager& manager, WriteStart start);

  std::optional<TreeInfo> find_tree(std::string_view name) override;
  const Page& page(PageId id) override { return pages_.page(id); }
  void scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) override;
  void extend_overflow(OverflowRef chain, std::string& value, const IsEnough& is_enough) override;
  void copy_excerpts(std::span<PageId> first_pages, std::string& excerpts,
                     std::vector<size_t>& ends) override;
  void keep_excerpt(PageId first_page, std::string_view excerpt) override;
  // It holds every page that was handed out. It ends before the transaction does, or is rolled back to where
  // it was before.
  std::unique_ptr<ReadTxn> reader() override;
  void check() const override;
  WriteTxn* writer() noexcept override { return this; }
  bool is_committed() const noexcept override { return false; }
  uint64_t generation() const noexcept override { return manager_.generation(); }

  // Tables. Who works on one holds the OpenTable, so that its name is looked up once.

  OpenTable* find_table(std::string_view name);  // null when there is none
  OpenTable& open_table(std::string_view name);  // throws `TableNotFound`
  OpenTable& create_table(std::string_view name);
  void drop_table(std::string_view name);
  // For a table whose entries can all be made again: damaged pages do not keep it.
  void drop_damaged_table(std::string_view name);
  void rename_table(std::string_view name, std::string_view new_name);
  // Removes all entries and returns how many there were.
  uint64_t clear_table(OpenTable& table);

  // The tree without a name, which is always there.
  OpenTable& default_table() noexcept { return tables_.default_table(); }

  // Entries. Neighbouring keys, and the same key again, are found without a search from the root. Keys and
  // values that are put in must not lie in a page of this transaction that nobody holds.

  using Txn::get;
  bool get(OpenTable& table, std::string_view key, std::string& value);
  // The same without its value, which may be long.
  bool has(OpenTable& table, std::string_view key);
  // Returns whether the key is new. Otherwise its value is replaced.
  bool insert(OpenTable& table, std::string_view key, std::string_view value);
  // Returns whether the key is new. Otherwise nothing happens.
  bool insert_if_absent(OpenTable& table, std::string_view key, std::string_view value);
  // Returns whether there was such a key.
  bool remove(OpenTable& table, std::string_view key);

  // The transaction keeps every page that it reads or writes. When there are more than `most_pages`, this
  // lets go of all, and those that it wrote go to the file ahead of the commit. Like a change, it ends
  // cursors. So every change of an entry begins with it; who reads many before he changes one, or has less
  // memory, calls it himself.
  void spill_beyond(size_t most_pages);
  void spill_beyond() { spill_beyond(kept_pages()); }
  size_t kept_pages() const noexcept { return manager_.options().kept_pages; }

  // Lets the commit write the directory's records of these tables anew, in a file that older versions wrote.
  void force_rewrite(const std::vector<std::string>& names);

  // Savepoints. One is void when an earlier one was released, or the transaction was rolled back to that.

  class Savepoint {
   private:
    friend class WriteTxn;

    WritePages::Mark pages;
    OpenTables::Mark tables;
    Companions::Mark companions;
    uint64_t mutation_count;
    std::optional<StorageError::Kind> failure;
  };

  Savepoint set_savepoint();
  void roll_back_to(const Savepoint& savepoint);
  // Frees the pages that were kept for this savepoint and later ones: nobody will go back there.
  void release(const Savepoint& savepoint);

  // No other write transaction of this database has the same.
  TxnId txn_id() const noexcept { return start_.txn_id; }

  // Grows with every change that is tried. A statement that failed has changed nothing if it stands still.
  uint64_t mutation_count() const noexcept { return mutation_count_; }

  // For a statement that failed when a part of its changes was made.
  void poison(const std::exception_ptr& failure) noexcept;

  Companions companions;

 private:
  friend uint64_t commit(std::unique_ptr<WriteTxn> txn);

  // All changes of trees are made in here.
  template <class Change>
  void change(const Change& make) {
    ++mutation_count_;
    try {
      make();
    } catch (...) {
      poison(std::current_exception());
      throw;
    }
  }

  // Changes pages and no entry: a statement that fails afterwards may still have changed nothing.
  template <class Work>
  void rearrange(const Work& work) {
    const uint64_t changes = mutation_count_;
    change(work);
    mutation_count_ = changes;
  }

  PagePtr load(PageId id);
  // The page as this transaction has it, in memory or ahead of the commit in the file. Null: it stands as it
  // was committed.
  PagePtr find_own(PageId id) const;
  bool is_own(PageId id) const { return pages_.find(id) != nullptr || spilled_.contains(id); }
  std::shared_ptr<const WriteView> make_view();
  void drop(OpenTable& table, void (*free_pages)(WritePages&, PageId, const CancelFlag*));
  PageId add_empty_tree() { return pages_.add(PageType::Leaf).page_id(); }

  BTree tree_of(OpenTable& table);
  // Older versions left a tombstone in the place of a removed entry. Whoever comes to one on his way to a
  // change takes it away, and finds no entry.
  bool find_entry(BTree& tree, OpenTable& table, std::string_view key);
  void put(BTree& tree, bool is_known, std::string_view key, std::string_view value);

  uint64_t commit();

  TxnManager& manager_;
  WriteStart start_;
  SnapshotPages committed_;
  WritePages pages_;
  SpilledPages spilled_;
  OpenTables tables_;
  uint64_t mutation_count_ = 0;
  std::optional<StorageError::Kind> failure_;  // what poisoned the transaction
  bool force_commit_ = false;                  // though nothing has changed
};

// Ends the transaction, whatever comes of it. Gives the generation of the state that is in force then.
uint64_t commit(std::unique_ptr<WriteTxn> txn);

}  // namespace vorlane
