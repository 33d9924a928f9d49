#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/cancel.h"
#include "base/eager.h"
#include "base/fork_guard.h"
#include "base/secret.h"
#include "buffer/allocator.h"
#include "buffer/digest_cache.h"
#include "buffer/page_pool.h"
#include "crypto/page_cipher.h"
#include "io/page_io.h"
#include "txn/commit/written_pages.h"
#include "txn/pending_free/committed.h"
#include "txn/read_txn.h"
#include "txn/snapshots.h"
#include "txn/table_names.h"

namespace vorlane {

// What a commit waits for.
enum class SyncMode : uint8_t {
  Full,    // it is on stable storage
  Normal,  // its pages are; the commit itself may be undone by a power cut
  Off,     // nothing: a power cut may destroy the database
};

struct StorageKeys {
  Key32 page_key;
  Key32 mac_key;  // of pages and commit slots
  uint32_t key_binding = 1;
};

struct StorageOptions {
  size_t cache_size = 256;                       // pages
  size_t kept_pages = unless_eager(32'768, 64);  // by a write transaction; beyond that they go to the file
  SyncMode sync_mode = SyncMode::Full;
  bool secure_delete = false;  // leave nothing in the file of what is deleted
  bool v1_required = false;    // refuse commit slots without a tag, whatever the file says of itself
};

// What one writer leaves to the next. It belongs to whoever holds the writer lock, and nothing else guards
// it. A commit changes it together with the snapshot, once the new state is in the file: a commit that fails
// changes nothing here but what is known of the header, and `reopen_required`.
struct WriterState {
  TxnId next_txn_id = 0;
  size_t active_slot = 0;  // the place in the file header of the slot in force
  uint64_t file_size = 0;
  FreeList free_pages;                               // that no snapshot reaches, as far as they are known
  std::optional<CommittedPendingFree> pending_free;  // known since the first writer after the opening
  std::atomic<bool> reopen_required = false;  // whether a commit is durable is not known: no more writes
  std::mutex flushing;                        // a commit and `flush_commits` take turns
  std::string commit_buffer;                  // sealed pages on their way to the file
  std::string header;                         // as the last writer left it in the file; empty: not known
  struct {
    size_t place = 0, size = 0;
  } header_in_doubt;  // the part of it to which the last write has failed

  // Ids are never used twice, whether their transaction commits or not.
  TxnId take_txn_id();
};

class TxnManager;

// The right to write, to check or to copy the database, and all that only its holder may do. One at a time
// has it.
class WriterLock {
 public:
  WriterLock(WriterLock&& other) noexcept : manager_(std::exchange(other.manager_, nullptr)) {}
  WriterLock& operator=(WriterLock&&) = delete;
  ~WriterLock();

  WriterState& operator*() const noexcept;
  WriterState* operator->() const noexcept { return &**this; }

  std::optional<TxnId> oldest_reader() const noexcept;

  // The Merkle hash that a page in the file holds. Any thread may ask on the holder's behalf.
  MerkleHash page_digest(PageId id) const;

  // For pages that were written ahead of their commit: the caches forget what had their numbers before.
  void note_written_ahead(std::span<const PagePtr> written);

  // The state that a sealed slot describes, with everything that publish() needs: it cannot fail any more.
  Snapshot prepare(CommitSlot slot);

  // Puts a commit in force that lies in the file. The cache takes in the pages that were written and forgets
  // the freed ones. The next publication may write over the state that is replaced.
  void publish(Snapshot next, std::span<const PageId> freed, std::span<const PagePtr> written) noexcept;

 private:
  friend class TxnManager;
  explicit WriterLock(TxnManager& manager) noexcept : manager_(&manager) {}

  TxnManager* manager_;  // null when the lock was handed on
};

// What a write transaction begins with.
struct WriteStart {
  WriterLock lock;
  TxnId txn_id;            // the pages that the transaction writes bear this or a later one
  const CommitSlot& base;  // the state in force, until its own commit replaces it
  PageAllocator allocator;
  WrittenPages written = {};
};

// The transactions of one open database: readers on snapshots and one writer. Any thread may call it. In a
// forked child every call fails with `DatabaseLocked`.
class TxnManager {
 public:
  // Opens what the last complete commit left; one that was interrupted is undone.
  static std::unique_ptr<TxnManager> open(std::unique_ptr<PageIo> io, const StorageKeys& keys,
                                          const StorageOptions& options);

  // Formats an empty database. `key_check` tells later whether keys are the right ones.
  static std::unique_ptr<TxnManager> create(std::unique_ptr<PageIo> io, const StorageKeys& keys,
                                            const StorageOptions& options, uint64_t file_id,
                                            const Digest32& key_check);

  std::unique_ptr<ReadTxn> begin_read(ReadMemory memory = {});

  // For the write transaction: reads its state. It needs the commit that it began with.
  std::unique_ptr<ReadTxn> begin_read_of(std::shared_ptr<const WriteView> view);

  CommitSlot current_slot() { return snapshots_.pin()->slot; }
  uint64_t generation() const noexcept { return generation_; }
  const StorageOptions& options() const noexcept { return options_; }
  const StorageKeys& keys() const noexcept { return keys_; }
  const PageCipher& cipher() const noexcept { return cipher_; }
  PageIo& io() noexcept { return *io_; }
  PagePool& pages() noexcept { return pages_; }

  // Throws `NamedTableHashCollision` when the file holds another table that a commit slot takes for this one.
  void check_name_collision(std::string_view name, const std::shared_ptr<CancelFlag>& cancel);

  // Whether the slot in force was damaged when the file was opened, so that the commit before it counts.
  bool fell_back() const noexcept { return fell_back_; }

  // Whether commit slots without a tag are refused.
  bool v1_required() const noexcept { return v1_required_; }
  // Lets the file say so as well, if both of its slots have a tag. Returns whether it does.
  bool upgrade_header_flag();
  // Throws `DatabaseCorrupted` unless both slots in the file have their tag; from then on it is required.
  void check_slot_seals();

  // Returns when no power cut can undo the commits so far. After a failure only the next opening can tell.
  void flush_commits();

  // Whether a commit failed so that only the next opening can tell if it is in force.
  bool reopen_required() const noexcept { return writer_.reopen_required; }

  void check_process() const { fork_guard_.check(); }

  // Nobody waits for the writer lock: while somebody else has it, these throw `WriteTransactionActive`.
  WriterLock lock_writer();
  // Throws, besides, `ReopenRequired` and `TxnIdExhausted`.
  std::unique_ptr<WriteTxn> begin_write();
  // Null when there was a commit since that generation.
  std::unique_ptr<WriteTxn> begin_write_at(uint64_t generation);

  // Null while somebody else has the writer lock.
  std::unique_ptr<WriteTxn> try_begin_write();

  WriteStart start_write(WriterLock lock);

 private:
  friend class WriterLock;

  TxnManager(std::unique_ptr<PageIo> io, const StorageKeys& keys, const StorageOptions& options,
             CommitSlot slot, size_t active_slot);

  std::optional<WriterLock> try_lock_writer();
  void load_free_pages(WriterLock& lock, const CommitSlot& base);

  const ForkGuard fork_guard_;
  const std::unique_ptr<PageIo> io_;
  const StorageKeys keys_;
  const StorageOptions options_;
  const PageCipher cipher_;
  PagePool pages_;
  DigestCache digests_;

  Snapshots snapshots_;
  std::atomic<uint64_t> generation_{0};  // of the snapshot in force
  std::atomic<bool> v1_required_;
  bool fell_back_ = false;

  std::atomic<bool> writer_active_{false};
  WriterState writer_;

  std::once_flag collisions_found_;
  std::optional<NameCollisions> collisions_;
};

}  // namespace vorlane
