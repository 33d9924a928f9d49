#include "txn/read_txn.h"

#include <algorithm>
#include <utility>

#include "base/storage_error.h"
#include "page/leaf_node.h"
#include "txn/find_leaf.h"
#include "txn/manager.h"
#include "txn/overflow_chain.h"
#include "txn/tree_walk.h"

namespace vorlane {
namespace {

constexpr size_t kMostKeptPages = 256;

}  // namespace

ReadTxn::ReadTxn(TxnManager& manager, Snapshots::Pin snapshot, ReadMemory memory)
    : manager_(manager), snapshot_(std::move(snapshot)) {
  if (memory.generation != generation()) return;
  pages_ = std::move(memory.branches);
  trees_ = std::move(memory.trees);
}

ReadTxn::ReadTxn(TxnManager& manager, Snapshots::Pin snapshot, std::shared_ptr<const WriteView> view)
    : manager_(manager), snapshot_(std::move(snapshot)), view_(std::move(view)) {}

ReadMemory ReadTxn::take_memory() {
  if (view_ != nullptr) return {};
  if (pages_.size() > kMostKeptPages) pages_ = {};
  for (auto page = pages_.begin(); page != pages_.end();)
    page = page->second->page_type() == PageType::Branch ? std::next(page) : pages_.erase(page);
  return {generation(), std::move(pages_), std::move(trees_)};
}

std::unique_ptr<ReadTxn> ReadTxn::reader() {
  auto txn = std::make_unique<ReadTxn>(manager_, snapshot_, view_);
  txn->cancel = cancel;
  txn->budget = budget;
  txn->visits = visits;
  return txn;
}

void ReadTxn::check() const {
  manager_.check_process();
  poll_cancel(cancel.get());
}

// Pages.

const PagePtr* ReadTxn::find_own(PageId id) const noexcept {
  if (const auto page = pages_.find(id); page != pages_.end()) return &page->second;
  if (view_ == nullptr) return nullptr;
  const auto page = view_->pages.find(id);
  return page == view_->pages.end() ? nullptr : &page->second;
}

const Page& ReadTxn::page(PageId id) {
  if (const PagePtr* own = find_own(id)) return **own;
  return *pages_.emplace(id, fetch(id)).first->second;
}

void ReadTxn::scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) {
  if (const PagePtr* own = find_own(ids.front())) {
    pages.push_back(*own);
    return;
  }
  // Another page may lie under a number that the write transaction uses anew.
  const auto end = std::find_if(ids.begin(), ids.end(), [&](PageId id) {
    return id >= slot().high_water_mark || (view_ != nullptr && view_->pages.contains(id));
  });
  const size_t before = pages.size();
  manager_.pages().find_leaves({ids.begin(), end}, pages);
  for (size_t i = before; i < pages.size(); ++i) check_belongs(*pages[i], ids[i - before]);
  if (pages.size() == before) pages.push_back(fetch(ids.front()));
}

PagePtr ReadTxn::fetch(PageId id) {
  check_bound(id);
  PagePtr page = manager_.pages().fetch_page(id);
  check_belongs(*page, id);
  return page;
}

void ReadTxn::check_bound(PageId id) const {
  if (id >= slot().high_water_mark) throw StorageError(StorageError::PageOutOfBounds, id);
}

void ReadTxn::check_belongs(const Page& page, PageId id) const {
  if (page.page_id() != id || page.txn_id() > slot().txn_id)
    throw StorageError(StorageError::DatabaseCorrupted);
}

// Long values are read past the cache, so that they put out nothing that is used more.
void ReadTxn::read_overflow(OverflowRef chain, std::string& value) {
  if (budget != nullptr) budget->charge(chain.length);
  const auto load = [this](PageId id) {
    if (const PagePtr* own = find_own(id)) return *own;
    check_bound(id);
    PagePtr page = manager_.pages().open_page(id);
    check_belongs(*page, id);
    return page;
  };
  read_overflow_chain(chain, slot().merkle_scheme, load, cancel.get(), value);
}

// Trees.

TreeInfo ReadTxn::default_tree() {
  const TableRecord tree =
      view_ ? view_->default_tree : TableRecord{slot().root, slot().entry_count, slot().depth};
  return {tree.root, tree.depth, tree.entries, page(tree.root).txn_id()};
}

std::optional<TreeInfo> ReadTxn::find_tree(std::string_view name) {
  check();
  if (const auto known = trees_.find(name); known != trees_.end()) return known->second;
  const std::optional<TableRecord> table = find_table(name);
  if (!table) return std::nullopt;
  const TreeInfo tree{table->root, table->depth, table->entries, page(table->root).txn_id()};
  trees_.emplace(name, tree);
  return tree;
}

std::optional<TableRecord> ReadTxn::find_table(std::string_view name) {
  if (view_ != nullptr) {
    const auto changed = view_->tables.find(name);
    if (changed != view_->tables.end()) return changed->second;
  }
  std::optional<TableRecord> record = read_record(name);
  if (!record) return std::nullopt;

  // What the commit slot says of a table is newer than its record.
  const NamedTableEntry* const entry = slot().find_table(named_table_hash(name));
  if (entry == nullptr) return record;
  manager_.check_name_collision(name, cancel);
  return TableRecord{entry->root, entry->entry_count, entry->depth};
}

std::optional<TableRecord> ReadTxn::read_record(std::string_view name) {
  const bool shared = view_ == nullptr;  // the cache knows nothing of uncommitted changes
  if (shared)
    if (const auto known = snapshot_->table_names->find(name)) return known;
  if (catalog_root() == kNoPage) return std::nullopt;

  const Page& leaf = find_leaf(*this, catalog_root(), name, [](const Page&, size_t) {});
  const leaf_node::Place place = leaf_node::search(leaf, name);
  if (!place.found) return std::nullopt;
  const LeafCell cell = leaf_node::cell_at(leaf, place.slot);
  if (cell.type == ValueType::Tombstone) return std::nullopt;
  const TableRecord record = TableRecord::decode(cell.type == ValueType::Inline ? cell.value : "");
  if (shared) snapshot_->table_names->add(name, record);
  return record;
}

std::vector<std::string> ReadTxn::table_names() {
  std::vector<std::string> names;
  if (catalog_root() == kNoPage) return names;
  TreeWalk walk(catalog_root());
  while (!walk.done()) {
    check();
    const Page& leaf = page(walk.next());
    if (walk.enter(leaf)) continue;
    for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
      const LeafCell cell = leaf_node::cell_at(leaf, slot);
      if (cell.type != ValueType::Tombstone) names.emplace_back(cell.key);
    }
  }
  return names;
}

}  // namespace vorlane
