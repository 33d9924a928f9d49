#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <string_view>

#include "base/hash.h"
#include "base/ids.h"
#include "io/page_io.h"

namespace vorlane {

// What one transaction has put into the file, each page known by the nonce with which it was sealed last.
class WrittenPages {
 public:
  void add(PageId id, std::string_view sealed);
  // False when it was not there.
  bool forget(PageId id) noexcept { return nonces_.erase(id) > 0; }

  // Whether all of them still lie there.
  bool are_in(PageIo& io) const;

 private:
  tsl::robin_map<PageId, uint64_t, NumberHash> nonces_;  // the first half: that is random, too
};

}  // namespace vorlane
