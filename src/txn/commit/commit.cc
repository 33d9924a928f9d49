#include "txn/commit/commit.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <utility>

#include "base/eager.h"
#include "base/storage_error.h"
#include "txn/commit/commit_io.h"
#include "txn/commit/merkle.h"
#include "txn/pending_free/update.h"

namespace vorlane {
namespace {

bool keeps_hashes(const TxnManager& manager, const CommitSlot& base) noexcept {
  return manager.options().sync_mode != SyncMode::Off && base.merkle_scheme == MerkleScheme::Blake3;
}

// Nobody keeps the hashes up to date, and a wrong one is worse than none.
void clear_hashes(PageTable& pages, std::span<const PageId> written) {
  for (const PageId id : written) {
    const PageType type = (*pages.find(id))->page_type();
    if (type == PageType::Branch || type == PageType::Leaf) page_make_mut(pages.edit(id)).set_merkle_hash({});
  }
}

// Each page is taken for a root: a rollback to a savepoint brings back branches that no tree reaches now.
void renew_all_hashes(const WriteStart& start, PageTable& pages, std::span<const PageId> written) {
  const merkle::StoredHash stored = [&](PageId id) { return start.lock.page_digest(id); };
  merkle::renew_leaf_hashes(pages, written, stored);
  for (const PageId id : written) merkle::renew_tree_hash(pages, id, start.txn_id, stored);
}

// One commit on its way. Members are made in the order in which they are needed.
class Commit {
 public:
  Commit(TxnManager& manager, WriteStart& start, WritePages& pages, const CommitRequest& request)
      : manager_(manager),
        start_(start),
        writer_(*start.lock),
        base_(start.base),
        pages_(pages),
        request_(request) {}

  uint64_t run();

 private:
  bool changes_anything() const;
  CommitSlot make_slot() const;
  void add_chain_pages(PendingFreeUpdate& free_pages);
  MerkleHash renew_hashes(const std::vector<PageId>& written);
  std::vector<PagePtr> take_out(const std::vector<PageId>& written);

  PageTable& page_table() const noexcept { return pages_.table(); }

  TxnManager& manager_;
  WriteStart& start_;
  WriterState& writer_;
  const CommitSlot& base_;
  WritePages& pages_;
  const CommitRequest& request_;
};

uint64_t Commit::run() {
  pages_.allocator().free_returned();
  if (!changes_anything()) return manager_.generation();
  // Of two threads that flush at once only one hears of a failure.
  const std::lock_guard lock(writer_.flushing);
  check_undisturbed(manager_, writer_, base_);
  CommitSlot slot = make_slot();

  const std::optional<TxnId> oldest_reader = start_.lock.oldest_reader();
  PendingFreeUpdate free_pages(*writer_.pending_free, pages_.allocator(), slot.txn_id,
                               oldest_reader.value_or(PendingFreeUpdate::kNoReader));
  add_chain_pages(free_pages);
  slot.pending_free_head = free_pages.head();
  slot.total_pages = slot.high_water_mark = pages_.allocator().high_water_mark();

  const std::vector<PageId> written = pages_.written_since(start_.txn_id);
  if (keeps_hashes(manager_, base_))
    slot.merkle_root = renew_hashes(written);
  else
    clear_hashes(page_table(), written);
  slot.seal(manager_.keys().mac_key);

  std::vector<PagePtr> pages = take_out(written);
  Snapshot next = start_.lock.prepare(slot);
  mark_commit_in_progress(manager_, writer_);
  write_pages(manager_, start_, pages);
  switch_slot(manager_, start_, slot, free_pages.released());

  // From here on nothing can fail.
  free_pages.apply();
  writer_.free_pages = std::move(pages_.allocator().recycled());
  writer_.active_slot = 1 - writer_.active_slot;
  const uint64_t generation = next.generation;
  const std::vector<PageId>& freed = pages_.allocator().freed();
  start_.lock.publish(std::move(next), oldest_reader ? std::span<const PageId>() : freed, pages);
  return generation;
}

bool Commit::changes_anything() const {
  const TableState& tree = request_.default_tree;
  return request_.force || !pages_.allocator().freed().empty() || tree.root != base_.root ||
         tree.depth != base_.depth || tree.entry_count != base_.entry_count ||
         request_.catalog_root != base_.catalog_root || !pages_.written_since(start_.txn_id).empty();
}

// All of the new slot that does not depend on the free pages and the hashes.
CommitSlot Commit::make_slot() const {
  CommitSlot slot = base_;
  slot.txn_id = pages_.current_txn_id();
  slot.root = request_.default_tree.root;
  slot.depth = request_.default_tree.depth;
  slot.entry_count = request_.default_tree.entry_count;
  slot.catalog_root = request_.catalog_root;
  slot.merkle_root = {};
  slot.named_tables = list_slot_tables(base_, request_.tables, request_.gone_tables);

  // A slot that cannot list all that it must would lose tables, and a legacy slot is one that anybody can
  // forge.
  const size_t room = manager_.v1_required() ? CommitSlot::kMaxTables : CommitSlot::kMaxLegacyTables;
  if (slot.named_tables.size() > room) throw StorageError(StorageError::LegacySlotWriteOnV1File);
  return slot;
}

void Commit::add_chain_pages(PendingFreeUpdate& free_pages) {
  for (const PageId id : pages_.allocator().freed()) {
    page_table().take(id);
    start_.written.forget(id);  // where a spill has failed, the file may lack it
  }
  for (PagePtr& page : free_pages.take_new_pages()) {
    const PageId id = page->page_id();
    if (page_table().add(id, std::move(page)) == nullptr) throw StorageError(StorageError::DatabaseCorrupted);
  }
}

// Gives the hash of the default tree.
MerkleHash Commit::renew_hashes(const std::vector<PageId>& written) {
  const merkle::StoredHash stored = [this](PageId id) { return start_.lock.page_digest(id); };
  const auto renew = [&](PageId root) {
    return merkle::renew_tree_hash(page_table(), root, start_.txn_id, stored);
  };

  merkle::renew_leaf_hashes(page_table(), written, stored);
  for (const TouchedTable& table : request_.tables)
    if (table.change != TouchedTable::None) renew(table.entry.root);
  if (request_.catalog_root != base_.catalog_root && request_.catalog_root != kNoPage)
    renew(request_.catalog_root);
  return renew(request_.default_tree.root);
}

// The table must not hold them any longer: they would be copied before they are changed.
std::vector<PagePtr> Commit::take_out(const std::vector<PageId>& written) {
  std::vector<PagePtr> pages;
  pages.reserve(written.size());
  for (const PageId id : written) pages.push_back(page_table().take(id));
  return pages;
}

}  // namespace

uint64_t commit(TxnManager& manager, WriteStart& start, WritePages& pages, const CommitRequest& request) {
  return Commit(manager, start, pages, request).run();
}

void renew_hashes_ahead(const TxnManager& manager, const WriteStart& start, PageTable& pages,
                        std::span<const PageId> written) {
  if (keeps_hashes(manager, start.base))
    renew_all_hashes(start, pages, written);
  else
    clear_hashes(pages, written);
}

void write_ahead(TxnManager& manager, WriteStart& start, const PageTable& pages,
                 std::span<const PageId> ids) {
  if (ids.empty()) return;
  check_undisturbed(manager, *start.lock, start.base);

  // The table keeps its pages in case this fails, so they are sealed as copies, a part at a time.
  constexpr size_t kPart = unless_eager(256, 4);
  std::vector<PagePtr> part;
  for (size_t begin = 0; begin < ids.size(); begin += kPart) {
    part.clear();
    for (const PageId id : ids.subspan(begin, std::min(kPart, ids.size() - begin)))
      part.push_back(*pages.find(id));
    write_pages(manager, start, part);
    start.lock.note_written_ahead(part);
  }
}

}  // namespace vorlane
