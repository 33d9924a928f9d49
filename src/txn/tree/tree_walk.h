#pragma once

#include <vector>

#include "base/ids.h"
#include "page/page.h"
#include "txn/page_id_set.h"

namespace vorlane {

// The order in which a whole tree is walked: a branch before its children, children in key order. Whoever
// walks gets the pages from wherever they are.
//
//   TreeWalk walk(root);
//   while (!walk.done()) {
//     const PagePtr page = ...walk.next()...;
//     if (walk.enter(*page)) continue;  // a branch
//     ...                               // the next leaf
//   }
class TreeWalk {
 public:
  explicit TreeWalk(PageId root) : waiting_{root} {}

  bool done() const noexcept { return waiting_.empty(); }

  // Throws `DatabaseCorrupted` for a page that was met before: the walk might never end.
  PageId next();

  // Whether the page is a branch; then its children are next. Throws for anything but a branch or a leaf.
  bool enter(const Page& page);

 private:
  std::vector<PageId> waiting_;  // the next is the last
  PageIdSet met_;
};

}  // namespace vorlane
