#include "sql/value/value_text.h"

#include <gtest/gtest.h>

#include <limits>

namespace vorlane {
namespace {

TEST(ValueText, WritesBothForms) {
  const struct {
    Value value;
    const char* text;
    const char* display;
  } cases[] = {
      {Value(), "", "NULL"},
      {Value::integer(-5), "-5", "-5"},
      {Value::real(2), "2.0", "2.0"},
      {Value::real(-0.0), "-0.0", "-0.0"},
      {Value::real(1e-7), "0.0000001", "0.0000001"},
      {Value::real(1e23), "99999999999999991611392.0", "99999999999999991611392.0"},
      {Value::real(-std::numeric_limits<double>::infinity()), "-inf", "-inf"},
      {Value::blob(std::string_view("\0\xAB", 2)), "00AB", "X'00AB'"},
      {Value::boolean(true), "TRUE", "TRUE"},
      {Value::date(0), "1970-01-01", "1970-01-01"},
      {Value::array({Value::integer(1), Value(), Value::text("a\"\\"), Value::array({})}),
       "{1,NULL,\"a\\\"\\\\\",{}}", "{1,NULL,\"a\\\"\\\\\",{}}"},
      {Value::vector(std::vector<float>{1, 0.5F, -0.0F, 123456790.0F, 1e-5F}), "[1,0.5,-0,123456790,0.00001]",
       "[1,0.5,-0,123456790,0.00001]"},
  };
  for (const auto& [value, text, display] : cases) {
    EXPECT_EQ(value_to_text(value), text);
    EXPECT_EQ(value_to_display(value), display);
  }
  EXPECT_EQ(value_to_display(Value::array({Value::jsonb("\xFF"), Value::tsvector("")})),
            "{<invalid jsonb>,<invalid tsvector>}");
  EXPECT_ANY_THROW(value_to_text(Value::tsvector("")));
}

}  // namespace
}  // namespace vorlane
