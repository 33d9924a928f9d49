#include "ann/graph/codes.h"

#include <algorithm>
#include <cmath>

#include "ann/distance.h"
#include "ann/error.h"
#include "ann/points.h"
#include "base/worker_pool.h"

namespace vorlane {
namespace {

constexpr size_t kMostSamples = 10'000;

struct ValueRange {
  float low;
  float high;
};

// Without the lowest and the highest two-hundredth, which would make the steps coarse for all others. What
// more than half of them are, as the zeros of sparse vectors, does not count for that: nothing would be left
// of what is rare.
ValueRange find_range(std::span<uint32_t> keys) {
  const auto middle = keys.begin() + static_cast<ptrdiff_t>(keys.size() / 2);
  std::nth_element(keys.begin(), middle, keys.end());
  const auto usual = static_cast<size_t>(std::ranges::count(keys, uint32_t{*middle}));
  const size_t counted = usual > keys.size() / 2 ? keys.size() - usual : keys.size();
  const auto low = keys.begin() + static_cast<ptrdiff_t>(counted / 200);
  const auto high = keys.end() - 1 - (low - keys.begin());
  std::nth_element(keys.begin(), high, keys.end());
  std::nth_element(keys.begin(), low, high);
  return {key_value(*low), key_value(*high)};
}

// Rounds halves up, as std::round would, without calling it.
uint8_t encode(float value, float min, float scale) noexcept {
  const double steps = std::clamp((double{value} - min) / scale, 0.0, 255.0);
  const int whole = static_cast<int>(steps);
  return static_cast<uint8_t>(whole + (steps - whole >= 0.5));
}

void check_reconstructed_values(const Sq8Codes& sq8) {
  const double bound = magnitude_bound(sq8.dim);
  const auto exact = [&](size_t i, float code) { return double{sq8.scales[i]} * code + sq8.mins[i]; };
  const auto fits = [&](size_t i, float code) {
    return std::abs(exact(i, code)) <= bound && std::abs(std::fma(code, sq8.scales[i], sq8.mins[i])) <= bound;
  };
  bool all_codes_fit = true;
  for (size_t i = 0; i < sq8.dim; ++i) all_codes_fit = all_codes_fit && fits(i, 0) && fits(i, 255);
  if (all_codes_fit) return;
  for (size_t at = 0; at < sq8.codes.size(); ++at) {
    if (fits(at % sq8.dim, sq8.codes[at])) continue;
    throw FennoxError(
        FennoxError::InvalidFormat,
        "SQ8 reconstructed value at flat index {} must remain finite with absolute magnitude at "
        "most {} for dimension {}, got {}",
        at, float_in_message(bound), sq8.dim, float_in_message(exact(at % sq8.dim, sq8.codes[at])));
  }
}

}  // namespace

Sq8Codes Sq8Codes::empty(size_t dim) {
  return {.dim = dim, .mins = SecretVector<float>(dim, 0), .scales = SecretVector<float>(dim, 1)};
}

Sq8Codes Sq8Codes::build(std::span<const float> vectors, size_t dim, const CancelFlag* cancel) {
  Sq8Codes sq8 = empty(dim);
  if (!are_bytes(vectors)) sq8.fit(vectors, 0, dim, cancel);
  sq8.codes.reserve(vectors.size());
  sq8.append(vectors, cancel);
  return sq8;
}

bool Sq8Codes::are_bytes(std::span<const float> vectors) noexcept {
  return std::ranges::all_of(vectors, [](float value) {
    return value >= 0 && value <= 255 && value == static_cast<float>(static_cast<int>(value));
  });
}

void Sq8Codes::fit(std::span<const float> vectors, size_t begin, size_t end, const CancelFlag* cancel) {
  const size_t count = vectors.size() / dim, samples = std::min(count, kMostSamples);
  parallel_for_ranges(end - begin, kCacheLine / sizeof(float), [&](size_t from, size_t to) {
    poll_cancel(cancel);
    SecretVector<uint32_t> keys((to - from) * samples);
    for (size_t sample = 0; sample < samples; ++sample) {
      const float* values = &vectors[sample * count / samples * dim + begin];
      for (size_t i = from; i < to; ++i) keys[(i - from) * samples + sample] = distance_key(values[i]);
    }
    for (size_t i = from; i < to; ++i) {
      const auto [low, high] = find_range(std::span(keys).subspan((i - from) * samples, samples));
      const auto scale = static_cast<float>((double{high} - low) / 255);
      mins[begin + i] = low;
      scales[begin + i] = scale > 0 ? scale : 1;  // a tiny range rounds to 0 as well
    }
  });
}

void Sq8Codes::append(std::span<const float> vectors, const CancelFlag* cancel) {
  const size_t first = codes.size();
  codes.resize(first + vectors.size());
  for_each_row(vectors.size() / dim, dim, cancel, [&](size_t row) {
    const float *values = &vectors[row * dim], *min = mins.data(), *scale = scales.data();
    for (uint8_t& code : std::span(codes).subspan(first + row * dim, dim))
      code = encode(*values++, *min++, *scale++);
  });
}

void Sq8Codes::measure(std::span<const float> vector, std::span<const uint32_t> points,
                       float* distances) const noexcept {
  // The kernel asks memory for one group of points ahead. With short codes that is too little.
  const size_t ahead = std::min<size_t>(dim, 4 * kCacheLine);
  for (const uint32_t point : points)
    for (size_t at = 0; at < ahead; at += kCacheLine) __builtin_prefetch(&codes[point * dim + at]);
  l2_squared(vector, {mins.data(), scales.data()}, {codes.data(), points}, distances);
}

double Sq8Codes::measure_error(std::span<const float> vector) const noexcept {
  double sum = 0;
  for (size_t i = 0; i < vector.size(); ++i) {
    const double error = vector[i] - (double{scales[i]} * encode(vector[i], mins[i], scales[i]) + mins[i]);
    sum += error * error;
  }
  return sum;
}

void Sq8Codes::validate() const {
  require_format(dim != 0, "SQ8 dimension must be greater than zero");
  require_format(mins.size() == dim && scales.size() == dim,
                 "SQ8 mins/scales lengths ({}/{}) must equal dimension {}", mins.size(), scales.size(), dim);
  require_format(codes.size() % dim == 0, "SQ8 code length {} must be divisible by dimension {}",
                 codes.size(), dim);
  require_identifiers(point_count(), "SQ8 point count");
  for (size_t i = 0; i < dim; ++i)
    require_format(std::isfinite(mins[i]), "SQ8 minimum for dimension {} is not finite", i);
  for (size_t i = 0; i < dim; ++i)
    require_format(std::isfinite(scales[i]) && scales[i] > 0,
                   "SQ8 scale for dimension {} must be finite and positive, got {}", i,
                   float_in_message(scales[i]));
  check_reconstructed_values(*this);
}

}  // namespace vorlane
