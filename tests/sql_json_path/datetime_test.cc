#include <gtest/gtest.h>

#include "sql_json_path/evaluate.h"

namespace vorlane {
namespace {

constexpr const char* kNotRecognized = "";  // every refusal says the same

TEST(PathDatetime, ReadsTextsWithoutTemplate) {
  const struct {
    const char* text;
    const char* result;
  } cases[] = {
      {" 2024-02-29 ", "2024-02-29"},
      {"2023-02-29", kNotRecognized},
      {"2024-01-01T10:00:00Z", "2024-01-01T10:00:00+00:00"},
      {"2024-01-01 10:00:00UTC", "2024-01-01T10:00:00+00:00"},
      {"2024-01-01 10:00:00 UTC", kNotRecognized},
      {"10:00:00est", "10:00:00-05:00"},
      {"10:00:00xyz", kNotRecognized},
      {"2024-07-01 12:00:00ART", "2024-07-01T12:00:00-03:00"},
      {"1985-07-01 12:00:00MSK", "1985-07-01T12:00:00+03:00"},
      {"12:00:00+3", "12:00:00+03:00"},
      {"12:00:00 3:7", "12:00:00+03:07"},
      {"12:00:00+16", kNotRecognized},
      {"12:00:00+03:00:00", kNotRecognized},
      {"12:00+03", kNotRecognized},
      {"2024-01-01 10:00:00 5:30", "2024-01-01T10:00:00+05:30"},
      {"2024-01-01 10:00:00+0530", kNotRecognized},
      {"2024-01-01 10:00:00.120", "2024-01-01T10:00:00.12"},
      {"2024-01-01 10:00:00.1234567", kNotRecognized},
      {"24:00:00", kNotRecognized},
      {"-0044-03-15", "-0043-03-15"},
      {"-4714-11-24", "-4713-11-24"},
      {"-4714-11-23", kNotRecognized},
      {"-0000-01-01", "0001-01-01"},
      {"+12024-01-01", "12024-01-01"},
      {"5874897-12-31", "5874897-12-31"},
      {"5874898-01-01", kNotRecognized},
      {"294276-12-31 23:59:59", "294276-12-31T23:59:59"},
      {"294277-01-01 00:00:00", kNotRecognized},
      {"294276-12-31 23:59:59-01", kNotRecognized},
      {"", kNotRecognized},
  };
  for (const auto& [text, result] : cases) {
    const std::string quoted = '"' + std::string(text) + '"';
    const std::string expected = result == kNotRecognized ? "datetime format is not recognized: " + quoted
                                                          : '"' + std::string(result) + '"';
    EXPECT_EQ(evaluate(quoted, "$.datetime()"), expected);
  }
}

TEST(PathDatetime, ReadsTextsByTemplate) {
  const struct {
    const char* format;
    const char* text;
    const char* result;
  } cases[] = {
      {"YYYY-MM-DD", " 2024-02-29 ", R"("2024-02-29")"},
      {"YYYY-MM-DD", "2024-02-30", "invalid datetime input: date: there is no such day"},
      {"YYYY-MM-DD", "2024/02/29", R"(unmatched format character "-")"},
      {"YYYY-MM-DD", "2024-01-01x", "trailing characters remain in input string after datetime format"},
      {"YYYY-MM-DD", "2024-01", "input string is too short for datetime format"},
      {"yy-mm-dd", "99-01-01", R"("2099-01-01")"},
      {"Y-MM-DD", "5-01-01", R"("2025-01-01")"},
      {"HH12:MI PM", "10:30 AM", R"("22:30:00")"},
      {"PM HH", "PM 12", R"("12:00:00")"},
      {"AM", "A", "invalid datetime input: expected AM marker"},
      {"HH24:MI", "9:30", R"(invalid value "9:" for "HH24")"},
      {"HH24:MI", "24:00", "invalid datetime input: time: there is no such time of day"},
      {"YYYY-MM-DDTHH24:MI:SS", "", R"(invalid datetime format separator: "H")"},
      {R"(YYYY-MM-DD\"T\"HH24:MI:SS)", "2024-01-01T10:00:00", R"("2024-01-01T10:00:00")"},
      {"YYYY-MM-DD HH24:MI:SS TZH:TZM", "2024-01-01 10:00:00 -05:30", R"("2024-01-01T10:00:00-05:30")"},
      {"HH24:MI TZH:TZM", "10:00 -00:30", R"("10:00:00-00:30")"},
      {"HH24 TZ", "10 +02:30", R"("10:00:00+02:30")"},
      {"YYYY TZH", "", "datetime format is zoned but not timed"},
      {"TZH:TZM", "", "invalid datetime template: template has no date or time fields"},
      {R"(YYYY\"x)", "", "invalid datetime template: unterminated literal"},
      {"YYYYSP", "", "template directive SP is not supported by jsonpath"},
      {"FMDDth MONTH YYYY", "07 december 2024", R"("2024-12-07")"},
      {"DD Mon YYYY", "01 jAn 2024", R"("2024-01-01")"},
      {"Mon DD", "Xyz 01", "invalid datetime input: unknown month: Xyz"},
      {"Month", "Xyz 01 2024", "invalid datetime input: unknown month: Xyz 01 202"},
      {"Day, RM YYYY", "Mon, viii 2024", R"("2024-08-01")"},
      {"DY", "xyz", "invalid datetime input: unknown weekday"},
      {"RM", "A", "invalid datetime input: invalid roman month"},
      {"J", "99999999999999999999", "invalid datetime input: expected digits"},
      {"YYYY BC", "0044 BC", R"("-0043-01-01")"},
      {"HH24:MI:SS.FF3", "10:00:00.5", "input string is too short for datetime format"},
      {"HH24:MI:SS.MS", "10:00:00.500", R"("10:00:00.5")"},
      {"SSSSS", "43200", R"("12:00:00")"},
  };
  for (const auto& [format, text, result] : cases)
    EXPECT_EQ(evaluate('"' + std::string(text) + '"', "$.datetime(\"" + std::string(format) + "\")"), result)
        << format << "  " << text;
}

TEST(PathDatetime, BecomesAnotherKind) {
  const struct {
    const char* zone;  // empty without the right to use one
    const char* text;
    const char* path;
    const char* result;
  } cases[] = {
      {"", "2024-03-01T10:00:00", "$.date()", R"("2024-03-01")"},
      {"", "2024-03-01T10:00:00.5", "$.time()", R"("10:00:00.5")"},
      {"", "2024-03-01", "$.timestamp()", R"("2024-03-01T00:00:00")"},
      {"", "10:00:00", "$.date()", R"(date format is not recognized: "10:00:00")"},
      {"", "2024-03-01", "$.time_tz()", R"(time_tz format is not recognized: "2024-03-01")"},
      {"", "x", "$.timestamp_tz()", R"(timestamp_tz format is not recognized: "x")"},
      {"", "2024-03-01", "$.timestamp_tz()",
       "cannot convert value from date to timestamptz without time zone usage"},
      {"", "10:00:00", "$.time_tz()", "cannot convert value from time to timetz without time zone usage"},
      {"", "5874897-12-31", "$.timestamp()", R"(timestamp format is not recognized: "5874897-12-31")"},
      {"Europe/Berlin", "2024-03-31 02:30:00", "$.timestamp_tz()", R"("2024-03-31T02:30:00+01:00")"},
      {"Europe/Berlin", "2024-10-27 02:30:00", "$.timestamp_tz()", R"("2024-10-27T02:30:00+01:00")"},
      {"Europe/Berlin", "2024-07-01 23:30:00Z", "$.date()", R"("2024-07-02")"},
      {"Europe/Berlin", "2024-07-01 23:30:00Z", "$.timestamp()", R"("2024-07-02T01:30:00")"},
      {"Europe/Berlin", "2024-07-01 23:30:00Z", "$.time_tz()", R"("01:30:00+02:00")"},
      {"America/New_York", "10:00:00", "$.time_tz()", R"("10:00:00-04:00")"},
      {"", "10:00:00.1235", "$.time(3)", R"("10:00:00.124")"},
      {"", "23:59:59.9995", "$.time(3)", R"("24:00:00")"},
      {"", "10:00:00.123456", "$.time(9)", R"("10:00:00.123456")"},
      {"", "2000-01-01 00:00:00.5", "$.timestamp(0)", R"("2000-01-01T00:00:01")"},
      {"", "1999-12-31 23:59:58.5", "$.timestamp(0)", R"("1999-12-31T23:59:58")"},
      {"", "2024-01-01 10:00:00.7+5:30", "$.timestamp_tz(0)", R"("2024-01-01T10:00:01+05:30")"},
      {"", "294276-12-31 23:59:59.9", "$.timestamp(0)", "invalid datetime input: 294276-12-31T23:59:59.9"},
      {"", "10:00:00", "$.time(3000000000)",
       "time precision of jsonpath item method .time() is out of range for type integer"},
      {"", "2024-03-01", "$.date().date()", "jsonpath item method .date() can only be applied to a string"},
      {"", "2024-03-01", "$.date().type()", R"("date")"},
      {"", "2024-03-01", "$.date().string().type()", R"("string")"},
      {"", "2024-03-01", "$.date()[0].**.size()", "1"},
  };
  for (const auto& [zone, text, path, result] : cases)
    EXPECT_EQ(evaluate('"' + std::string(text) + '"', path, *zone == '\0' ? PathSession() : session_in(zone)),
              result)
        << text << "  " << path;
  EXPECT_EQ(evaluate("42", "$.datetime()"),
            "jsonpath item method .datetime() can only be applied to a string");
}

TEST(PathDatetime, ComparesByItsMeaning) {
  const struct {
    const char* test;  // @ and $ stand for .datetime() of two texts
    const char* plain;
    const char* in_berlin;
  } cases[] = {
      {"2024-01-01 < 2024-01-01 00:00:01", "true", "true"},
      {"2024-01-01 == 2024-01-01 00:00:00", "true", "true"},
      {"10:00:00 < 10:00:00.5", "true", "true"},
      {"10:00:00 == 2024-01-01", "null", "null"},
      {"12:00:00+2 > 12:00:00+3", "true", "true"},
      {"12:00:00+2 > 10:00:00Z", "false", "false"},
      {"12:00:00+2 < 10:00:00Z", "true", "true"},
      {"2024-01-01 10:00:00+2 == 2024-01-01 08:00:00Z", "true", "true"},
      {"2024-01-01 == 2023-12-31 23:00:00Z",
       "cannot convert value from date to timestamptz without time zone usage", "true"},
      {"2023-12-31 23:00:00Z == 2024-01-01 00:00:00",
       "cannot convert value from timestamp to timestamptz without time zone usage", "true"},
      {"12:00:00 == 12:00:00+2", "cannot convert value from time to timetz without time zone usage", "true"},
      {"12:00:00+2 == 2024-01-01", "cannot convert value from date to timestamptz without time zone usage",
       "null"},
  };
  for (const auto& [test, plain, in_berlin] : cases) {
    const std::string_view text = test;
    const size_t op = text.find_first_of("<>=");
    const size_t right = text.find(' ', op);
    const std::string path =
        "$[0].datetime() " + std::string(text.substr(op, right - op)) + " $[1].datetime()";
    const std::string document =
        "[\"" + std::string(text.substr(0, op - 1)) + "\",\"" + std::string(text.substr(right + 1)) + "\"]";
    EXPECT_EQ(evaluate(document, path), plain) << test;
    EXPECT_EQ(evaluate(document, path, session_in("Europe/Berlin")), in_berlin) << test;
  }
}

}  // namespace
}  // namespace vorlane
