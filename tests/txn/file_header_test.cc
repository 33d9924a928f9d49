#include "txn/commit/file_header.h"

#include <gtest/gtest.h>

#include <functional>

#include "base/storage_error.h"
#include "io/memory_io.h"
#include "support/hex.h"

namespace vorlane {
namespace {

constexpr size_t kFirstSlot = 32;

Key32 mac_key() {
  Key32 key;
  key.fill(7);
  return key;
}

CommitSlot sample_slot(size_t tables) {
  CommitSlot slot;
  slot.txn_id = 0x0102030405060708;
  slot.root = 9;
  slot.depth = 3;
  slot.entry_count = 1000;
  slot.catalog_root = 17;
  slot.total_pages = 40;
  slot.high_water_mark = 41;
  slot.key_binding = 5;
  for (size_t i = 0; i < slot.key_check.size(); ++i) slot.key_check[i] = static_cast<uint8_t>(i);
  for (size_t i = 0; i < slot.merkle_root.size(); ++i) slot.merkle_root[i] = static_cast<uint8_t>(100 + i);
  slot.named_tables.assign(tables, {named_table_hash("users"), 5, 12, 2, true});
  slot.seal(mac_key());
  return slot;
}

constexpr const char* kFields =
    "08070605040302010900000003000100e803000000000000110000002800000029000000ffffffff0500000000010203"
    "0405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f1da09cb124e08f256465666768696a6b6c6d6e6f"
    "707172737475767778797a7b7c7d7e7f";

TEST(CommitSlot, HasItsBytes) {
  const std::string v1 = std::string(kFields) + "0100e10a801005000000000000800c0000000200" +
                         std::string(2 * (222 - 132), '0') + "b15e177cc7df09c96e5b5ea3cf7d713bbdf6";
  std::string legacy = std::string(kFields) + "0700";
  for (int i = 0; i < 7; ++i) legacy += "e10a801005000000000000000c0000000200";

  EXPECT_EQ(to_hex(sample_slot(1).encode()), v1);
  EXPECT_EQ(to_hex(sample_slot(7).encode()), legacy);
  EXPECT_EQ(to_hex(sample_slot(9).encode()), legacy);
  for (const size_t tables : {0, 1, 6, 7}) {
    const std::string bytes = sample_slot(tables).encode();
    const CommitSlot slot = CommitSlot::decode(bytes);
    EXPECT_EQ(slot.format, tables < 7 ? SlotFormat::V1 : SlotFormat::Legacy);
    EXPECT_EQ(slot.encode(), bytes);
    EXPECT_TRUE(slot.checksum_ok());
    EXPECT_TRUE(slot.verify_mac(mac_key()));
  }
}

TEST(CommitSlot, TellsWhatWasChanged) {
  const struct {
    const char* what;
    size_t place;
    bool checksum_ok;
    SlotFormat format = SlotFormat::V1;
  } cases[] = {
      {"txn_id", 0, false},
      {"merkle scheme", 15, false},
      {"key check", 75, false},
      {"checksum", 76, false},
      {"merkle root", 84, true},
      {"table count", 112, true},
      {"too many tables", 113, false, SlotFormat::Unrecognized},
      {"entry count of a table", 118, true},
      {"marker", 222, false, SlotFormat::Unrecognized},
      {"tag", 239, true},
  };
  const std::string bytes = sample_slot(2).encode();
  for (const auto& [what, place, checksum_ok, format] : cases) {
    std::string changed = bytes;
    changed[place] ^= 1;
    const CommitSlot slot = CommitSlot::decode(changed);
    EXPECT_EQ(slot.format, format) << what;
    EXPECT_EQ(slot.checksum_ok(), checksum_ok) << what;
    EXPECT_FALSE(slot.checksum_ok() && slot.verify_mac(mac_key())) << what;
  }
}

TEST(CommitSlot, FindsTheFirstEntryOfATable) {
  CommitSlot slot;
  slot.named_tables = {{1, 10, 5, 1}, {2, 20, 0, 0}, {2, 30, 6, 1}, {1, 40, 7, 1}};
  EXPECT_EQ(slot.find_table(1)->entry_count, 10);
  EXPECT_EQ(slot.find_table(2), nullptr);
  EXPECT_EQ(slot.find_table(3), nullptr);
}

FileHeader sample_header() {
  FileHeader header;
  header.active_slot_byte = 1;
  header.file_id = 0x1122334455667788;
  header.slots = {sample_slot(0), sample_slot(2)};
  return header;
}

TEST(FileHeader, HasItsBytesAndRefusesOthers) {
  const std::string bytes = sample_header().encode();
  EXPECT_EQ(to_hex(bytes.substr(0, 32)),
            "a7c0b15e0100000010200000e01f00000100010001000000"
            "8877665544332211");
  EXPECT_EQ(bytes.substr(kFirstSlot), sample_slot(0).encode() + sample_slot(2).encode());
  EXPECT_EQ(FileHeader::decode(bytes).encode(), bytes);

  const struct {
    size_t place;
    StorageError::Kind error;
  } cases[] = {{0, StorageError::InvalidMagic},       {4, StorageError::UnsupportedVersion},
               {8, StorageError::DatabaseCorrupted},  {12, StorageError::DatabaseCorrupted},
               {16, StorageError::DatabaseCorrupted}, {18, StorageError::DatabaseCorrupted}};
  for (const auto& [place, expected] : cases) {
    std::string changed = bytes;
    changed[place] ^= 8;
    try {
      FileHeader::decode(changed);
      ADD_FAILURE() << place;
    } catch (const StorageError& error) {
      EXPECT_EQ(error.kind(), expected) << place;
    }
  }
}

TEST(FileHeader, RequiresV1SlotsOnceBothAreAuthenticated) {
  const struct {
    const char* what;
    std::function<void(FileHeader&)> change;
    bool required;
  } cases[] = {
      {"as they are", [](FileHeader&) {}, true},
      {"legacy", [](FileHeader& header) { header.slots[0] = sample_slot(7); }, false},
      {"forged", [](FileHeader& header) { header.slots[1].tag[0] ^= 1; }, false},
      {"forged, but required before",
       [](FileHeader& header) {
         header.format_flags = FileHeader::kV1Required;
         header.slots[1].tag[0] ^= 1;
       },
       true},
  };
  for (const auto& [what, change, required] : cases) {
    FileHeader header = sample_header();
    change(header);
    MemoryIo io(header.encode());
    EXPECT_EQ(require_v1_slots(io, mac_key()), required) << what;
    EXPECT_EQ(FileHeader::read(io).format_flags, required ? 1 : 0) << what;
  }
}

}  // namespace
}  // namespace vorlane
