#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "page/overflow.h"
#include "txn/btree.h"
#include "txn/file_header.h"
#include "txn/manager.h"
#include "txn/overflow_chain.h"

namespace vorlane {

// Commits trees for tests of reading: the least that leaves a sound file. No page is ever used again.
class TreeWriter {
 public:
  explicit TreeWriter(TxnManager& manager)
      : manager_(manager),
        start_(manager.start_write()),
        pages_(start_.txn_id, start_.allocator,
               [&manager](PageId id) { return manager.pages().fetch_page(id); }) {
    directory_.root = start_.base.catalog_root;
    directory_.entry_count = manager.begin_read()->table_names().size();
  }

  void put(const std::string& table, std::string_view key, std::string_view value) {
    put(tree(table), {key, ValueType::Inline, value});
  }

  void put_long(const std::string& table, std::string_view key, std::string_view value) {
    const auto reference = OverflowRef{write_chain(value), static_cast<uint32_t>(value.size())}.encode();
    put(tree(table), {key, ValueType::Overflow, {reference.data(), reference.size()}});
  }

  void drop(const std::string& table) {
    BTree directory(pages_, directory_);
    if (directory.find(table)) directory.remove();
    trees_.erase(table);
  }

  // What a reader gets from a write transaction.
  std::shared_ptr<const WriteView> view() {
    WriteView view{pages_.map(), {}, directory_.root, {start_.base.root, 0, 1}};
    for (const auto& [name, tree] : trees_) view.tables[name] = {tree.root, tree.entry_count, tree.depth};
    return std::make_shared<const WriteView>(std::move(view));
  }

  // The directory learns of the new states of all trees, or, when `listed` are given, the commit slot does.
  void commit(std::vector<NamedTableEntry> listed = {}) {
    if (listed.empty())
      for (const auto& [name, tree] : trees_) record(name, {tree.root, tree.entry_count, tree.depth});
    CommitSlot slot = start_.base;
    slot.txn_id = start_.txn_id;
    slot.catalog_root = directory_.root;
    slot.total_pages = slot.high_water_mark = pages_.allocator().high_water_mark();
    slot.named_tables = std::move(listed);
    slot.seal(manager_.keys().mac_key);

    const std::vector<PagePtr> written = write_pages();
    WriterState& writer = *start_.lock;
    writer.active_slot = 1 - writer.active_slot;
    manager_.io().write_at(FileHeader::slot_place(writer.active_slot), slot.encode());
    const char byte = static_cast<char>(writer.active_slot);
    manager_.io().write_at(FileHeader::kActiveSlotPlace, {&byte, 1});
    manager_.publish(manager_.prepare(slot), pages_.allocator().freed(), written);
  }

  TableState& tree(const std::string& name) {
    const auto [tree, is_new] = trees_.try_emplace(name);
    if (is_new) tree->second = open(name);
    return tree->second;
  }

 private:
  TableState open(const std::string& name) {
    TableState tree;
    BTree directory(pages_, open_directory());
    if (directory.find(name)) {
      const TableRecord record = TableRecord::decode(directory.cell().value);
      tree.root = record.root;
      tree.depth = record.depth;
      tree.entry_count = record.entries;
    } else {
      tree.root = pages_.add(PageType::Leaf).page_id();
    }
    return tree;
  }

  TableState& open_directory() {
    if (directory_.root == kNoPage) directory_.root = pages_.add(PageType::Leaf).page_id();
    return directory_;
  }

  void record(const std::string& name, const TableRecord& record) {
    put(open_directory(), {name, ValueType::Inline, record.encode()});
  }

  void put(TableState& state, const LeafCell& cell) {
    BTree tree(pages_, state);
    tree.find(cell.key) ? tree.replace(cell) : tree.insert(cell);
  }

  PageId write_chain(std::string_view value) {
    OverflowDigest digest(static_cast<uint32_t>(value.size()));
    digest.add(value);
    PageId next = 0;
    for (size_t piece = overflow::pages_for(value.size()); piece-- > 0;) {
      Page& page = pages_.add(PageType::Overflow);
      overflow::set_payload(page, value.substr(piece * overflow::kCapacity, overflow::kCapacity));
      page.set_right_child(next);
      if (piece == 0) page.set_merkle_hash(digest.finish());
      next = page.page_id();
    }
    return next;
  }

  std::vector<PagePtr> write_pages() {
    std::vector<PagePtr> written;
    for (auto entry = pages_.map().begin(); entry != pages_.map().end(); ++entry) {
      if (entry->second->txn_id() < start_.txn_id) continue;
      Page& page = page_make_mut(entry.value());
      page.update_checksum();
      std::array<char, kSealedPageSize> sealed;
      manager_.cipher().encrypt_page(page.page_id(), page.body(), sealed);
      manager_.io().write_at(page_offset(page.page_id()), {sealed.data(), sealed.size()});
      written.push_back(entry.value());
    }
    return written;
  }

  TxnManager& manager_;
  WriteStart start_;
  WritePages pages_;
  TableState directory_;
  std::map<std::string, TableState> trees_;
};

}  // namespace vorlane
