#pragma once

#include "base/cancel.h"
#include "base/ids.h"
#include "txn/write_pages.h"

namespace vorlane {

// These free pages that nothing leads to any more. When they fail, some pages are freed.

// Up to the page `end`, which a new chain keeps; 0: all.
void free_overflow_chain(WritePages& pages, PageId first, PageId end, const CancelFlag* cancel);

// The tree with all its long values.
void free_tree(WritePages& pages, PageId root, const CancelFlag* cancel);

// The same for a tree that may be damaged, since all that it holds can be made again. What only a page leads
// to that cannot be read is lost until the database is compacted.
void free_damaged_tree(WritePages& pages, PageId root, const CancelFlag* cancel);

}  // namespace vorlane
