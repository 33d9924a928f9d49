#include "txn/commit/written_pages.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <span>
#include <vector>

#include "base/worker_pool.h"

namespace vorlane {
namespace {

uint64_t read_nonce(std::string_view sealed) noexcept {
  uint64_t nonce;
  std::memcpy(&nonce, sealed.data(), sizeof nonce);
  return nonce;
}

}  // namespace

void WrittenPages::add(PageId id, std::string_view sealed) { nonces_[id] = read_nonce(sealed); }

// A large transaction may have pages that no memory of the system holds now, and the system reads ahead only
// for those who go through the file in order and leave nothing out.
bool WrittenPages::are_in(PageIo& io) const {
  std::vector<PageId> ids;
  ids.reserve(nonces_.size());
  for (const auto& [id, nonce] : nonces_) ids.push_back(id);
  std::ranges::sort(ids);
  std::atomic<bool> is_whole = true;
  constexpr size_t kPagesPerTask = 64;
  const size_t size = ids.size() > kPagesPerTask ? kSealedPageSize : sizeof(uint64_t);
  parallel_for_ranges(ids.size(), kPagesPerTask, [&](size_t begin, size_t end) {
    std::array<char, kSealedPageSize> page;
    for (size_t i = begin; i < end; ++i) {
      io.read_at(page_offset(ids[i]), std::span(page).first(size));
      if (read_nonce({page.data(), size}) != nonces_.at(ids[i])) is_whole = false;
    }
  });
  return is_whole;
}

}  // namespace vorlane
