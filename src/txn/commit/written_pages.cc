#include "txn/commit/written_pages.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>
#include <vector>

#include "base/eager.h"
#include "base/worker_pool.h"

namespace vorlane {
namespace {

uint64_t read_nonce(const char* sealed) noexcept {
  uint64_t nonce;
  std::memcpy(&nonce, sealed, sizeof nonce);
  return nonce;
}

}  // namespace

void WrittenPages::add(PageId id, std::string_view sealed) { nonces_[id] = read_nonce(sealed.data()); }

// Neighbours with one read. Of a large transaction the memory of the system may have lost most, and with
// reads that leave something out each page would wait for the disk.
bool WrittenPages::are_in(PageIo& io) const {
  std::vector<PageId> ids;
  ids.reserve(nonces_.size());
  for (const auto& [id, nonce] : nonces_) ids.push_back(id);
  std::ranges::sort(ids);
  std::atomic<bool> is_whole = true;
  constexpr size_t kMostNeighbours = unless_eager(64, 2);
  parallel_for_ranges(ids.size(), kMostNeighbours, [&](size_t begin, size_t end) {
    std::string bytes;
    for (size_t next; begin < end; begin = next) {
      for (next = begin + 1; next < end && ids[next] == ids[next - 1] + 1;) ++next;
      bytes.resize((next - begin - 1) * kSealedPageSize + sizeof(uint64_t));
      io.read_at(page_offset(ids[begin]), bytes);
      for (size_t i = begin; i < next; ++i)
        if (read_nonce(&bytes[(i - begin) * kSealedPageSize]) != nonces_.at(ids[i])) is_whole = false;
    }
  });
  return is_whole;
}

}  // namespace vorlane
