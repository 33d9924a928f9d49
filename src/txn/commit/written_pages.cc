#include "txn/commit/written_pages.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <vector>

#include "txn/commit/for_each_page.h"

namespace vorlane {
namespace {

uint64_t read_nonce(std::string_view sealed) noexcept {
  uint64_t nonce;
  std::memcpy(&nonce, sealed.data(), sizeof nonce);
  return nonce;
}

}  // namespace

void WrittenPages::add(PageId id, std::string_view sealed) { nonces_[id] = read_nonce(sealed); }

// In the order of the file, since a large transaction may have pages that no memory of the system holds now.
bool WrittenPages::are_in(PageIo& io) const {
  std::vector<PageId> ids;
  ids.reserve(nonces_.size());
  for (const auto& [id, nonce] : nonces_) ids.push_back(id);
  std::ranges::sort(ids);
  std::atomic<bool> is_whole = true;
  for_each_page(ids.size(), [&](size_t i) {
    std::array<char, sizeof(uint64_t)> begin;
    io.read_at(page_offset(ids[i]), begin);
    if (read_nonce({begin.data(), begin.size()}) != nonces_.at(ids[i])) is_whole = false;
  });
  return is_whole;
}

}  // namespace vorlane
