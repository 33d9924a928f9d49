#include "base/growing_memory.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

namespace vorlane {
namespace {

TEST(GrowingMemory, KeepsItsBytesFromTheHeapIntoMappings) {
  GrowingMemory memory;
  std::string expected;
  for (const size_t size : {1, 5000, (2 << 20) - 1, 2 << 20, (2 << 20) + 1, 9 << 20}) {
    memory.grow(size);
    ASSERT_GE(memory.size(), size);
    char* const bytes = static_cast<char*>(memory.data());
    ASSERT_TRUE(std::string_view(bytes, expected.size()) == expected) << size;
    expected.assign(memory.size(), static_cast<char>('a' + size % 26)).copy(bytes, memory.size());
  }
}

}  // namespace
}  // namespace vorlane
