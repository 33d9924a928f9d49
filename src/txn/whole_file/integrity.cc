#include "txn/whole_file/integrity.h"

#include <tsl/robin_map.h>
#include <tsl/robin_set.h>

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <vector>

#include "base/hash.h"
#include "page/leaf_node.h"
#include "txn/commit/file_header.h"
#include "txn/pending_free/chain_page.h"
#include "txn/table_names.h"
#include "txn/whole_file/integrity_walk.h"

namespace vorlane {
namespace {

using Finding = IntegrityFinding;

constexpr std::array<const char*, 3> kValueTypes = {"Inline", "Overflow", "Tombstone"};

// Tests the slot itself. False when it describes no commit.
bool check_slot(const CommitSlot& slot, uint64_t place, const TxnManager& manager, bool v1_required,
                IntegrityReport& report) {
  if (slot.format == SlotFormat::Unrecognized) {
    report.add(Finding::CommitSlotUnknownFormat, {place});
    return false;
  }
  if (slot.merkle_scheme == MerkleScheme::Unrecognized) {
    report.add(Finding::CommitSlotUnknownMerkleScheme, {place});
    return false;
  }
  const bool checksum_ok = slot.checksum_ok();
  const bool tag_ok = slot.verify_mac(manager.keys().mac_key);
  const bool is_downgrade = v1_required && slot.format == SlotFormat::Legacy && checksum_ok;
  if (!checksum_ok) report.add(Finding::CommitSlotChecksumMismatch, {place});
  if (!tag_ok) report.add(Finding::CommitSlotMacMismatch, {place});
  if (is_downgrade) report.add(Finding::CommitSlotDowngrade, {place});
  return checksum_ok && tag_ok && !is_downgrade;
}

// Tests all that one commit reaches, and what it says of its trees and free pages.
class CommitCheck {
 public:
  CommitCheck(TxnManager& manager, const CommitSlot& slot, const CancelFlag* cancel, IntegrityReport& report)
      : slot_(slot), walk_(manager.pages(), slot, cancel, report) {}

  void run() {
    if (slot_.total_pages != slot_.high_water_mark)
      walk_.report(Finding::PageCountMetadataMismatch, {slot_.total_pages, slot_.high_water_mark});
    check_default_tree();
    read_directory();
    add_slot_tables();
    for (const Table& table : tables_) check_table(table);
    check_free_pages();
  }

  uint64_t lost_pages() const noexcept {
    const uint64_t known = walk_.met_count() + free_pages_.size();
    return std::max<uint64_t>(slot_.high_water_mark, known) - known;
  }

 private:
  struct Table {
    std::optional<std::string> name;  // nothing: only the commit slot knows the table
    uint32_t hash;
    TableRecord record;
  };

  void check_default_tree();
  void check_depth(PageId root, uint16_t recorded, const IntegrityTreeStats& stats);

  void read_directory();
  void read_record(PageId page, const LeafCell& cell);
  void add_slot_tables();
  void add_slot_table(const NamedTableEntry& entry);
  void check_table(const Table& table);

  void check_free_pages();
  bool check_free_entries(PageId id, const Page& page);

  const CommitSlot& slot_;
  IntegrityWalk walk_;

  std::vector<Table> tables_;
  tsl::robin_map<uint32_t, size_t, NumberHash> first_tables_;  // by the hash of their names
  tsl::robin_set<uint32_t, NumberHash> ambiguous_;             // hashes that several tables or entries have

  tsl::robin_map<PageId, PageId, NumberHash> free_pages_;  // each with the chain page that lists it
};

void CommitCheck::check_default_tree() {
  const IntegrityTreeStats stats = walk_.walk_tree(slot_.root, slot_.merkle_root);
  check_depth(slot_.root, slot_.depth, stats);
  if (stats.entries != slot_.entry_count)
    walk_.report(Finding::EntryCountMismatch, {slot_.entry_count, stats.entries});
  const bool both_known = stats.hash != MerkleHash{} && slot_.merkle_root != MerkleHash{};
  if (both_known && stats.hash != slot_.merkle_root)
    walk_.report(Finding::SlotMerkleRootMismatch, {hash_text(slot_.merkle_root), hash_text(stats.hash)});
}

// A tree may have become lower than its record says.
void CommitCheck::check_depth(PageId root, uint16_t recorded, const IntegrityTreeStats& stats) {
  if (stats.depth > recorded)
    walk_.report(Finding::TreeDepthMismatch, {root, recorded, stats.deepest_leaf, stats.depth});
}

void CommitCheck::read_directory() {
  if (slot_.catalog_root == kNoPage) return;
  walk_.walk_directory(slot_.catalog_root, [this](PageId id, const Page& leaf) {
    for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
      const LeafCell cell = leaf_node::cell_at(leaf, slot);
      if (cell.type != ValueType::Tombstone) read_record(id, cell);
    }
  });
  for (size_t i = 0; i < tables_.size(); ++i) {
    const Table& table = tables_[i];
    const auto [first, is_new] = first_tables_.emplace(table.hash, i);
    const Table& other = tables_[first->second];
    if (is_new || other.name == table.name) continue;
    ambiguous_.insert(table.hash);
    walk_.report(Finding::NamedTableHashCollision,
                 {table_name_text(*other.name), table_name_text(*table.name), name_hash_text(table.hash)});
  }
}

void CommitCheck::read_record(PageId page, const LeafCell& cell) {
  const std::string name = table_name_text(cell.key);
  if (cell.type != ValueType::Inline || cell.value.size() != TableRecord::kSize) {
    const char* const type = kValueTypes[static_cast<size_t>(cell.type)];
    walk_.report(Finding::MalformedTableDescriptor, {page, type, cell.value.size(), name});
    return;
  }
  const TableRecord record = TableRecord::decode(cell.value);
  const char* const reason = record.root == kNoPage ? "root page is invalid"
                             : record.root >= slot_.high_water_mark
                                 ? "root page lies beyond the commit high-water mark"
                             : record.depth == 0 ? "tree depth is zero"
                                                 : nullptr;
  if (reason != nullptr)
    walk_.report(Finding::InvalidTableDescriptor, {page, name, reason});
  else
    tables_.push_back({std::string(cell.key), named_table_hash(cell.key), record});
}

// What the slot says of a table is newer than its record in the directory.
void CommitCheck::add_slot_tables() {
  const std::vector<NamedTableEntry>& entries = slot_.named_tables;
  for (size_t i = 0; i < entries.size(); ++i) {
    const auto first = std::find_if(entries.begin(), entries.end(), [&](const NamedTableEntry& entry) {
      return entry.name_hash == entries[i].name_hash;
    });
    const size_t first_index = first - entries.begin();
    if (first_index == i) continue;
    ambiguous_.insert(first->name_hash);
    walk_.report(Finding::DuplicateNamedTableSlotHash, {first_index, i, name_hash_text(first->name_hash)});
  }
  for (const NamedTableEntry& entry : entries)
    if (entry.root != 0 || entry.depth != 0) add_slot_table(entry);
}

void CommitCheck::add_slot_table(const NamedTableEntry& entry) {
  const TableRecord record{entry.root, entry.entry_count, entry.depth};
  const auto known = first_tables_.find(entry.name_hash);
  if (!ambiguous_.contains(entry.name_hash)) {
    if (known != first_tables_.end())
      tables_[known->second].record = record;
    else
      tables_.push_back({std::nullopt, entry.name_hash, record});
    return;
  }
  // It may be the state of any of them. A tree is walked once.
  const bool is_listed = std::any_of(tables_.begin(), tables_.end(), [&](const Table& table) {
    return table.hash == entry.name_hash && table.record.root == entry.root;
  });
  if (!is_listed) tables_.push_back({std::nullopt, entry.name_hash, record});
}

void CommitCheck::check_table(const Table& table) {
  const IntegrityTreeStats stats = walk_.walk_tree(table.record.root, {});
  check_depth(table.record.root, table.record.depth, stats);
  if (stats.entries == table.record.entries) return;
  const std::string name = table.name ? table_name_text(*table.name) : "with no catalog name";
  walk_.report(Finding::NamedTableEntryCountMismatch,
               {name, name_hash_text(table.hash), table.record.entries, stats.entries});
}

void CommitCheck::check_free_pages() {
  for (PageId id = slot_.pending_free_head; id != kNoPage;) {
    poll_cancel(walk_.cancel);
    if (id >= slot_.high_water_mark) {
      walk_.report(Finding::PendingFreePageOutOfBounds, {id, slot_.high_water_mark});
      break;
    }
    if (!walk_.meet(id)) break;
    const PagePtr page = walk_.read_page(id);
    if (!page) return;
    if (!check_free_entries(id, *page)) break;
    id = page->right_child();
  }
  for (const auto& [id, lister] : free_pages_)
    if (walk_.has_met(id)) walk_.report(Finding::PendingFreeEntryStillReachable, {id});
}

// False when the page is no part of the chain.
bool CommitCheck::check_free_entries(PageId id, const Page& page) {
  if (page.page_type() != PageType::PendingFree) {
    walk_.report(Finding::InvalidPageType, {id, "PendingFree"});
    return false;
  }
  const size_t count = chain_page::entry_count(page);
  if (count > chain_page::kCapacity) {
    walk_.report(Finding::PendingFreeEntryCountOutOfBounds, {id, count, chain_page::kCapacity});
    return false;
  }
  for (size_t i = 0; i < count; ++i) {
    const FreePage entry = chain_page::entry_at(page, i);
    if (entry.page >= slot_.high_water_mark)
      walk_.report(Finding::PendingFreeEntryOutOfBounds, {id, i, entry.page, slot_.high_water_mark});
    if (entry.freed == 0 || entry.freed > slot_.txn_id)
      walk_.report(Finding::PendingFreeTransactionOutOfBounds, {id, i, entry.freed, slot_.txn_id});
    const auto [listed, is_new] = free_pages_.emplace(entry.page, id);
    if (!is_new) walk_.report(Finding::DuplicatePendingFreeEntry, {entry.page, listed->second, id});
    listed.value() = id;
  }
  return true;
}

}  // namespace

IntegrityReport integrity_check(TxnManager& manager, const CancelFlag* cancel) {
  poll_cancel(cancel);
  const WriterLock no_writer = manager.lock_writer();
  const FileHeader header = FileHeader::read(manager.io());
  const bool v1_required = manager.v1_required() || (header.format_flags & FileHeader::kV1Required) != 0;
  const size_t active = header.active_slot_byte & FileHeader::kActiveSlot;
  const TxnId in_force = manager.current_slot().txn_id;

  IntegrityReport report;
  for (const size_t place : {active, 1 - active}) {
    const CommitSlot& slot = header.slots[place];
    if (!check_slot(slot, place, manager, v1_required, report) || slot.txn_id == 0) continue;
    if (slot.txn_id > in_force) continue;  // of a commit that failed: its pages count as free
    if (place != active && slot.encode() == header.slots[active].encode()) continue;
    CommitCheck check(manager, slot, cancel, report);
    check.run();
    if (place == active) report.lost_pages = check.lost_pages();
  }
  return report;
}

}  // namespace vorlane
