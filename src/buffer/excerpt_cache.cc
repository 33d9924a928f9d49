#include "buffer/excerpt_cache.h"

#include <cstring>
#include <new>
#include <utility>

namespace vorlane {

std::string_view ExcerptCache::find(PageId first_page) noexcept {
  const auto found = places_.find(first_page);
  if (found == places_.end()) return {};
  const Place& place = found->second;
  Block& block = blocks_[place.block];
  block.was_asked = true;
  return {reinterpret_cast<const char*>(block.memory->body().data()) + place.offset, place.size};
}

void ExcerptCache::put(PageId first_page, std::string_view excerpt) noexcept {
  remove(first_page);
  if (excerpt.empty() || excerpt.size() > kLongest || most_blocks_ == 0) return;
  try {
    if (used_ + excerpt.size() > kPageSize) begin_block();
    const Place place{static_cast<uint32_t>(filling_), static_cast<uint16_t>(used_),
                      static_cast<uint16_t>(excerpt.size())};
    blocks_[filling_].ids.push_back(first_page);
    places_.emplace(first_page, place);
    excerpt.copy(bytes_of(place), excerpt.size());
    used_ += excerpt.size();
  } catch (const std::bad_alloc&) {
  }
}

void ExcerptCache::remove(PageId first_page) noexcept {
  const auto found = places_.find(first_page);
  if (found == places_.end()) return;
  explicit_bzero(bytes_of(found->second), found->second.size);
  places_.erase(found);
}

char* ExcerptCache::bytes_of(const Place& place) noexcept {
  return reinterpret_cast<char*>(page_make_mut(blocks_[place.block].memory).body().data()) + place.offset;
}

void ExcerptCache::begin_block() {
  if (blocks_.size() < most_blocks_) {
    blocks_.emplace_back();
    filling_ = blocks_.size() - 1;
  } else {
    Block empty;
    filling_ = choose_victim();
    for (const PageId id : blocks_[filling_].ids)
      if (const auto place = places_.find(id); place != places_.end() && place->second.block == filling_)
        places_.erase(place);
    blocks_[filling_] = std::move(empty);
  }
  used_ = 0;
}

size_t ExcerptCache::choose_victim() noexcept {
  chance_ = chance_ * 1'664'525 + 1'013'904'223;
  size_t victim = uint64_t{chance_} * blocks_.size() >> 32;
  while (std::exchange(blocks_[victim].was_asked, false)) victim = (victim + 1) % blocks_.size();
  return victim;
}

}  // namespace vorlane
