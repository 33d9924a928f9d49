#include <gtest/gtest.h>

#include "io/memory_io.h"
#include "support/failure.h"
#include "txn/commit/file_header.h"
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
      {"active slot", 20, 1, "first"},  // nothing tells a commit that was taken back from one that never was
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

}  // namespace
}  // namespace vorlane
