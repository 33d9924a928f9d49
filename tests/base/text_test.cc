#include "base/text.h"

#include <gtest/gtest.h>

#include <vector>

namespace vorlane {
namespace {

// Lengths on both sides of the edge, with a last character of one to four bytes in the place that also marks.
TEST(Text, KeepsEveryLength) {
  for (const std::string end : {"a", "\x7F", "é", "€", "\U0010FFFF"}) {
    for (size_t length = 0; length < 60; ++length) {
      const std::string expected = std::string(length, 'x') + end;
      Text text(expected);
      Text copy = text;
      EXPECT_EQ(copy, Text(expected));
      const Text moved = std::move(text);
      copy = Text("other");
      EXPECT_EQ(moved.view(), expected);
      EXPECT_EQ(moved.outside(), expected.size() > Text::kInside);
    }
  }
  EXPECT_EQ(Text().view(), "");
  EXPECT_EQ(Text::secret("key").view(), "key");
}

}  // namespace
}  // namespace vorlane
