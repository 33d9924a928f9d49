#pragma once

#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/checked_decode.h"
#include "txn/read_txn.h"
#include "txn/tree/btree.h"
#include "txn/tree/cursor.h"

namespace vorlane {

using Model = std::map<std::string, std::string>;

inline PagePtr refuse_to_load(PageId id) { throw StorageError(StorageError::PageOutOfBounds, id); }

// Reads the pages of one map, as they were when the map was copied.
class MapTxn final : public Txn {
 public:
  explicit MapTxn(PageMap pages) : pages_(std::move(pages)) {}

  std::optional<TreeInfo> find_tree(std::string_view) override { return {}; }
  const Page& page(PageId id) override {
    const auto found = pages_.find(id);
    return found != pages_.end() ? *found->second : *refuse_to_load(id);
  }
  void scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) override {
    for (const PageId id : ids) pages.emplace_back(page(id));
  }
  void extend_overflow(OverflowRef chain, std::string& value, const IsEnough&) override {
    if (limits.budget != nullptr) limits.budget->charge(chain.length);
    value.assign(chain.length, 'x');
  }
  void copy_excerpts(std::span<PageId> first_pages, std::string& excerpts,
                     std::vector<size_t>& ends) override {
    ends.insert(ends.end(), first_pages.size(), excerpts.size());
  }
  void keep_excerpt(PageId, std::string_view) override {}
  std::unique_ptr<ReadTxn> reader() override { throw InternalError("not needed here"); }
  void check() const override { poll_cancel(limits.cancel.get()); }
  bool is_committed() const noexcept override { return true; }
  uint64_t generation() const noexcept override { return 0; }

 private:
  PageMap pages_;
};

inline Model read_all(Txn& txn, PageId root) {
  Model entries;
  Cursor cursor(txn, root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    entries.emplace_hint(entries.end(), cursor.key(), cursor.value());
  return entries;
}

// One tree under a write transaction, with what it should contain.
class Store {
 public:
  Store() { tree.root = pages.add(PageType::Leaf).page_id(); }

  void put(const std::string& key, const std::string& value) {
    BTree changes(pages, tree);
    const bool found = changes.find(key);
    ASSERT_EQ(found, model.contains(key));
    if (found) {
      ASSERT_EQ(changes.cell().value, model[key]);
      changes.replace({key, ValueType::Inline, value});
    } else {
      changes.insert({key, ValueType::Inline, value});
    }
    model[key] = value;
  }

  void remove(const std::string& key) {
    BTree changes(pages, tree);
    ASSERT_EQ(changes.find(key), model.contains(key));
    if (model.erase(key) > 0) changes.remove();
  }

  // What was freed can be used again, and every page bears an old id.
  void commit() {
    PageAllocator& allocator = pages.allocator();
    allocator.free_returned();
    file = all_pages();
    for (const PageId id : allocator.freed()) file.erase(id);
    FreeList recycled = allocator.recycled();
    recycled.push_chunk(allocator.freed());
    pages = WritePages(++last_txn, PageAllocator(recycled, allocator.high_water_mark()), load);
  }

  PageMap all_pages() {
    PageMap all = file;
    pages.table().for_each([&](const PagePtr& page) { all[page->page_id()] = page; });
    return all;
  }

  // The whole tree is sound, and every page id is in it, freed or free, exactly once.
  void check() {
    std::vector<int> uses(pages.allocator().high_water_mark());
    uint64_t entries = 0;
    check_page(tree.root, 1, {}, {}, uses, entries);
    EXPECT_EQ(entries, tree.entry_count);
    EXPECT_EQ(entries, model.size());
    PageAllocator allocator = pages.allocator();
    allocator.free_returned();
    for (const PageId id : allocator.freed()) ++uses[id];
    FreeList recycled = allocator.recycled();
    while (const auto id = recycled.pop()) {
      ++uses[*id];
      EXPECT_FALSE(pages.table().contains(*id));
    }
    for (PageId id = 0; id < uses.size(); ++id) ASSERT_EQ(uses[id], 1) << "page " << id;
    pages.table().for_each([&](const PagePtr& page) { EXPECT_LT(page->page_id(), uses.size()); });
  }

  // Without a savepoint, of the pages that the transaction wrote only those of the tree are there.
  void expect_nothing_kept() {
    for (const PageId id : pages.allocator().freed()) {
      const PagePtr* const page = pages.find(id);
      EXPECT_TRUE(page == nullptr || file.contains(id)) << "page " << id;
    }
  }

  TxnId last_txn = 1;
  PageMap file;
  const std::function<PagePtr(PageId)> load = [this](PageId id) { return file.at(id); };
  WritePages pages{last_txn, PageAllocator(FreeList(), 0), load};
  TableState tree;
  Model model;

 private:
  using Bound = std::optional<std::string_view>;

  void check_page(PageId id, int depth, Bound from, Bound to, std::vector<int>& uses, uint64_t& entries) {
    const Page& page = pages.page(id);
    const auto fault = find_fault(page);
    ASSERT_FALSE(fault) << fault->message();
    ASSERT_EQ(page.page_id(), id);
    ASSERT_LE(depth, tree.depth);
    ++uses[id];
    const size_t count = page.num_cells();
    if (page.page_type() == PageType::Leaf) {
      ASSERT_TRUE(count > 0 || id == tree.root);
      entries += count;
      if (count == 0) return;
      ASSERT_TRUE(!from || leaf_node::cell_at(page, 0).key >= *from);
      ASSERT_TRUE(!to || leaf_node::cell_at(page, count - 1).key < *to);
      return;
    }
    ASSERT_GT(count, 0);
    for (size_t child = 0; child <= count; ++child) {
      const Bound begin = child == 0 ? from : branch_node::cell_at(page, child - 1).key;
      const Bound end = child == count ? to : branch_node::cell_at(page, child).key;
      check_page(branch_node::child_at(page, child), depth + 1, begin, end, uses, entries);
    }
  }
};

}  // namespace vorlane
