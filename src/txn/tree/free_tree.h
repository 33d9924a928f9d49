#pragma once

#include "base/cancel.h"
#include "base/ids.h"
#include "txn/write_pages.h"

namespace vorlane {

// Both free pages that nothing leads to any more. When they fail, some pages are freed.

void free_overflow_chain(WritePages& pages, PageId first, const CancelFlag* cancel);

// The tree with all its long values.
void free_tree(WritePages& pages, PageId root, const CancelFlag* cancel);

}  // namespace vorlane
