#include <array>

#include "base/utf8.h"
#include "txn/tree/free_tree.h"
#include "txn/tree/overflow_chain.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

void check_sizes(std::string_view key, std::string_view value) {
  WriteTxn::check_key_size(key);
  if (value.size() > OverflowRef::kMaxLength)
    throw StorageError(StorageError::ValueTooLarge, value.size(), OverflowRef::kMaxLength);
}

std::optional<OverflowRef> chain_of(const LeafCell& cell) {
  if (cell.type != ValueType::Overflow) return std::nullopt;
  return OverflowRef::decode(cell.value);
}

}  // namespace

void WriteTxn::check_key_size(std::string_view key) {
  if (key.size() > kMaxKey) throw StorageError(StorageError::KeyTooLarge, key.size(), kMaxKey);
}

BTree WriteTxn::tree_of(OpenTable& table) {
  if (!table.exists()) throw StorageError(StorageError::TableNotFound, to_utf8_lossy(table.name));
  return BTree(pages_, table.tree);
}

bool WriteTxn::get(OpenTable& table, std::string_view key, std::string& value) {
  check();
  BTree tree = tree_of(table);
  return tree.find(key) && read_value(tree.cell(), value);
}

bool WriteTxn::has(OpenTable& table, std::string_view key) {
  check();
  BTree tree = tree_of(table);
  return tree.find(key) && tree.cell().type != ValueType::Tombstone;
}

bool WriteTxn::insert(OpenTable& table, std::string_view key, std::string_view value) {
  check();
  check_sizes(key, value);
  spill_beyond();
  BTree tree = tree_of(table);
  const bool is_known = find_entry(tree, table, key);
  put(tree, is_known, key, value);
  ++table.changes;
  return !is_known;
}

bool WriteTxn::insert_if_absent(OpenTable& table, std::string_view key, std::string_view value) {
  check();
  check_sizes(key, value);
  spill_beyond();
  BTree tree = tree_of(table);
  if (find_entry(tree, table, key)) return false;
  put(tree, false, key, value);
  ++table.changes;
  return true;
}

bool WriteTxn::remove(OpenTable& table, std::string_view key) {
  check();
  spill_beyond();
  BTree tree = tree_of(table);
  if (!find_entry(tree, table, key)) return false;
  change([&] {
    const std::optional<OverflowRef> chain = chain_of(tree.cell());
    if (manager_.options().secure_delete)
      tree.remove_without_trace();
    else
      tree.remove();
    if (chain) free_overflow_chain(pages_, chain->first_page, 0, limits.cancel.get());
  });
  table.verified_key.reset();
  ++table.changes;
  return true;
}

bool WriteTxn::find_entry(BTree& tree, OpenTable& table, std::string_view key) {
  if (!tree.find(key)) return false;
  if (tree.cell().type != ValueType::Tombstone) [[likely]]
    return true;
  change([&] {
    ++table.tree.entry_count;  // which leaves tombstones out
    tree.remove();
  });
  return tree.find(key);
}

void WriteTxn::put(BTree& tree, bool is_known, std::string_view key, std::string_view value) {
  change([&] {
    const CancelFlag* const cancel = limits.cancel.get();
    const std::optional<OverflowRef> old_chain = is_known ? chain_of(tree.cell()) : std::nullopt;
    ChainEnd kept;
    std::array<char, OverflowRef::kSize> reference;
    LeafCell cell{key, ValueType::Inline, value};
    if (value.size() > kMaxInlineValue) {
      if (old_chain) kept = find_common_end(pages_, *old_chain, value, cancel);
      reference = write_overflow_chain(pages_, value, kept, cancel).encode();
      cell = {key, ValueType::Overflow, {reference.data(), reference.size()}};
    }
    if (!is_known) return tree.insert(cell);
    tree.replace(cell);
    if (old_chain) free_overflow_chain(pages_, old_chain->first_page, kept.page, cancel);
  });
}

}  // namespace vorlane
