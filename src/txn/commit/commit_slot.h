#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/ids.h"
#include "base/secret.h"
#include "crypto/hmac.h"
#include "page/page.h"

namespace vorlane {

// The number by which a commit slot knows a named table.
uint32_t named_table_hash(std::string_view name) noexcept;

// The state of a named table, kept in the commit slot so that a small commit need not rewrite the directory.
struct NamedTableEntry {
  uint32_t name_hash = 0;
  uint64_t entry_count = 0;  // below 2^63
  PageId root = 0;
  uint16_t depth = 0;
  bool stale = false;  // the directory's record of the table is older than this, or missing
};

enum class SlotFormat : uint8_t {
  Legacy,  // from before slots were authenticated
  V1,
  Unrecognized,
};

enum class MerkleScheme : uint8_t {
  None,    // commits leave the hashes of trees at zero
  Blake3,  // commits keep them, but for those with `SyncMode::Off`
  Unrecognized,
};

// One committed state of the database. The file header holds two, and a commit writes over the older one.
struct CommitSlot {
  static constexpr size_t kSize = 240;
  static constexpr size_t kMaxTables = 6;        // named tables that a V1 slot can list
  static constexpr size_t kMaxLegacyTables = 7;  // and a legacy slot, which has no room for a marker then

  TxnId txn_id = 0;
  PageId root = 0;  // of the default tree, as the three that follow
  uint16_t depth = 0;
  uint64_t entry_count = 0;
  MerkleHash merkle_root = {};
  MerkleScheme merkle_scheme = MerkleScheme::Blake3;
  PageId catalog_root = kNoPage;  // of the directory of named tables
  uint32_t total_pages = 0;
  PageId high_water_mark = 0;  // the first page that was never used
  PageId pending_free_head = kNoPage;
  uint32_t key_binding = 0;
  Digest32 key_check = {};
  std::vector<NamedTableEntry> named_tables;

  // As stored, or as seal() left them.
  SlotFormat format = SlotFormat::Unrecognized;
  uint64_t checksum = 0;
  std::array<uint8_t, 16> tag = {};

  // Takes any kSize bytes. What is wrong with them, the checks below tell.
  static CommitSlot decode(std::string_view bytes);

  // The stored form with its checksum. Tables beyond what the format can list are left out.
  std::string encode() const;

  // Makes the slot a V1 slot with its tag, or a legacy slot when it lists too many tables.
  void seal(const Key32& mac_key);

  bool checksum_ok() const;

  // A legacy slot has no tag and always passes.
  bool verify_mac(const Key32& mac_key) const;

  // A whole V1 slot that was made with this key.
  bool is_authenticated(const Key32& mac_key) const;

  // Null when the slot does not know the table. An entry without a tree counts as none.
  const NamedTableEntry* find_table(uint32_t name_hash) const noexcept;

 private:
  std::array<uint8_t, 16> mac(const Key32& mac_key) const;
};

}  // namespace vorlane
