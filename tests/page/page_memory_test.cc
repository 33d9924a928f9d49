#include "page/page_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string_view>
#include <vector>

#include "base/worker_pool.h"
#include "support/resident_memory.h"

namespace vorlane {
namespace {

bool is_filled_with(const void* page, char byte) {
  return std::string_view(static_cast<const char*>(page), kPageMemorySize).find_first_not_of(byte) ==
         std::string_view::npos;
}

TEST(PageMemory, ManyPagesAreWipedAndGoBackToTheSystem) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer keeps freed memory and lets nobody read it";
#endif
  constexpr size_t kPages = 16'000, kKeptEvery = 100;  // 125 MB, and some are kept in every slab
  const auto mark = [](size_t i) { return static_cast<char>(1 + i % 127); };
  std::vector<void*> pages(kPages);
  const auto take = [&](size_t i) { pages[i] = std::memset(take_page_memory(), mark(i), kPageMemorySize); };
  const auto give = [&](size_t i) {
    EXPECT_TRUE(is_filled_with(pages[i], mark(i))) << i;
    give_page_memory(pages[i]);
  };
  const auto for_most = [&](const auto& action) {
    parallel_for(kPages, [&](size_t i) {
      if (i % kKeptEvery != 0) action(i);
    });
  };
  const long before = resident_megabytes();

  for (size_t i = 0; i < kPages; ++i) take(i);
  for_most(give);
  EXPECT_TRUE(is_filled_with(pages[kPages / 2 + 1], 0));
  return_free_memory();
  EXPECT_LT(resident_megabytes() - before, 16);

  for_most(take);
  parallel_for(kPages, give);
  const auto kept_by_threads = static_cast<long>(3 * worker_count());  // a slab each, and spares
  EXPECT_LT(resident_megabytes() - before, 76 + kept_by_threads) << "all but 52 MB of empty slabs go unasked";
  return_free_memory();
  EXPECT_LT(resident_megabytes() - before, 32 + kept_by_threads);
}

}  // namespace
}  // namespace vorlane
