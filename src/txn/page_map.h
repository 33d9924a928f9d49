#pragma once

#include <tsl/robin_map.h>

#include "base/hash.h"
#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// The pages that one transaction holds.
using PageMap = tsl::robin_map<PageId, PagePtr, NumberHash>;

}  // namespace vorlane
