#include "txn/tree/tree_walk.h"

#include "base/storage_error.h"
#include "page/branch_node.h"

namespace vorlane {

PageId TreeWalk::next() {
  const PageId id = waiting_.back();
  waiting_.pop_back();
  if (!met_.insert(id)) throw StorageError(StorageError::DatabaseCorrupted);
  return id;
}

bool TreeWalk::enter(const Page& page) {
  if (page.page_type() == PageType::Leaf) return false;
  if (page.page_type() != PageType::Branch) throw_invalid_page_type(page);
  for (size_t child = page.num_cells() + 1; child-- > 0;)
    waiting_.push_back(branch_node::child_at(page, child));
  return true;
}

}  // namespace vorlane
