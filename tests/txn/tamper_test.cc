#include <gtest/gtest.h>

#include <random>

#include "io/memory_io.h"
#include "support/failure.h"
#include "txn/commit/file_header.h"
#include "txn/recording_io.h"
#include "txn/whole_file/integrity.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

std::unique_ptr<TxnManager> open_bytes(std::string bytes) {
  return TxnManager::open(std::make_unique<MemoryIo>(std::move(bytes)), {}, {});
}

// What a reader gets of the only entry, or the error.
std::string read_value(const std::string& file) {
  std::string value;
  const std::string failure = failure_of([&] {
    const auto manager = open_bytes(file);
    const auto txn = manager->begin_read();
    txn->get(txn->default_tree(), "key", value);
  });
  return failure.empty() ? value : failure;
}

// Changes each byte of a database for itself. What a reader gets is a state that some commit left, or an
// error.
TEST(Tampering, NeverShowsWhatWasNotCommitted) {
  std::string file;
  PageId root = 0;
  {
    const auto manager = TxnManager::create(std::make_unique<MemoryIo>(), {}, {}, 1, {});
    for (const char* value : {"first", "second"}) {
      auto txn = manager->begin_write();
      txn->insert(txn->default_table(), "key", value);
      commit(std::move(txn));
    }
    root = manager->current_slot().root;
    file.resize(page_offset(manager->current_slot().high_water_mark));
    manager->io().read_at(0, file);
  }
  const uint64_t slot_in_force = FileHeader::slot_place(file[FileHeader::kActiveSlotPlace]);
  const uint64_t other_slot = FileHeader::slot_place(1 - file[FileHeader::kActiveSlotPlace]);
  const std::string tampered =
      "page page:" + std::to_string(root) + " failed MAC verification: data has been tampered with";

  const struct {
    const char* part;
    uint64_t begin;
    size_t size;
    std::string result;  // or how it begins
  } parts[] = {
      {"magic", 0, 4, "invalid magic number"},
      {"version", 4, 4, "unsupported format version"},
      {"layout", 8, 12, "database file is corrupted"},
      {"active slot", 20, 1, "first"},          // fell_back() tells
      {"flags and file id", 21, 11, "second"},  // the key file has the id as well
      {"slot in force", slot_in_force, 114, "first"},
      {"its room for named tables", slot_in_force + 114, 108, "second"},
      {"its format and tag", slot_in_force + 222, 18, "first"},
      {"other slot", other_slot, CommitSlot::kSize, "second"},
      {"nonce, body and tag of a page", page_offset(root), kSealedPageSize, tampered},
  };
  for (const auto& [part, begin, size, result] : parts) {
    for (uint64_t place = begin; place < begin + size; ++place) {
      std::string changed = file;
      changed[place] ^= 1;
      ASSERT_EQ(read_value(changed).substr(0, result.size()), result) << part << ", byte " << place;
    }
  }
}

void change_at_random(WriteTxn& txn, std::mt19937& random) {
  for (int i = 0; i < 200; ++i) {
    const std::string name(1, static_cast<char>('a' + random() % 4)), key = std::to_string(random() % 500);
    OpenTable* const known = txn.find_table(name);
    OpenTable& table = known != nullptr ? *known : txn.create_table(name);
    if (random() % 3 == 0)
      txn.remove(table, key);
    else
      txn.insert(table, key, std::string(random() % (random() % 20 == 0 ? 20000 : 300), 'x'));
  }
}

// Who copies a file while somebody writes gets pages of different ages. Each is authentic, but where an old
// branch leads to a page that is free or used otherwise by now, trees share pages and run in circles.
TEST(Tampering, PagesOfDifferentAgesAreAStorageErrorAtWorst) {
  std::mt19937 random(1);
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Off}) {
    const StorageOptions options{.sync_mode = mode};
    RecordedFile file;
    std::vector<std::string> ages;
    const auto source = TxnManager::create(std::make_unique<RecordingIo>(file), {}, options, 1, {});
    for (int round = 0; round < 20; ++round) {
      auto txn = source->begin_write();
      change_at_random(*txn, random);
      commit(std::move(txn));
      ages.push_back(file.bytes);
    }

    int refused = 0;
    for (int copy = 0; copy < 100; ++copy) {
      std::string mixed = ages.back();
      for (PageId id = 0; page_offset(id + 1) <= mixed.size(); ++id) {
        const std::string& age = ages[ages.size() - 1 - random() % 5];
        if (random() % 8 == 0 && page_offset(id + 1) <= age.size())
          mixed.replace(page_offset(id), kSealedPageSize, age, page_offset(id), kSealedPageSize);
      }
      const std::string failure = failure_of([&] {
        const auto manager = TxnManager::open(std::make_unique<MemoryIo>(mixed), {}, options);
        for (int round = 0; round < 3; ++round) {
          auto txn = manager->begin_write();
          change_at_random(*txn, random);
          commit(std::move(txn));
          integrity_check(*manager);
        }
      });
      refused += !failure.empty();
      ASSERT_FALSE(failure.starts_with("internal error")) << failure;
    }
    EXPECT_GT(refused, 50);
  }
}

}  // namespace
}  // namespace vorlane
