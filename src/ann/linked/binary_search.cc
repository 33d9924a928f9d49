#include "ann/linked/binary_search.h"

#include <bit>

namespace vorlane {
namespace {

// Sets the bits of a code that begins as zeros.
void make_code(const BinaryCodes& rotation, std::span<const float> vector, uint64_t* code) {
  SecretVector<double> values(vector.size());
  for (size_t i = 0; i < values.size(); ++i) values[i] = double{vector[i]} * rotation.signs[i];
  for (size_t half = 1; half < rotation.block_size; half *= 2) {
    for (size_t i = 0; i < values.size(); ++i) {
      if ((i & half) != 0) continue;
      const double a = values[i], b = values[i + half];
      values[i] = a + b;
      values[i + half] = a - b;
    }
  }
  for (size_t i = 0; i < values.size(); ++i) code[i / 64] |= uint64_t{values[i] >= 0} << i % 64;
}

int count_differences(std::span<const uint64_t> a, const uint64_t* b) noexcept {
  int count = 0;
  for (const uint64_t word : a) count += std::popcount(word ^ *b++);
  return count;
}

}  // namespace

BinaryCodes build_binary_codes(const Points& points) {
  BinaryCodes codes = BinaryCodes::empty(points.dim);
  codes.words.resize(points.size() * codes.code_words);
  for_each_row(points.size(), points.dim, nullptr, [&](size_t point) {
    make_code(codes, points.vector(point), &codes.words[point * codes.code_words]);
  });
  return codes;
}

std::vector<Scored> scan_binary_codes(const VectorQuery& query, const SearchGraph& graph,
                                      const SearchRoute& route, size_t pool) {
  const BinaryCodes& binary = graph.linked->binary;
  SecretVector<uint64_t> code(binary.code_words);
  make_code(binary, query.vector(), code.data());
  CancelTicker ticker(query.cancel());
  Nearest by_bits(pool);
  for (const uint32_t cell : route.cells) {
    const PointRange range = query.points().cells.points(cell);
    for (uint32_t point = range.begin; point < range.end; ++point) {
      ticker.tick();
      const int differences = count_differences(code, &binary.words[point * binary.code_words]);
      query.offer(Scored(static_cast<float>(differences), point), by_bits);
    }
  }
  Nearest by_bytes(route.list_size);
  for (const Scored scored :
       graph.score(query.points(), query.vector(), points_of(std::move(by_bits).take())))
    by_bytes.offer(scored);
  return std::move(by_bytes).take();
}

}  // namespace vorlane
