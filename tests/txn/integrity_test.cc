#include "txn/whole_file/integrity.h"

#include <gtest/gtest.h>
#include <re2/re2.h>

#include <functional>
#include <map>
#include <random>

#include "base/storage_error.h"
#include "io/memory_io.h"
#include "page/branch_node.h"
#include "page/overflow.h"
#include "support/failure.h"
#include "txn/commit/file_header.h"
#include "txn/pending_free/chain_page.h"
#include "txn/tree/cursor.h"
#include "txn/tree/overflow_chain.h"

namespace vorlane {
namespace {

using namespace std::string_literals;

StorageKeys test_keys() {
  StorageKeys keys;
  keys.page_key.fill(1);
  keys.mac_key.fill(2);
  return keys;
}

// A small database, made page by page so that each can be damaged before it is sealed:
//
//   0  the default tree, an empty leaf
//   1  the directory, with the table `t`
//   2  the root of that table; its children 3 and 4 part at the key "m"
//   5  the long value of the second entry of page 3, which goes on in page 6
//   7  the list of the free pages, 8 and 9
class Image {
 public:
  Image() {
    for (const PageId id : {0, 1, 3, 4}) add(Page::make(id, PageType::Leaf, 5));
    add(Page::make(2, PageType::Branch, 5));
    put(1, {"t", {}, TableRecord{2, 4, 2}.encode()});
    branch_node::insert_separator(page(2), 0, 3, "m", 4);

    const std::string value(overflow::kCapacity + 10, 'v');
    put(3, {"a", {}, "1"});
    put(3, {"b", ValueType::Overflow, "12345678"});
    refer_to_value(value.size());
    put(4, {"m", {}, "3"});
    put(4, {"z", {}, "4"});

    for (const PageId id : {5, 6}) add(Page::make(id, PageType::Overflow, 5));
    overflow::set_payload(page(5), value.substr(0, overflow::kCapacity));
    overflow::set_payload(page(6), value.substr(overflow::kCapacity));
    page(5).set_right_child(6);
    OverflowDigest digest(value.size());
    digest.add(value);
    page(5).set_merkle_hash(digest.finish());
    list_free({{4, 8}, {5, 9}});

    slot.txn_id = 5;
    slot.depth = 1;
    slot.catalog_root = 1;
    slot.total_pages = slot.high_water_mark = 10;
    slot.pending_free_head = 7;
  }

  Page& page(PageId id) { return page_make_mut(pages_.at(id)); }
  void remove(PageId id) { pages_.erase(id); }
  void put(PageId leaf, const LeafCell& cell) {
    ASSERT_TRUE(leaf_node::insert_at(page(leaf), page(leaf).num_cells(), cell));
  }

  void add_table(const std::string& name, PageId root) {
    add(Page::make(root, PageType::Leaf, 5));
    put(1, {name, {}, TableRecord{root, 0, 1}.encode()});
  }
  void record_table(const TableRecord& record) {
    leaf_node::overwrite_value_at(page(1), 0, ValueType::Inline, record.encode());
  }
  void refer_to_value(uint32_t length) {
    const auto reference = OverflowRef{5, length}.encode();
    leaf_node::overwrite_value_at(page(3), 1, ValueType::Overflow, {reference.data(), reference.size()});
  }
  void list_free(const std::vector<FreePage>& entries) { add(chain_page::make(7, 5, kNoPage, entries)); }

  std::string encode() {
    slot.seal(test_keys().mac_key);
    FileHeader header;
    header.slots = {slot, slot};
    std::string file = header.encode();
    const PageCipher cipher(test_keys().page_key, test_keys().mac_key, test_keys().key_binding);
    for (const auto& [id, page] : pages_) {
      file.resize(page_offset(id + 1));
      if (id != wrong_checksum) this->page(id).update_checksum();
      cipher.encrypt_page(id, page->body(),
                          PageCipher::Sealed(file.data() + page_offset(id), kSealedPageSize));
    }
    for (const auto& [offset, bytes] : changes) file.replace(offset, bytes.size(), bytes);
    return file;
  }

  CommitSlot slot;  // the file has it twice
  PageId wrong_checksum = kNoPage;
  std::vector<std::pair<uint64_t, std::string>> changes;  // of the finished file

 private:
  void add(const PagePtr& page) { pages_[page->page_id()] = page; }

  std::map<PageId, PagePtr> pages_;
};

// A line for each finding, with "!" where somebody tampered and "#" in the place of hashes.
std::string describe(const IntegrityReport& report) {
  std::string text;
  for (const IntegrityFinding& finding : report.findings)
    text.append(finding.name()).append(finding.is_tampering() ? "! " : ": ").append(finding.message + "\n");
  RE2::GlobalReplace(&text, "\\b[0-9a-f]{56}\\b", "#");
  return text;
}

constexpr uint64_t kSlot = FileHeader::slot_place(0);

TEST(IntegrityCheck, NamesWhatIsDamaged) {
  const MerkleHash wrong_hash = {1};
  const auto count_is = [](int count) {
    return "named_table_entry_count_mismatch: named table `t` (hash 0xcd8da767) records 4 entries but its "
           "tree holds " +
           std::to_string(count) + "\n";
  };

  const struct {
    std::function<void(Image&)> damage;
    std::string findings;
  } cases[] = {
      {[](Image&) {}, ""},

      // Commit slots.
      {[](Image& db) { db.changes = {{kSlot, "\6"}}; },
       "commit_slot_checksum_mismatch! commit slot 0 failed its checksum; its write was torn or altered\n"
       "commit_slot_mac_mismatch! commit slot 0 failed its authentication tag; its contents were altered\n"},
      {[](Image& db) { db.changes = {{kSlot + 222, "\0\0"s}, {FileHeader::kFormatFlagsPlace, "\1"}}; },
       "commit_slot_downgrade! commit slot 0 uses the legacy format after V1 became mandatory\n"},
      {[](Image& db) { db.changes = {{kSlot + 222, "??"}}; },
       "commit_slot_unknown_format! commit slot 0 has an unrecognized format marker\n"},
      {[](Image& db) { db.changes = {{kSlot + 14, "\2"}}; },
       "commit_slot_unknown_merkle_scheme! commit slot 0 has an unrecognized Merkle-scheme marker\n"},
      {[](Image& db) { db.slot.total_pages = 9; },
       "page_count_metadata_mismatch: commit slot records total_pages 9, but high_water_mark is 10\n"},
      {[](Image& db) { db.slot.entry_count = 3; },
       "entry_count_mismatch: the commit slot records 3 entries but the tree holds 0\n"},
      {[&](Image& db) { db.slot.merkle_root = wrong_hash; },
       "page_merkle_mismatch: page:0 stores Merkle hash #, but its contents recompute to #\n"
       "slot_merkle_root_mismatch: commit slot stores Merkle root #, but the default tree recomputes to #\n"},

      // Pages of any type.
      {[](Image& db) { db.remove(7); },
       "page_read_failed: page:7 could not be read: I/O error: read past end of memory\n"},
      {[](Image& db) { db.changes = {{page_offset(0) + 100, "changed"}}; },
       "page_tampered! page:0 failed its authentication tag; contents were altered\n"},
      {[](Image& db) { db.wrong_checksum = 0; },
       "checksum_mismatch! page:0 failed its checksum; contents were altered or a write was torn\n"},
      {[](Image& db) { db.page(4).set_page_id(3); },
       "page_id_mismatch: physical page:4 embeds the different id page:3\n"},
      {[](Image& db) { db.page(4).set_txn_id(6); },
       "page_transaction_out_of_bounds: page:4 belongs to future txn:6, beyond commit txn:5\n"},

      // Trees.
      {[](Image& db) { db.page(2).set_right_child(10); },
       "reachable_page_out_of_bounds: reachable page:10 lies beyond commit high-water mark 10\n" +
           count_is(2)},
      {[](Image& db) { db.page(2).set_right_child(7); },
       "invalid_page_type: page:7 is not a Leaf or Branch page\n" + count_is(2) +
           "duplicate_page_ref: page:7 is reachable by more than one path\n"},
      {[](Image& db) { db.page(2).remove_cell(0); },
       "malformed_page: page:2 has malformed cell metadata: branch has no cells\n" + count_is(2)},
      {[](Image& db) { db.page(2).set_right_child(kNoPage); },
       "malformed_page: page:2 has malformed cell metadata: branch right-child reference is invalid\n" +
           count_is(2)},
      {[](Image& db) { db.page(4).body()[PageHeader::kFreeSpace] ^= 1; },
       "malformed_page: page:4 has malformed cell metadata: free-space accounting does not match live "
       "cells\n" +
           count_is(2)},
      {[&](Image& db) { db.page(0).set_merkle_hash(wrong_hash); },
       "page_merkle_mismatch: page:0 stores Merkle hash #, but its contents recompute to #\n"},
      {[](Image& db) { db.put(4, {"y", {}, ""}); },
       "key_order_violation: page:4 has keys out of order at index 2\n" + count_is(5)},
      {[](Image& db) { db.put(3, {"m", {}, ""}); },
       "key_range_violation: page:3 has a key outside its parent range at index 2\n" + count_is(5)},

      // Long values.
      {[](Image& db) { db.put(4, {"~", ValueType::Overflow, "short"}); },
       "malformed_overflow_reference: page:4 cell 2 stores 5 overflow-reference bytes; exactly 8 are "
       "required\n" +
           count_is(5)},
      {[](Image& db) { db.refer_to_value(0x40000001); },
       "overflow_length_out_of_bounds: page:3 cell 1 declares an overflow value of 1073741825 bytes; the "
       "maximum is 1073741824\n"
       "overflow_chain_length_mismatch: overflow chain at page:5 declares 1073741825 bytes but contains "
       "8102\n"
       "overflow_digest_mismatch: overflow chain at page:5 stores payload digest #, but its payload "
       "recomputes to #\n"},
      {[](Image& db) { db.refer_to_value(100); },
       "overflow_chain_page_count_out_of_bounds: overflow chain at page:5 uses 2 pages; at most 1 are valid "
       "for its declared length\n"
       "overflow_chain_length_mismatch: overflow chain at page:5 declares 100 bytes but contains 8102\n"
       "overflow_digest_mismatch: overflow chain at page:5 stores payload digest #, but its payload "
       "recomputes to #\n"},
      {[](Image& db) { store_le<uint32_t>(db.page(6).body().data() + PageHeader::kSize, 8093); },
       "overflow_page_data_length_out_of_bounds: page:6 declares 8093 overflow-data bytes; at most 8092 fit "
       "in one page\n"},
      {[](Image& db) { db.page(5).set_merkle_hash({}); },
       "overflow_digest_mismatch: overflow chain at page:5 has no payload digest; its payload recomputes to "
       "#\n"},

      // The directory.
      {[](Image& db) { db.record_table({2, 4, 1}); },
       "tree_depth_mismatch: tree at page:2 records walk capacity 1, but page:4 requires depth 2\n"},
      {[](Image& db) { db.put(1, {"u`\\\n", {}, "?"}); },
       "malformed_table_descriptor: page:1 uses Inline with 1 bytes for table descriptor `u\\`\\\\\\x0a`; an "
       "Inline value of exactly 20 bytes is required\n"},
      {[](Image& db) { db.record_table({10, 4, 2}); },
       "invalid_table_descriptor: page:1 has an invalid descriptor for table `t`: root page lies beyond the "
       "commit high-water mark\n"},
      {[](Image& db) {
         db.add_table("t108516", 8);
         db.add_table("t74820", 9);
         db.list_free({});
       },
       "named_table_hash_collision: named tables `t108516` and `t74820` share slot hash 0x2e562534\n"},
      {[](Image& db) { db.slot.named_tables.resize(2); },
       "duplicate_named_table_slot_hash: named-table slot entries 0 and 1 repeat hash 0x00000000\n"},

      // Free pages.
      {[](Image& db) { db.slot.pending_free_head = 10; },
       "pending_free_page_out_of_bounds: pending-free chain page page:10 lies beyond high-water mark 10\n"},
      {[](Image& db) { store_le<uint32_t>(db.page(7).body().data() + PageHeader::kSize, 675); },
       "pending_free_entry_count_out_of_bounds: page:7 records 675 pending-free entries, but at most 674 fit "
       "in one page\n"},
      {[](Image& db) { db.list_free({{5, 10}}); },
       "pending_free_entry_out_of_bounds: page:7 pending-free entry 0 names page:10, beyond high-water mark "
       "10\n"},
      {[](Image& db) { db.list_free({{5, 8}, {6, 9}}); },
       "pending_free_transaction_out_of_bounds: page:7 pending-free entry 1 was freed at txn:6, outside "
       "committed range txn:1..=txn:5\n"},
      {[](Image& db) { db.list_free({{5, 8}, {5, 8}}); },
       "duplicate_pending_free_entry: pending-free page page:8 is listed by both page:7 and page:7\n"},
      {[](Image& db) { db.list_free({{5, 4}}); },
       "pending_free_entry_still_reachable: pending-free page page:4 is still reachable in the same "
       "commit\n"},
  };
  const auto manager = TxnManager::open(std::make_unique<MemoryIo>(Image().encode()), test_keys(), {});
  for (const auto& [damage, findings] : cases) {
    Image image;
    damage(image);
    const std::string file = image.encode();
    manager->io().set_len(file.size());
    manager->io().write_at(0, file);
    EXPECT_EQ(describe(integrity_check(*manager)), findings);
  }
}

TEST(IntegrityCheck, TestsBothCommitsWhenTheyDiffer) {
  Image image;
  std::string file = image.encode();
  const auto check = [&] {
    const auto manager = TxnManager::open(std::make_unique<MemoryIo>(file), test_keys(), {});
    return integrity_check(*manager);
  };
  EXPECT_EQ(check().pages_checked, 8);
  EXPECT_EQ(check().lost_pages, 0);

  image.slot.entry_count = 3;
  image.slot.seal(test_keys().mac_key);
  file.replace(FileHeader::slot_place(1), CommitSlot::kSize, image.slot.encode());
  EXPECT_EQ(check().pages_checked, 2 * 8);
  EXPECT_EQ(describe(check()),
            "entry_count_mismatch: the commit slot records 3 entries but the tree holds 0\n");
}

// Pages that were sealed with anything in them: the check always ends, and what it lets pass can be read.
TEST(IntegrityCheck, LetsNothingPassThatCannotBeRead) {
  std::mt19937 random(1);
  size_t passed = 0;
  for (int round = 0; round < 3000 && !HasFailure(); ++round) {
    Image image;
    for (int flips = 1 + random() % 3; flips > 0; --flips) {
      auto& body = image.page(random() % 8).body();
      const size_t from = random() % 2 == 0 ? PageHeader::kPageId : kPageSize - 64;
      body[from + random() % 64] ^= 1 << random() % 8;
    }
    const auto manager = TxnManager::open(std::make_unique<MemoryIo>(image.encode()), test_keys(), {});
    if (!integrity_check(*manager).findings.empty()) continue;
    ++passed;
    const auto txn = manager->begin_read();
    for (const std::string& name : txn->table_names()) {
      Cursor cursor(*txn, txn->find_tree(name)->root);
      for (bool more = cursor.seek(""); more; more = cursor.next()) cursor.value();
    }
  }
  EXPECT_GT(passed, 0);
}

TEST(IntegrityCheck, LetsNobodyWriteMeanwhile) {
  const auto manager = TxnManager::create(std::make_unique<MemoryIo>(), test_keys(), {}, 1, {});
  CancelFlag cancel;
  cancel.trip();
  EXPECT_EQ(failure_of([&] { integrity_check(*manager, &cancel); }), "the operation was cancelled");
  const WriterLock writer = manager->lock_writer();
  EXPECT_EQ(failure_of([&] { integrity_check(*manager); }), "a write transaction is already active");
}

}  // namespace
}  // namespace vorlane
