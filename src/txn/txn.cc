#include "txn/txn.h"

#include "base/storage_error.h"
#include "base/utf8.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {

TreeInfo Txn::open_tree(std::string_view name) {
  check();
  const std::optional<TreeInfo> tree = find_tree(name);
  if (!tree) throw StorageError(StorageError::TableNotFound, to_utf8_lossy(name));
  return *tree;
}

bool Txn::get(const TreeInfo& tree, std::string_view key, std::string& value) {
  check();
  const std::optional<LeafCell> cell = find_cell(*this, tree.root, key);
  return cell && read_value(*cell, value);
}

bool Txn::read_value(const LeafCell& cell, std::string& value) {
  switch (cell.type) {
    case ValueType::Tombstone:
      return false;
    case ValueType::Overflow:
      read_overflow(OverflowRef::decode(cell.value), value);
      return true;
    case ValueType::Inline:
      break;
  }
  if (limits.budget != nullptr) limits.budget->test(cell.value.size());
  value.assign(cell.value);
  return true;
}

}  // namespace vorlane
