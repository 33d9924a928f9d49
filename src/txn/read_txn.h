#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/hash.h"
#include "txn/page_table.h"
#include "txn/snapshot_pages.h"
#include "txn/snapshots.h"
#include "txn/table_names.h"
#include "txn/txn.h"

namespace vorlane {

class SpilledView;
class TxnManager;

// What a write transaction has changed and not committed, for reads that must not see what comes after. It
// never changes.
struct WriteView {
  PageTable pages;
  std::shared_ptr<const SpilledView> spilled_pages;  // null when there are none
  // All that it has opened, and nothing for those that are gone. Its commit brings the directory up to date.
  tsl::robin_map<std::string, std::optional<TableRecord>, BytesHash, std::equal_to<>> tables;
  TableRecord default_tree;
};

// The pages that a read transaction holds.
using PageMap = tsl::robin_map<PageId, PagePtr, NumberHash>;

// What a read transaction leaves to the next one of the same connection, which then need not look up again
// what every statement needs: the upper pages of the trees.
struct ReadMemory {
  uint64_t generation = 0;  // of the state that it belongs to
  PageMap branches;
  tsl::robin_map<std::string, TreeInfo, BytesHash, std::equal_to<>> trees;
};

// Reads one committed state, as it was when the transaction began, however many commits follow. It neither
// waits for the writer nor hinders it, but the pages of its state are not used again while it lives. It must
// end before its manager.
class ReadTxn final : public Txn {
 public:
  ReadTxn(TxnManager& manager, Snapshots::Pin snapshot, ReadMemory memory = {});

  // On the state of a write transaction.
  ReadTxn(TxnManager& manager, Snapshots::Pin snapshot, std::shared_ptr<const WriteView> view);

  std::optional<TreeInfo> find_tree(std::string_view name) override;
  const Page& page(PageId id) override;
  void scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) override;
  void extend_overflow(OverflowRef chain, std::string& value, const IsEnough& is_enough) override;
  void copy_excerpts(std::span<PageId> first_pages, std::string& excerpts,
                     std::vector<size_t>& ends) override;
  void keep_excerpt(PageId first_page, std::string_view excerpt) override;
  std::unique_ptr<ReadTxn> reader() override;
  void check() const override;
  bool is_committed() const noexcept override { return view_ == nullptr; }
  uint64_t generation() const noexcept override { return snapshot_->generation; }

  // The tree that has no name.
  TreeInfo default_tree();

  // The names of all tables, in order.
  std::vector<std::string> table_names();

  // A page as it lies in the file, past the cache and with everything tested.
  PagePtr load_checked_page(PageId id);

  const CommitSlot& slot() const noexcept { return snapshot_->slot; }

  // For the next transaction. This one may only end after it.
  ReadMemory take_memory();

 private:
  using Trees = decltype(ReadMemory::trees);

  std::optional<TableRecord> find_table(std::string_view name);
  std::optional<TableRecord> read_record(std::string_view name);

  const PagePtr* find_own(PageId id) const noexcept;
  PagePtr load_spilled(PageId id) const;  // null for all that are no SpilledPages
  bool is_uncommitted(PageId id) const;

  TxnManager& manager_;
  const Snapshots::Pin snapshot_;
  SnapshotPages committed_;
  const std::shared_ptr<const WriteView> view_;  // may be null
  PageMap pages_;                                // that were handed out by reference
  Trees trees_;                                  // that were looked up
};

}  // namespace vorlane
