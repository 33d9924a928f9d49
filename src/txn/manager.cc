#include "txn/manager.h"

#include <algorithm>
#include <utility>

#include "base/storage_error.h"
#include "crypto/blake3.h"
#include "txn/commit/file_header.h"
#include "txn/pending_free/update.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

constexpr TxnId kEndOfTxnIds = TxnId{1} << 63;
constexpr TxnId kFirstTxnId = 1;

bool is_authenticated(const CommitSlot& slot, const Key32& mac_key) {
  return slot.format == SlotFormat::V1 && slot.checksum_ok() && slot.verify_mac(mac_key);
}

bool is_valid(const CommitSlot& slot, const Key32& mac_key, bool v1_required) {
  if (v1_required) return is_authenticated(slot, mac_key);
  return slot.checksum_ok() && slot.verify_mac(mac_key);
}

// The place of the slot in force: the one that the header names, else the other. A slot that is newer but not
// named belongs to a commit that was not finished.
size_t choose_slot(const FileHeader& header, const Key32& mac_key, bool v1_required) {
  for (const CommitSlot& slot : header.slots)
    if (v1_required && slot.format == SlotFormat::Legacy && slot.checksum_ok())
      throw StorageError(StorageError::SlotDowngradeDetected);
  const size_t named = header.active_slot_byte & FileHeader::kActiveSlot;
  if (is_valid(header.slots[named], mac_key, v1_required)) return named;
  if (is_valid(header.slots[1 - named], mac_key, v1_required)) return 1 - named;
  throw StorageError(StorageError::DatabaseCorrupted);
}

// Whether the last commit is not the one in force, though nothing interrupted it. Its slot is damaged, or the
// byte that names it.
bool lost_last_commit(const FileHeader& header, size_t chosen, const Key32& mac_key, bool v1_required) {
  if (chosen != (header.active_slot_byte & FileHeader::kActiveSlot)) return true;
  if (header.active_slot_byte & FileHeader::kCommitInProgress) return false;
  const CommitSlot& other = header.slots[1 - chosen];
  return other.txn_id > header.slots[chosen].txn_id && is_valid(other, mac_key, v1_required);
}

void check_slot(const CommitSlot& slot) {
  if (slot.txn_id >= kEndOfTxnIds) throw StorageError(StorageError::DatabaseCorrupted);
  if (slot.high_water_mark == 0) return;
  if (slot.root >= slot.high_water_mark) throw StorageError(StorageError::PageOutOfBounds, slot.root);
  if (slot.pending_free_head != kNoPage && slot.pending_free_head >= slot.high_water_mark)
    throw StorageError(StorageError::PageOutOfBounds, slot.pending_free_head);
}

void write_active_slot_byte(PageIo& io, size_t slot) {
  const char byte = static_cast<char>(slot);
  io.write_at(FileHeader::kActiveSlotPlace, {&byte, 1});
}

// Ends the commit that was interrupted. What it wrote as a slot must not come into force should the chosen
// slot ever be damaged, for its pages may be used otherwise by then.
void undo_interrupted_commit(PageIo& io, const FileHeader& header, size_t chosen, const Key32& mac_key,
                             bool v1_required) {
  const CommitSlot& other = header.slots[1 - chosen];
  if (is_valid(other, mac_key, v1_required) && other.txn_id > header.slots[chosen].txn_id)
    io.write_at(FileHeader::slot_place(1 - chosen), header.slots[chosen].encode());
  write_active_slot_byte(io, chosen);
  io.sync();
}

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
  const bool v1_required = options.v1_required || (header.format_flags & FileHeader::kV1Required) != 0;
  const size_t chosen = choose_slot(header, keys.mac_key, v1_required);
  check_slot(header.slots[chosen]);
  if (header.active_slot_byte & FileHeader::kCommitInProgress)
    undo_interrupted_commit(*io, header, chosen, keys.mac_key, v1_required);
  else if (options.sync_mode == SyncMode::Full)
    io->sync();  // a process that was killed may have left a commit that a power cut would take back

  std::unique_ptr<TxnManager> manager(
      new TxnManager(std::move(io), keys, options, header.slots[chosen], chosen));
  manager->fell_back_ = lost_last_commit(header, chosen, keys.mac_key, v1_required);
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
  const bool required = require_v1_slots(*io_, keys_.mac_key);
  if (required) v1_required_ = true;
  return required;
}

void TxnManager::check_slot_seals() {
  for (const CommitSlot& slot : FileHeader::read(*io_).slots)
    if (!is_authenticated(slot, keys_.mac_key)) throw StorageError(StorageError::DatabaseCorrupted);
  v1_required_ = true;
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
  if (lock->reopen_required) throw StorageError(StorageError::ReopenRequired);
  const CommitSlot& base = snapshots_.current().slot;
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
