#pragma once

#include <string_view>

#include "page/page.h"

namespace vorlane {

// A long value lies in a chain of pages. Behind its header each has the length of its piece (32 bits) and the
// piece; its right child is the next page, 0 on the last one. Page 0 is therefore never part of a chain.
namespace overflow {

inline constexpr size_t kCapacity = kPageSize - PageHeader::kSize - 4;

constexpr size_t pages_for(size_t length) noexcept { return (length + kCapacity - 1) / kCapacity; }

// As it stands in the page: more than kCapacity is a corrupt page.
inline size_t payload_length(const Page& page) noexcept {
  return load_le<uint32_t>(page.body().data() + PageHeader::kSize);
}

std::string_view payload(const Page& page);
void set_payload(Page& page, std::string_view payload);

}  // namespace overflow
}  // namespace vorlane
