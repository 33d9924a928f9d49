#include "sql/encoding/row_excerpt.h"

#include <algorithm>

#include "base/byte_order.h"
#include "base/eager.h"
#include "buffer/excerpt_cache.h"
#include "sql/encoding/row_codec.h"

namespace vorlane {
namespace {

// Of a subject or an address, but of no text that is read for itself.
constexpr size_t kLongestCell = unless_eager(256, 32);
constexpr size_t kHead = 12;  // missing_ and seen_

constexpr uint64_t bit_of(size_t slot) noexcept { return uint64_t{1} << std::min<size_t>(slot, 63); }

}  // namespace

RowExcerpt::RowExcerpt(std::string_view bytes) noexcept {
  if (bytes.empty()) return;
  missing_ = load_le<uint64_t>(bytes.data());
  seen_ = load_le<uint32_t>(bytes.data() + sizeof missing_);
  row_ = bytes.substr(kHead);
}

bool RowExcerpt::has(std::span<const uint32_t> slots) const noexcept {
  return !row_.empty() &&
         std::ranges::none_of(slots, [this](size_t slot) { return missing_ & bit_of(slot); });
}

void RowExcerpt::write(std::string_view beginning, std::string& excerpt) {
  excerpt.clear();
  if (!StoredRow::has_bitmap(beginning)) return;
  const StoredRow row(beginning);
  excerpt.assign(kHead, '\0');
  excerpt.append(beginning, 0, row.first_cell());
  uint64_t missing = 0;
  size_t place = row.first_cell();
  bool goes_on = true;
  for (size_t slot = 0; slot < row.slots(); ++slot) {
    if (row.is_null(slot)) continue;
    const size_t end = goes_on ? row.cell_end(place) : SIZE_MAX;
    if (end > beginning.size()) {
      goes_on = false;
      missing |= bit_of(slot);
    } else if (end - place > kLongestCell) {
      missing |= bit_of(slot);
      excerpt += beginning[place];
      append_le<uint32_t>(excerpt, 0);
    } else {
      excerpt.append(beginning, place, end - place);
    }
    place = end;
    goes_on = goes_on && excerpt.size() + kLongestCell <= ExcerptCache::kLongest;
  }
  store_le<uint64_t>(excerpt.data(), missing);
  store_le<uint32_t>(excerpt.data() + sizeof missing, static_cast<uint32_t>(beginning.size()));
}

}  // namespace vorlane
