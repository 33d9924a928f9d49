#include "base/parse_float.h"

#include <gtest/gtest.h>

#include <cmath>

namespace vorlane {
namespace {

TEST(ParseFloat, GoesToTheNearestFloatOrToTheEnds) {
  const std::string tiny = "0." + std::string(400, '0') + "1";
  const std::string huge = "1" + std::string(400, '0');
  const struct {
    std::string text;
    double value;
  } cases[] = {{"-12.5e1", -125},
               {"0.1", 0.1},
               {"1e-400", 0},
               {"1e400", INFINITY},
               {"-1E+400", -INFINITY},
               {tiny, 0},
               {tiny + "e400", 0.1},
               {huge, INFINITY},
               {huge + "e-400", 1},
               {"0e999", 0},
               {"5e-324", 5e-324},
               {huge + "e-900", 0},
               {"1e99999999999", INFINITY},
               {"1e-99999999999999999999", 0}};
  for (const auto& [text, value] : cases) EXPECT_EQ(parse_decimal_float(text), value) << text;
  EXPECT_TRUE(std::signbit(*parse_decimal_float("-1e-400")));
  for (const char* text : {"", "-", "1 ", "+1", "1e", "x"})
    EXPECT_EQ(parse_decimal_float(text), std::nullopt);
}

}  // namespace
}  // namespace vorlane
