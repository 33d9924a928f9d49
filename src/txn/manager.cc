#include "txn/manager.h"

#include <algorithm>
#include <utility>

#include "base/storage_error.h"
#include "crypto/blake3.h"
#include "txn/commit/commit_io.h"
#include "txn/commit/file_header.h"
#include "txn/commit/slot_choice.h"
#include "txn/pending_free/update.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

constexpr TxnId kFirstTxnId = 1;

// The default tree of a new database: one empty leaf, whose hash is that of nothing.
PagePtr make_first_page() {
  PagePtr leaf = Page::make(0, PageType::Leaf, kFirstTxnId);
  Page& page = page_make_mut(leaf);
  page.set_merkle_hash(Blake3().finish<sizeof(MerkleHash)>());
  page.update_checksum();
  return leaf;
}

void write_page(PageIo& io, const PageCipher& cipher, const Page& page) {
  std::array<char, kSealedPageSize> sealed;
  cipher.encrypt_page(page.page_id(), page.body(), sealed);
  const uint64_t offset = page_offset(page.page_id());
  ensure_file_len(io, offset);
  io.write_at(offset, {sealed.data(), sealed.size()});
}

}  // namespace

TxnId WriterState::take_txn_id() {
  if (next_txn_id >= kEndOfTxnIds) throw StorageError(StorageError::TxnIdExhausted);
  return next_txn_id++;
}

TxnManager::TxnManager(std::unique_ptr<PageIo> io, const StorageKeys& keys, const StorageOptions& options,
                       CommitSlot slot, size_t active_slot)
    : io_(std::move(io)),
      keys_(keys),
      options_(options),
      cipher_(keys.page_key, keys.mac_key, keys.key_binding),
      pages_(*io_, cipher_, options.cache_size),
      snapshots_({slot, 0, std::make_shared<TableNameCache>()}),
      v1_required_(options.v1_required) {
  writer_.next_txn_id = slot.txn_id + 1;
  writer_.active_slot = active_slot;
  writer_.file_size = io_->file_size();
}

std::unique_ptr<TxnManager> TxnManager::open(std::unique_ptr<PageIo> io, const StorageKeys& keys,
                                             const StorageOptions& options) {
  const FileHeader header = FileHeader::read(*io);
  const SlotChoice choice(header, keys.mac_key, options.v1_required);
  if (header.active_slot_byte > FileHeader::kActiveSlot)  // marked, or damaged
    choice.undo_interrupted_commit(*io);
  else if (options.sync_mode == SyncMode::Full)
    io->sync();  // a process that was killed may have left a commit that a power cut would take back

  std::unique_ptr<TxnManager> manager(
      new TxnManager(std::move(io), keys, options, choice.slot(), choice.place()));
  manager->fell_back_ = choice.lost_last_commit();
  manager->upgrade_header_flag();
  return manager;
}

std::unique_ptr<TxnManager> TxnManager::create(std::unique_ptr<PageIo> io, const StorageKeys& keys,
                                               const StorageOptions& options, uint64_t file_id,
                                               const Digest32& key_check) {
  const PagePtr first_page = make_first_page();
  CommitSlot slot;
  slot.key_binding = keys.key_binding;
  slot.key_check = key_check;
  slot.seal(keys.mac_key);

  FileHeader header;
  header.format_flags = FileHeader::kV1Required;
  header.file_id = file_id;
  header.slots = {slot, slot};  // neither has a tree yet
  io->write_at(0, header.encode());
  write_page(*io, PageCipher(keys.page_key, keys.mac_key, keys.key_binding), *first_page);

  slot.txn_id = kFirstTxnId;
  slot.depth = 1;
  slot.total_pages = slot.high_water_mark = 1;
  slot.merkle_root = first_page->merkle_hash();
  slot.seal(keys.mac_key);
  io->write_at(FileHeader::slot_place(0), slot.encode());
  io->sync();

  std::unique_ptr<TxnManager> manager(new TxnManager(std::move(io), keys, options, std::move(slot), 0));
  manager->v1_required_ = true;
  return manager;
}

std::unique_ptr<ReadTxn> TxnManager::begin_read(ReadMemory memory) {
  check_process();
  return std::make_unique<ReadTxn>(*this, snapshots_.pin(), std::move(memory));
}

std::unique_ptr<ReadTxn> TxnManager::begin_read_of(std::shared_ptr<const WriteView> view) {
  check_process();
  return std::make_unique<ReadTxn>(*this, snapshots_.pin(), std::move(view));
}

void TxnManager::check_name_collision(std::string_view name, const std::shared_ptr<CancelFlag>& cancel) {
  check_process();
  std::call_once(collisions_found_, [&] {
    const std::unique_ptr<ReadTxn> txn = begin_read();
    txn->limits.cancel = cancel;
    collisions_.emplace(txn->table_names());
  });
  collisions_->check(name);
}

bool TxnManager::upgrade_header_flag() {
  writer_.header.clear();  // it may change, also when this fails
  const bool required = require_v1_slots(*io_, keys_.mac_key);
  if (required) v1_required_ = true;
  return required;
}

void TxnManager::check_slot_seals() {
  for (const CommitSlot& slot : FileHeader::read(*io_).slots)
    if (!slot.is_authenticated(keys_.mac_key)) throw StorageError(StorageError::DatabaseCorrupted);
  v1_required_ = true;
}

// What a flush fails to write, the next one takes for written. Another commit may have met that since. So the
// header, which says what is in force, is written once more: its first byte never changes.
void TxnManager::flush_commits() {
  if (options_.sync_mode != SyncMode::Normal) return;
  const std::lock_guard lock(writer_.flushing);
  try {
    char first;
    io_->read_at(0, {&first, 1});
    io_->write_at(0, {&first, 1});
    io_->sync();
  } catch (...) {
    writer_.reopen_required = true;  // what is gone now may be pages of a transaction that goes on
    throw;
  }
}

std::optional<WriterLock> TxnManager::try_lock_writer() {
  check_process();
  if (writer_active_.exchange(true, std::memory_order_acquire)) return std::nullopt;
  return WriterLock(*this);
}

WriterLock TxnManager::lock_writer() {
  std::optional<WriterLock> lock = try_lock_writer();
  if (!lock) throw StorageError(StorageError::WriteTransactionActive);
  return std::move(*lock);
}

void TxnManager::load_free_pages(WriterLock& lock, const CommitSlot& base) {
  lock->pending_free = CommittedPendingFree::load(base, [this](PageId id) { return pages_.load_page(id); });
  lock->free_pages =
      lock->pending_free->list_reusable(lock.oldest_reader().value_or(PendingFreeUpdate::kNoReader));
}

WriteStart TxnManager::start_write(WriterLock lock) {
  const CommitSlot& base = snapshots_.current().slot;
  check_undisturbed(*this, *lock, base);
  if (!lock->pending_free || !lock->pending_free->describes(base)) load_free_pages(lock, base);
  digests_.grow(base.high_water_mark);
  const TxnId txn_id = lock->take_txn_id();
  PageAllocator allocator(lock->free_pages, base.high_water_mark);
  return {std::move(lock), txn_id, base, std::move(allocator)};
}

std::unique_ptr<WriteTxn> TxnManager::begin_write() {
  return std::make_unique<WriteTxn>(*this, start_write(lock_writer()));
}

std::unique_ptr<WriteTxn> TxnManager::begin_write_at(uint64_t generation) {
  WriterLock lock = lock_writer();
  if (generation != generation_) return nullptr;
  return std::make_unique<WriteTxn>(*this, start_write(std::move(lock)));
}

std::unique_ptr<WriteTxn> TxnManager::try_begin_write() {
  std::optional<WriterLock> lock = try_lock_writer();
  if (!lock) return nullptr;
  return std::make_unique<WriteTxn>(*this, start_write(std::move(*lock)));
}

// The holder of the writer lock.

WriterLock::~WriterLock() {
  if (manager_ != nullptr) manager_->writer_active_.store(false, std::memory_order_release);
}

WriterState& WriterLock::operator*() const noexcept { return manager_->writer_; }

std::optional<TxnId> WriterLock::oldest_reader() const noexcept {
  return manager_->snapshots_.oldest_pinned();
}

MerkleHash WriterLock::page_digest(PageId id) const {
  if (const auto known = manager_->digests_.find(id)) return *known;
  PagePtr page = manager_->pages_.find_page(id);
  if (!page) page = manager_->pages_.open_page(id);
  manager_->digests_.put(id, page->merkle_hash());
  return page->merkle_hash();
}

void WriterLock::note_written_ahead(std::span<const PagePtr> written) {
  for (const PagePtr& page : written) {
    const PageId id = page->page_id();
    manager_->pages_.forget({&id, 1});
    manager_->digests_.grow(id + 1);
    manager_->digests_.put(id, page->merkle_hash());
  }
}

Snapshot WriterLock::prepare(CommitSlot slot) {
  const Snapshot& replaced = manager_->snapshots_.current();
  const bool same_directory = slot.catalog_root == replaced.slot.catalog_root;
  manager_->snapshots_.reserve();
  manager_->digests_.grow(slot.high_water_mark);
  return {std::move(slot), replaced.generation + 1,
          same_directory ? replaced.table_names : std::make_shared<TableNameCache>()};
}

void WriterLock::publish(Snapshot next, std::span<const PageId> freed,
                         std::span<const PagePtr> written) noexcept {
  // The cache must have them before anybody sees the new state: some have numbers that older pages had.
  manager_->pages_.forget(freed);
  manager_->pages_.keep(written);
  for (const PagePtr& page : written) manager_->digests_.put(page->page_id(), page->merkle_hash());
  const uint64_t generation = next.generation;
  manager_->snapshots_.publish(std::move(next));
  manager_->generation_ = generation;
}

}  // namespace vorlane
