#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/ids.h"
#include "page/leaf_node.h"
#include "page/page.h"
#include "txn/work_limits.h"

namespace vorlane {

class ReadTxn;
class WriteTxn;

// Whether somebody has all that he wants in the beginning of a value.
using IsEnough = std::function<bool(std::string_view beginning)>;

// A tree as one transaction sees it.
struct TreeInfo {
  PageId root;
  uint16_t depth;
  uint64_t entries;
  TxnId root_txn;  // wrote the root page; the same (root, root_txn) is the same tree, but for changes of the
                   // write transaction that is asking
};

// Where a tree stood when it was read. Equal states mean equal contents.
struct TreeState {
  PageId root = kNoPage;  // none: there is no such tree
  TxnId root_txn = 0;
  bool operator==(const TreeState&) const = default;
};

// What reading trees needs from a transaction. It serves one thread; others get their reader().
class Txn {
 public:
  Txn() = default;
  Txn(const Txn&) = delete;
  Txn& operator=(const Txn&) = delete;
  virtual ~Txn() = default;

  // Nothing: there is no such tree.
  virtual std::optional<TreeInfo> find_tree(std::string_view name) = 0;
  // Throws `TableNotFound`.
  TreeInfo open_tree(std::string_view name);

  // The transaction keeps the page: it is good until the transaction ends or, in a WriteTxn, until the next
  // change.
  virtual const Page& page(PageId id) = 0;

  // For scans, whose pages only the pointers keep. Appends the first of `ids`, and of the leaves behind it,
  // which the scan will want next, those that are at hand, up to the first that is not.
  virtual void scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) = 0;

  // Replaces `value` by the whole value. Its length is charged to the budget.
  void read_overflow(OverflowRef chain, std::string& value) {
    value.clear();
    extend_overflow(chain, value, nullptr);
  }
  // For those who may need only its beginning. `value` is empty, or has what an earlier call has read, which
  // stays where it is; it grows until it is enough, and is charged once. At its end the digest is tested.
  virtual void extend_overflow(OverflowRef chain, std::string& value, const IsEnough& is_enough) = 0;

  // For those who want little of each of many long values. They keep an excerpt of what they have read, in a
  // form of their own, and find it there as long as memory is left. `copy_excerpts` appends those of the
  // values that begin on these pages, and where each ends; it is empty where none is known. Values that the
  // transaction itself has written have none, and their pages are set to 0.
  virtual void copy_excerpts(std::span<PageId> first_pages, std::string& excerpts,
                             std::vector<size_t>& ends) = 0;
  virtual void keep_excerpt(PageId first_page, std::string_view excerpt) = 0;

  // A transaction of its own on exactly this state, uncommitted changes included: for each worker of a
  // parallel scan, and for reads that must not see what their statement goes on to write.
  virtual std::unique_ptr<ReadTxn> reader() = 0;

  // Throws the failure that poisoned the transaction, or `Interrupted`.
  virtual void check() const = 0;

  // The same transaction where it can write, else null.
  virtual WriteTxn* writer() noexcept { return nullptr; }

  // Whether what it reads is exactly what some commit left.
  virtual bool is_committed() const noexcept = 0;

  // The number of that commit, or of the one on which uncommitted changes lie.
  virtual uint64_t generation() const noexcept = 0;

  // Reads one value. False when the tree has no such key.
  bool get(const TreeInfo& tree, std::string_view key, std::string& value);

  WorkLimits limits;  // may change while no cursor reads

 protected:
  // Replaces `value` by that of a cell. False for a tombstone.
  bool read_value(const LeafCell& cell, std::string& value);
};

}  // namespace vorlane
