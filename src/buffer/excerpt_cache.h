#pragma once

#include <tsl/robin_map.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/hash.h"
#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// Excerpts of long values, by the first page of each: what readers want again and again of a row with a photo
// or a vector. They are a hundredth as long as the pages from which they were taken, and lie one behind the
// other in the order in which a scan has met them. What they say is the affair of those who write them.
//
// When all blocks are full, one that was not asked since it was last spared is emptied, and chance says where
// the search for it begins. So a scan of more than there is room for finds a part of it again the next time.
//
// It has no lock: the owner lets one thread in at a time.
class ExcerptCache {
 public:
  static constexpr size_t kLongest = 1024;

  explicit ExcerptCache(size_t most_blocks) noexcept : most_blocks_(most_blocks) {}  // of a page each

  // Empty when there is none. Good until the next change.
  std::string_view find(PageId first_page) noexcept;

  // Replaces what is there. One that is too long, or finds no memory, is left out.
  void put(PageId first_page, std::string_view excerpt) noexcept;
  void remove(PageId first_page) noexcept;

 private:
  struct Block {
    PagePtr memory = Page::make_raw();  // which is wiped when it is given back
    std::vector<PageId> ids = {};       // whose excerpts were written here
    bool was_asked = false;
  };
  struct Place {
    uint32_t block;
    uint16_t offset, size;
  };

  char* bytes_of(const Place& place) noexcept;
  void begin_block();
  size_t choose_victim() noexcept;

  size_t most_blocks_;
  std::vector<Block> blocks_;
  size_t filling_ = 0;       // the block that is being written,
  size_t used_ = kPageSize;  // and how much of it is
  tsl::robin_map<PageId, Place, NumberHash> places_;
  uint32_t chance_ = 1;
};

}  // namespace vorlane
