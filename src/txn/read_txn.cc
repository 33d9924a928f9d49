#include "txn/read_txn.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/eager.h"
#include "base/storage_error.h"
#include "page/leaf_node.h"
#include "txn/manager.h"
#include "txn/spilled_pages.h"
#include "txn/tree/find_leaf.h"
#include "txn/tree/overflow_chain.h"
#include "txn/tree/tree_walk.h"

namespace vorlane {
namespace {

constexpr size_t kMostKeptPages = unless_eager(256, 4);

// 0 when the root is damaged: that must not stop who only wants to drop the table. All others read it again.
TxnId txn_id_of_root(ReadTxn& txn, PageId root) {
  try {
    return txn.page(root).txn_id();
  } catch (const StorageError& error) {
    if (error.kind() != StorageError::PageTampered && error.kind() != StorageError::ChecksumMismatch) throw;
    return 0;
  }
}

}  // namespace

ReadTxn::ReadTxn(TxnManager& manager, Snapshots::Pin snapshot, ReadMemory memory)
    : manager_(manager), snapshot_(std::move(snapshot)), committed_(manager.pages(), slot()) {
  if (memory.generation != generation()) return;
  pages_ = std::move(memory.branches);
  trees_ = std::move(memory.trees);
}

ReadTxn::ReadTxn(TxnManager& manager, Snapshots::Pin snapshot, std::shared_ptr<const WriteView> view)
    : manager_(manager),
      snapshot_(std::move(snapshot)),
      committed_(manager.pages(), slot()),
      view_(std::move(view)) {}

ReadMemory ReadTxn::take_memory() {
  if (view_ != nullptr) return {};
  if (pages_.size() > kMostKeptPages) pages_ = {};
  for (auto page = pages_.begin(); page != pages_.end();)
    page = page->second->page_type() == PageType::Branch ? std::next(page) : pages_.erase(page);
  return {generation(), std::move(pages_), std::move(trees_)};
}

std::unique_ptr<ReadTxn> ReadTxn::reader() {
  auto txn = std::make_unique<ReadTxn>(manager_, snapshot_, view_);
  txn->limits = limits;
  return txn;
}

void ReadTxn::check() const {
  manager_.check_process();
  limits.poll();
}

// Pages.

const PagePtr* ReadTxn::find_own(PageId id) const noexcept {
  if (const auto page = pages_.find(id); page != pages_.end()) return &page->second;
  return view_ != nullptr ? view_->pages.find(id) : nullptr;
}

PagePtr ReadTxn::load_spilled(PageId id) const {
  return view_ != nullptr && view_->spilled_pages != nullptr ? view_->spilled_pages->load(id) : PagePtr();
}

const Page& ReadTxn::page(PageId id) {
  if (const PagePtr* own = find_own(id)) return **own;
  PagePtr page = load_spilled(id);
  if (!page) page = committed_.fetch_page(id);
  return *pages_.emplace(id, std::move(page)).first->second;
}

void ReadTxn::scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) {
  if (view_ != nullptr && find_own(ids.front()) == nullptr)
    if (PagePtr spilled = load_spilled(ids.front())) return pages.push_back(std::move(spilled));
  committed_.scan_pages(ids, [this](PageId id) { return find_own(id); }, pages);
}

PagePtr ReadTxn::load_checked_page(PageId id) {
  check();
  return committed_.load_page(id);
}

void ReadTxn::extend_overflow(OverflowRef chain, std::string& value, const IsEnough& is_enough) {
  if (limits.budget != nullptr && value.empty()) limits.budget->charge(chain.length);
  const auto load = [&](PageId id) {
    if (const PagePtr* own = find_own(id)) return *own;
    if (PagePtr spilled = load_spilled(id)) return spilled;
    const bool is_kept = stays_in_cache(chain) && !limits.spares_cache;
    return is_kept ? committed_.fetch_page(id) : committed_.open_page(id);
  };
  read_overflow_chain(chain, slot().merkle_scheme, load, limits, value, is_enough);
}

bool ReadTxn::is_uncommitted(PageId id) const {
  if (view_ == nullptr) return false;
  return view_->pages.contains(id) || (view_->spilled_pages != nullptr && view_->spilled_pages->contains(id));
}

void ReadTxn::copy_excerpts(std::span<PageId> first_pages, std::string& excerpts, std::vector<size_t>& ends) {
  if (view_ != nullptr)
    std::ranges::replace_if(first_pages, [this](PageId id) { return is_uncommitted(id); }, 0);
  manager_.pages().copy_excerpts(first_pages, excerpts, ends);
}

void ReadTxn::keep_excerpt(PageId first_page, std::string_view excerpt) {
  if (!is_uncommitted(first_page)) manager_.pages().keep_excerpt(first_page, excerpt);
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
  const TreeInfo tree{table->root, table->depth, table->entries, txn_id_of_root(*this, table->root)};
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
  manager_.check_name_collision(name, limits.cancel);
  return TableRecord{entry->root, entry->entry_count, entry->depth};
}

std::optional<TableRecord> ReadTxn::read_record(std::string_view name) {
  if (const auto known = snapshot_->table_names->find(name)) return known;
  if (slot().catalog_root == kNoPage) return std::nullopt;

  const Page& leaf = find_leaf(*this, slot().catalog_root, name, [](const Page&, size_t) {});
  const leaf_node::Place place = leaf_node::search(leaf, name);
  if (!place.found) return std::nullopt;
  const LeafCell cell = leaf_node::cell_at(leaf, place.slot);
  if (cell.type == ValueType::Tombstone) return std::nullopt;
  const TableRecord record = TableRecord::decode(cell.type == ValueType::Inline ? cell.value : "");
  snapshot_->table_names->add(name, record);
  return record;
}

std::vector<std::string> ReadTxn::table_names() {
  std::set<std::string> names;
  if (slot().catalog_root != kNoPage) {
    TreeWalk walk(slot().catalog_root);
    while (!walk.done()) {
      check();
      const Page& leaf = page(walk.next());
      if (walk.enter(leaf)) continue;
      for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
        const LeafCell cell = leaf_node::cell_at(leaf, slot);
        if (cell.type != ValueType::Tombstone) names.emplace_hint(names.end(), cell.key);
      }
    }
  }
  if (view_ != nullptr) {
    for (const auto& [name, table] : view_->tables) {
      if (table)
        names.insert(name);
      else
        names.erase(name);
    }
  }
  return {names.begin(), names.end()};
}

}  // namespace vorlane
