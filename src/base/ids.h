#pragma once

#include <cstdint>

namespace vorlane {

// The number of a page in its database file.
using PageId = uint32_t;

// The number of a commit; larger is later.
using TxnId = uint64_t;

// Never the number of a page: it stands for "no page".
inline constexpr PageId kNoPage = 0xFFFFFFFF;

}  // namespace vorlane
