#include "base/array_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string_view>
#include <vector>

#include "base/growing_memory.h"
#include "base/worker_pool.h"
#include "support/resident_memory.h"

namespace vorlane {
namespace {

TEST(ArrayMemory, ArraysOfAllSizesKeepTheirBytesAndGoBackToTheSystem) {
  constexpr size_t kArrays = 120;
  const auto mark = [](size_t i) { return static_cast<char>(1 + i); };
  const auto is_intact = [&](const GrowingMemory& array, size_t size, size_t i) {
    const std::string_view bytes(static_cast<const char*>(array.data()), size);
    return bytes.find_first_not_of(mark(i)) == std::string_view::npos;
  };
  [[maybe_unused]] const long before = resident_megabytes();

  std::vector<GrowingMemory> arrays(kArrays);
  parallel_for(kArrays, [&](size_t i) {
    for (size_t size = 1000 + i; size < 1000 + 300 * i * i; size += size / (1 + i % 3)) {
      const size_t filled = arrays[i].size();
      arrays[i].grow(size);
      EXPECT_TRUE(is_intact(arrays[i], filled, i)) << i;
      std::memset(arrays[i].data(), mark(i), arrays[i].size());
    }
  });
  for (size_t i = 0; i < kArrays; ++i) EXPECT_TRUE(is_intact(arrays[i], arrays[i].size(), i)) << i;
  arrays.clear();
#ifndef __SANITIZE_ADDRESS__  // which keeps freed memory
  EXPECT_LT(resident_megabytes() - before, 24);
#endif
}

}  // namespace
}  // namespace vorlane
