#include "txn/manager.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "base/storage_error.h"
#include "io/file_io.h"
#include "io/memory_io.h"
#include "support/temporary_folder.h"
#include "txn/commit/file_header.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

StorageKeys test_keys() {
  StorageKeys keys;
  keys.page_key.fill(1);
  keys.mac_key.fill(2);
  keys.key_binding = 3;
  return keys;
}

std::string read_all(PageIo& io) {
  std::string bytes(io.file_size(), '\0');
  io.read_at(0, bytes);
  return bytes;
}

std::unique_ptr<TxnManager> create_in_memory() {
  return TxnManager::create(std::make_unique<MemoryIo>(), test_keys(), {}, 77, {5});
}

std::unique_ptr<TxnManager> open_bytes(std::string bytes, const StorageOptions& options = {}) {
  return TxnManager::open(std::make_unique<MemoryIo>(std::move(bytes)), test_keys(), options);
}

void commit_nothing(TxnManager& manager) {
  auto txn = manager.begin_write();
  txn->force_rewrite({});
  commit(std::move(txn));
}

template <class Operation>
std::optional<StorageError::Kind> error_of(Operation operation) {
  try {
    operation();
    return std::nullopt;
  } catch (const StorageError& error) {
    return error.kind();
  }
}

TEST(TxnManager, KeepsANewDatabaseInItsFile) {
  const TemporaryFolder folder;
  const auto open_file = [&] {
    return std::make_unique<FileIo>(LockedFile(File::open(folder / "database", O_RDWR | O_CREAT)));
  };
  TxnManager::create(open_file(), test_keys(), {}, 77, {5});

  const auto manager = TxnManager::open(open_file(), test_keys(), {});
  EXPECT_EQ(error_of([&] { open_file(); }), StorageError::DatabaseLocked);
  const CommitSlot slot = manager->current_slot();
  EXPECT_EQ(slot.txn_id, 1);
  EXPECT_EQ(slot.high_water_mark, 1);
  EXPECT_EQ(slot.key_check, Digest32{5});
  EXPECT_EQ(manager->begin_write()->txn_id(), 2);
  EXPECT_TRUE(manager->v1_required());
  EXPECT_EQ(FileHeader::read(manager->io()).file_id, 77);

  const auto txn = manager->begin_read();
  const TreeInfo tree = txn->default_tree();
  EXPECT_EQ(tree.entries, 0);
  EXPECT_EQ(txn->page(tree.root).num_cells(), 0);
  EXPECT_EQ(txn->page(tree.root).merkle_hash(), slot.merkle_root);
  EXPECT_EQ(manager->lock_writer().page_digest(0), slot.merkle_root);
}

// What is left of a database after two commits, and what opening makes of it.
TEST(TxnManager, ChoosesTheSlotOfTheLastCompleteCommit) {
  const auto manager = create_in_memory();
  commit_nothing(*manager);  // transaction 2, slot 1
  commit_nothing(*manager);  // transaction 3, slot 0
  const std::string bytes = read_all(manager->io());
  const Key32 mac_key = test_keys().mac_key;

  const auto edit_slot = [&](FileHeader& header, size_t place, const std::function<void(CommitSlot&)>& edit) {
    edit(header.slots[place]);
    header.slots[place].seal(mac_key);
  };
  const auto forge = [](FileHeader& header, size_t place) { header.slots[place].tag[3] ^= 1; };
  const auto make_legacy = [&](FileHeader& header, size_t place) {
    edit_slot(header, place, [](CommitSlot& slot) { slot.named_tables.resize(7); });
  };
  const struct {
    const char* what;
    std::function<void(FileHeader&)> change;
    std::optional<StorageError::Kind> error;
    TxnId opened = 0;
    TxnId other = 0;    // in the file's other slot, afterwards
    bool lost = false;  // whether a finished commit is not in force
  } cases[] = {
      {"untouched", [](FileHeader&) {}, {}, 3, 2},
      {"the older slot is named", [](FileHeader& h) { h.active_slot_byte = 1; }, {}, 2, 3, true},
      {"a commit was interrupted", [](FileHeader& h) { h.active_slot_byte = 1 | 2; }, {}, 2, 2},
      {"a commit without marks was interrupted",
       [&](FileHeader& h) {
         h.active_slot_byte = 1;
         edit_slot(h, 0, [](CommitSlot& slot) { slot.merkle_root = {}; });
       },
       {},
       2,
       3},
      {"a commit was interrupted early", [](FileHeader& h) { h.active_slot_byte = 0 | 2; }, {}, 3, 2},
      {"the name is damaged", [](FileHeader& h) { h.active_slot_byte = 0xFF; }, {}, 3, 2},
      {"a bit of the name is damaged", [](FileHeader& h) { h.active_slot_byte = 5; }, {}, 3, 2},
      {"the name and the last commit are damaged",
       [&](FileHeader& h) { h.active_slot_byte = 5, forge(h, 0); },
       {},
       2,
       3,
       true},
      {"the named slot is forged", [&](FileHeader& h) { forge(h, 0); }, {}, 2, 3, true},
      {"both are forged", [&](FileHeader& h) { forge(h, 0), forge(h, 1); }, StorageError::DatabaseCorrupted},
      {"a legacy slot came in", [&](FileHeader& h) { make_legacy(h, 1); },
       StorageError::SlotDowngradeDetected},
      {"legacy slots are allowed", [&](FileHeader& h) { h.format_flags = 0, make_legacy(h, 1); }, {}, 3, 2},
      {"the transaction ids end",
       [&](FileHeader& h) { edit_slot(h, 0, [](auto& s) { s.txn_id = 1ULL << 63; }); },
       StorageError::DatabaseCorrupted},
      {"the root is outside",
       [&](FileHeader& h) { edit_slot(h, 0, [](auto& s) { s.root = s.high_water_mark; }); },
       StorageError::PageOutOfBounds},
      {"the free pages are outside",
       [&](FileHeader& h) { edit_slot(h, 0, [](auto& s) { s.pending_free_head = s.high_water_mark; }); },
       StorageError::PageOutOfBounds},
  };
  for (const auto& [what, change, error, opened, other, lost] : cases) {
    SCOPED_TRACE(what);
    FileHeader header = FileHeader::decode(bytes);
    change(header);
    std::string changed = bytes;
    // encode() computes new checksums, as whoever forges a slot would.
    changed.replace(0, FileHeader::kSize, header.encode());
    std::unique_ptr<TxnManager> again;
    EXPECT_EQ(error_of([&] { again = open_bytes(changed); }), error);
    if (again == nullptr) continue;
    EXPECT_EQ(again->current_slot().txn_id, opened);
    EXPECT_EQ(again->fell_back(), lost);
    EXPECT_EQ(again->begin_write()->txn_id(), opened + 1);
    const FileHeader left = FileHeader::read(again->io());
    const size_t place = left.slots[0].txn_id == opened ? 0 : 1;
    EXPECT_EQ(left.slots[1 - place].txn_id, other);
    EXPECT_LE(left.active_slot_byte, FileHeader::kActiveSlot);
  }

  FileHeader legacy = FileHeader::decode(bytes);
  legacy.format_flags = 0;
  make_legacy(legacy, 1);
  EXPECT_EQ(error_of([&] { open_bytes(legacy.encode(), {.v1_required = true}); }),
            StorageError::SlotDowngradeDetected);
  StorageKeys others = test_keys();
  others.mac_key.fill(9);
  EXPECT_EQ(error_of([&] { TxnManager::open(std::make_unique<MemoryIo>(bytes), others, {}); }),
            StorageError::DatabaseCorrupted);
}

TEST(TxnManager, HasOneWriterAtATime) {
  const auto manager = create_in_memory();
  {
    const auto writer = manager->begin_write();
    EXPECT_EQ(writer->txn_id(), 2);
    EXPECT_FALSE(manager->try_begin_write());
    EXPECT_EQ(error_of([&] { manager->begin_write(); }), StorageError::WriteTransactionActive);
    EXPECT_EQ(error_of([&] { manager->lock_writer(); }), StorageError::WriteTransactionActive);
  }
  EXPECT_EQ(manager->begin_write_at(0)->txn_id(), 3);
  commit_nothing(*manager);
  EXPECT_EQ(manager->generation(), 1);
  EXPECT_FALSE(manager->begin_write_at(0));
  EXPECT_EQ(manager->begin_write_at(1)->txn_id(), 5);

  manager->lock_writer()->next_txn_id = TxnId{1} << 63;
  EXPECT_EQ(error_of([&] { manager->begin_write(); }), StorageError::TxnIdExhausted);
  manager->lock_writer()->reopen_required = true;
  EXPECT_EQ(error_of([&] { manager->begin_write(); }), StorageError::ReopenRequired);
  manager->lock_writer();
}

TEST(TxnManager, ServesOnlyTheProcessThatOpenedIt) {
  auto manager = create_in_memory();
  auto txn = manager->begin_read();
  manager->begin_read()->page(0);  // now the cache has it
  const pid_t child = fork();
  if (child == 0) {
    const auto locked = StorageError::DatabaseLocked;
    const bool refused = error_of([&] { manager->begin_read(); }) == locked &&
                         error_of([&] { manager->begin_write(); }) == locked &&
                         error_of([&] { txn->page(0); }) == locked;
    txn.reset();
    manager.reset();
    _exit(refused ? 0 : 1);
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  txn->page(0);
}

}  // namespace
}  // namespace vorlane
