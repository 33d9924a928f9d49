#include "ann/random.h"

#include <bit>
#include <numeric>
#include <utility>

#include "base/byte_order.h"

namespace vorlane {
namespace {

constexpr size_t kKeyAt = 4;
constexpr size_t kKeyWords = 8;
constexpr size_t kCounterAt = 12;

inline void quarter_round(uint32_t& a, uint32_t& b, uint32_t& c, uint32_t& d) noexcept {
  d = std::rotl(d ^ (a += b), 16);
  b = std::rotl(b ^ (c += d), 12);
  d = std::rotl(d ^ (a += b), 8);
  b = std::rotl(b ^ (c += d), 7);
}

// The high half of a product, of which those are thrown away that would favour some results.
template <class Wide, class Word, class Draw>
Word draw_below(Word limit, Draw draw) noexcept {
  const Word zone = (limit << std::countl_zero(limit)) - 1;
  for (;;) {
    const Wide product = Wide{draw()} * limit;
    if (static_cast<Word>(product) <= zone) return static_cast<Word>(product >> 8 * sizeof(Word));
  }
}

}  // namespace

// PCG32 stretches the seed to a key.
SeededRandom::SeededRandom(uint64_t seed) noexcept {
  uint64_t state = split_mix(seed);
  for (size_t i = 0; i < kKeyWords; ++i) {
    state = state * 0x5851F42D4C957F2D + 0xA17654E46FBE17F3;
    state_[kKeyAt + i] =
        std::rotr(static_cast<uint32_t>((state >> 18 ^ state) >> 27), static_cast<int>(state >> 59));
  }
}

SeededRandom::SeededRandom(std::string_view key) noexcept {
  for (size_t i = 0; i < kKeyWords; ++i) state_[kKeyAt + i] = load_le<uint32_t>(&key[4 * i]);
}

uint32_t SeededRandom::below32(uint32_t limit) noexcept {
  return draw_below<uint64_t>(limit, [this] { return next32(); });
}

uint64_t SeededRandom::below64(uint64_t limit) noexcept {
  return draw_below<__uint128_t>(limit, [this] { return next64(); });
}

void SeededRandom::deal(std::span<uint32_t> list, uint32_t first) noexcept {
  std::iota(list.begin(), list.end(), first);
  for (auto left = static_cast<uint32_t>(list.size()); left >= 2; --left)
    std::swap(list[left - 1], list[below32(left)]);
}

void SeededRandom::refill() noexcept {
  Block x = state_;
  for (int round = 0; round < 12; round += 2) {
    quarter_round(x[0], x[4], x[8], x[12]);
    quarter_round(x[1], x[5], x[9], x[13]);
    quarter_round(x[2], x[6], x[10], x[14]);
    quarter_round(x[3], x[7], x[11], x[15]);
    quarter_round(x[0], x[5], x[10], x[15]);
    quarter_round(x[1], x[6], x[11], x[12]);
    quarter_round(x[2], x[7], x[8], x[13]);
    quarter_round(x[3], x[4], x[9], x[14]);
  }
  for (size_t i = 0; i < x.size(); ++i) block_[i] = x[i] + state_[i];
  if (++state_[kCounterAt] == 0) ++state_[kCounterAt + 1];
  used_ = 0;
}

}  // namespace vorlane
