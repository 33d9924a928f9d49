#include "txn/write_txn.h"

#include <algorithm>
#include <utility>

#include "base/utf8.h"
#include "txn/commit/commit.h"
#include "txn/tree/free_tree.h"
#include "txn/tree/overflow_chain.h"

namespace vorlane {

WriteTxn::WriteTxn(TxnManager& manager, WriteStart start)
    : manager_(manager),
      start_(std::move(start)),
      committed_(manager.pages(), start_.base),
      pages_(
          start_.txn_id, std::move(start_.allocator), [this](PageId id) { return load(id); },
          [this](PageId id) { return spilled_.give_up(id); }),
      spilled_(manager, start_, pages_),
      tables_(manager, start_.base) {}

uint64_t commit(std::unique_ptr<WriteTxn> txn) { return txn->commit(); }

uint64_t WriteTxn::commit() {
  check();
  CommitRequest request = tables_.describe(pages_);
  request.force = force_commit_;
  spilled_.leave_to_commit();
  return vorlane::commit(manager_, start_, pages_, request);
}

void WriteTxn::check() const {
  manager_.check_process();
  if (failure_) throw StorageError(*failure_);
  limits.poll();
}

void WriteTxn::poison(const std::exception_ptr& failure) noexcept {
  if (failure_) return;
  failure_ = StorageError::TransactionFailed;
  try {
    std::rethrow_exception(failure);
  } catch (const StorageError& error) {
    if (error.kind() == StorageError::TxnIdExhausted) failure_ = error.kind();
  } catch (...) {
  }
}

void WriteTxn::spill_beyond(size_t most_pages) {
  const size_t kept = pages_.table().size();
  if (kept <= most_pages || kept - most_pages <= spilled_.waiting()) return;
  check();
  rearrange([&] {
    tables_.forget_paths();  // a leaf that changes must bring back the branches above it
    spilled_.spill();
  });
}

// Reads.

// A large transaction reads most pages to replace them, and leaves the cache to others.
PagePtr WriteTxn::load(PageId id) {
  if (PagePtr spilled = spilled_.load(id)) return spilled;
  const bool is_large = pages_.table().size() > kept_pages() / 8;
  return is_large ? committed_.fetch_once(id) : committed_.fetch_page(id);
}

PagePtr WriteTxn::find_own(PageId id) const {
  const PagePtr* const held = pages_.find(id);
  return held != nullptr ? *held : spilled_.load(id);
}

std::optional<TreeInfo> WriteTxn::find_tree(std::string_view name) {
  const OpenTable* const table = find_table(name);
  if (table == nullptr) return std::nullopt;
  const TableState& tree = table->tree;
  return TreeInfo{tree.root, tree.depth, tree.entry_count, page(tree.root).txn_id()};
}

void WriteTxn::scan_pages(std::span<const PageId> ids, std::vector<PagePtr>& pages) {
  if (PagePtr own = find_own(ids.front())) return pages.push_back(std::move(own));
  committed_.scan_pages(ids, [this](PageId id) { return pages_.find(id); }, pages);
}

void WriteTxn::extend_overflow(OverflowRef chain, std::string& value, const IsEnough& is_enough) {
  if (limits.budget != nullptr && value.empty()) limits.budget->charge(chain.length);
  const auto load = [&](PageId id) {
    if (PagePtr own = find_own(id)) return own;
    return stays_in_cache(chain) ? committed_.fetch_page(id) : committed_.open_page(id);
  };
  read_overflow_chain(chain, start_.base.merkle_scheme, load, limits, value, is_enough);
}

void WriteTxn::copy_excerpts(std::span<PageId> first_pages, std::string& excerpts,
                             std::vector<size_t>& ends) {
  std::ranges::replace_if(first_pages, [this](PageId id) { return is_own(id); }, 0);
  manager_.pages().copy_excerpts(first_pages, excerpts, ends);
}

void WriteTxn::keep_excerpt(PageId first_page, std::string_view excerpt) {
  if (!is_own(first_page)) manager_.pages().keep_excerpt(first_page, excerpt);
}

std::unique_ptr<ReadTxn> WriteTxn::reader() {
  check();
  std::unique_ptr<ReadTxn> reader = manager_.begin_read_of(make_view());
  reader->limits = limits;
  return reader;
}

std::shared_ptr<const WriteView> WriteTxn::make_view() {
  auto view = std::make_shared<WriteView>();
  view->pages = pages_.table();
  view->spilled_pages = spilled_.view();
  for (const OpenTable* table : tables_.all())
    view->tables[table->name] = table->exists() ? std::optional(table->record()) : std::nullopt;
  view->default_tree = default_table().record();
  return view;
}

// Tables.

OpenTable* WriteTxn::find_table(std::string_view name) {
  check();
  OpenTable& table = tables_.at(name, limits.cancel);
  return table.exists() ? &table : nullptr;
}

OpenTable& WriteTxn::open_table(std::string_view name) {
  OpenTable* const table = find_table(name);
  if (table == nullptr) throw StorageError(StorageError::TableNotFound, to_utf8_lossy(name));
  return *table;
}

OpenTable& WriteTxn::create_table(std::string_view name) {
  check();
  check_key_size(name);
  OpenTable& table = tables_.at(name, limits.cancel);
  tables_.check_is_free(table, nullptr);
  change([&] { table.tree = {.root = add_empty_tree()}; });
  ++table.changes;
  return table;
}

void WriteTxn::drop_table(std::string_view name) { drop(open_table(name), free_tree); }

void WriteTxn::drop_damaged_table(std::string_view name) { drop(open_table(name), free_damaged_tree); }

void WriteTxn::drop(OpenTable& table, void (*free_pages)(WritePages&, PageId, const CancelFlag*)) {
  change([&] {
    free_pages(pages_, table.tree.root, limits.cancel.get());
    table.tree = {};
  });
  table.verified_key.reset();
  ++table.changes;
}

void WriteTxn::rename_table(std::string_view name, std::string_view new_name) {
  OpenTable& table = open_table(name);
  check_key_size(new_name);
  OpenTable& renamed = tables_.at(new_name, limits.cancel);
  tables_.check_is_free(renamed, &table);
  change([&] { renamed.tree = std::exchange(table.tree, {}); });
  ++renamed.changes;
  table.verified_key.reset();
  ++table.changes;
}

uint64_t WriteTxn::clear_table(OpenTable& table) {
  check();
  const uint64_t entries = table.tree.entry_count;
  change([&] {
    free_tree(pages_, table.tree.root, limits.cancel.get());
    table.tree = {.root = add_empty_tree()};
  });
  table.verified_key.reset();
  ++table.changes;
  return entries;
}

void WriteTxn::force_rewrite(const std::vector<std::string>& names) {
  std::vector<OpenTable*> tables;
  for (const std::string& name : names) tables.push_back(&open_table(name));
  for (OpenTable* table : tables) table->rewrite = true;
  force_commit_ = true;
  ++mutation_count_;
}

// Savepoints.

WriteTxn::Savepoint WriteTxn::set_savepoint() {
  const TxnId next = start_.lock->take_txn_id();
  Savepoint savepoint;
  savepoint.tables = tables_.mark();
  savepoint.companions = companions.mark();
  savepoint.mutation_count = mutation_count_;
  savepoint.failure = failure_;
  savepoint.pages = pages_.set_savepoint(next);
  return savepoint;
}

void WriteTxn::release(const Savepoint& savepoint) {
  rearrange([&] { pages_.release(savepoint.pages); });
}

void WriteTxn::roll_back_to(const Savepoint& savepoint) {
  change([&] {
    const std::vector<PageId> undone = pages_.roll_back(savepoint.pages, start_.lock->take_txn_id());
    spilled_.abandon(undone, pages_.allocator().high_water_mark());
  });
  tables_.roll_back(savepoint.tables);
  companions.roll_back(savepoint.companions);
  mutation_count_ = savepoint.mutation_count;
  failure_ = savepoint.failure;
}

}  // namespace vorlane
