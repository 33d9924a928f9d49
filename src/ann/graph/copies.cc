#include "ann/graph/copies.h"

#include <algorithm>
#include <numeric>

#include "ann/distance.h"
#include "base/hash.h"
#include "base/ordered_set.h"

namespace vorlane {
namespace {

struct HashedPoint {
  uint64_t hash;
  uint32_t point;

  auto operator<=>(const HashedPoint&) const = default;
};

}  // namespace

Copies::Copies(const Points& points, const CancelFlag* cancel) {
  const auto hash_of = [&](uint32_t point) {
    uint64_t hash = points.cells.cell_of(point);
    for (const float value : points.vector(point)) hash = combine_hash(hash, distance_key(value));
    return hash;
  };
  SecretVector<HashedPoint> hashed(points.size());
  for_each_row(points.size(), points.dim, cancel, [&](size_t row) {
    const auto point = static_cast<uint32_t>(row);
    hashed[row] = {hash_of(point), point};
  });
  std::ranges::sort(hashed);
  CancelTicker ticker(cancel);
  for (size_t i = 1; i < hashed.size(); ++i) {
    ticker.tick();
    const uint32_t last = hashed[i - 1].point, point = hashed[i].point;
    if (hashed[i].hash != hashed[i - 1].hash ||
        !std::ranges::equal(points.vector(point), points.vector(last)) ||
        points.cells.cell_of(point) != points.cells.cell_of(last))
      continue;
    if (firsts_.empty()) {
      firsts_.resize(points.size());
      next_.resize(points.size(), kNone);
      std::iota(firsts_.begin(), firsts_.end(), 0);
    }
    firsts_[point] = firsts_[last];
    next_[last] = point;
  }
}

void Copies::offer(const VectorQuery& query, std::span<const Scored> met, size_t k,
                   Nearest& candidates) const {
  if (firsts_.empty()) {
    for (const Scored scored : met) query.offer(scored, candidates);
    return;
  }
  std::vector<Scored> firsts;  // each once, though a walk may meet copies too
  for (const Scored scored : met) firsts.emplace_back(scored.distance(), first_of(scored.point()));
  make_ordered_set(firsts);
  for (const Scored first : firsts) {
    size_t left = k;
    for (uint32_t point = first.point(); point != kNone && left != 0; point = next_[point]) {
      const Scored copy(first.distance(), point);
      if (!candidates.wants(copy)) break;  // nor those behind it
      if (!query.shows(point)) continue;
      candidates.offer(copy);
      --left;
    }
  }
}

}  // namespace vorlane
