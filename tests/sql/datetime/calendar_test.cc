#include "sql/datetime/calendar.h"

#include <gtest/gtest.h>

#include "sql/datetime/outcome.h"
#include "sql/datetime/text.h"
#include "sql/datetime/zone.h"
#include "sql/datetime/zone_text.h"

namespace vorlane {
namespace {

// Walks over every day from 5001 BC to 10000 AD, so both directions meet every kind of month and year.
TEST(Calendar, CountsEveryDay) {
  CivilDate expected = {-5000, 1, 1};
  for (int64_t day = days_from_civil(expected); expected.year <= 10'000; ++day) {
    ASSERT_EQ(days_from_civil(expected), day);
    ASSERT_EQ(civil_from_days(day), expected);
    if (++expected.day <= days_in_month(expected.year, expected.month)) continue;
    expected.day = 1;
    if (++expected.month <= 12) continue;
    expected.month = 1;
    ++expected.year;
  }
  EXPECT_EQ(civil_from_days(0), (CivilDate{1970, 1, 1}));
  EXPECT_EQ(civil_to_days(2024, 2, 29), 19'782);
  for (const CivilDate& missing : {CivilDate{1900, 2, 29}, {2024, 13, 1}, {2024, 4, 31}, {5'881'580, 7, 12}})
    EXPECT_EQ(civil_to_days(missing.year, missing.month, missing.day), std::nullopt);
}

int64_t seconds_of(int64_t year, int month, int day, int hour) {
  return days_from_civil({year, month, day}) * 86'400 + hour * 3600;
}

TEST(TimeZone, IsRightInEveryYear) {
  const struct {
    const char* zone;
    int64_t instant;
    const char* offset;
    const char* abbreviation;
  } cases[] = {
      {"America/New_York", seconds_of(-4712, 1, 1, 0), "-04:56:02", "LMT"},
      {"Europe/Paris", seconds_of(1900, 1, 1, 0), "+00:09:21", "PMT"},
      {"Europe/Paris", seconds_of(2024, 3, 31, 0), "+01:00", "CET"},
      {"Europe/Paris", seconds_of(2024, 3, 31, 1), "+02:00", "CEST"},
      {"Europe/Paris", seconds_of(2200, 7, 1, 0), "+02:00", "CEST"},
      {"America/New_York", seconds_of(9999, 7, 1, 0), "-04:00", "EDT"},
      {"Australia/Lord_Howe", seconds_of(9999, 1, 1, 0), "+11:00", "+11"},
      {"Europe/Dublin", seconds_of(5000, 1, 1, 0), "+00:00", "GMT"},
  };
  for (const auto& [name, instant, offset, abbreviation] : cases) {
    const TimeZone zone = parse_time_zone(name);
    const ZonePeriod period = zone.period_at(instant);
    EXPECT_EQ(format_utc_offset(period.offset), offset) << name;
    EXPECT_EQ(period.abbreviation, abbreviation) << name;
    EXPECT_EQ(zone.offset_at(instant), period.offset) << name;
  }
}

TEST(TimeZone, TellsWhatAChangeOfClocksDoes) {
  const TimeZone berlin = parse_time_zone("Europe/Berlin");
  for (const int year : {2024, 2424, 9624}) {  // the calendar repeats after 400 years
    const int64_t spring = seconds_of(year, 3, 31, 1);
    const int64_t autumn = seconds_of(year, 10, 27, 1);
    const LocalOffsets gap = berlin.offsets_of_local(spring + 3600 + 1800);
    EXPECT_EQ(gap.kind, LocalOffsets::Gap);
    EXPECT_EQ(gap.before, 3600);
    EXPECT_EQ(gap.after, 7200);
    const LocalOffsets fold = berlin.offsets_of_local(autumn + 3600 + 1800);
    EXPECT_EQ(fold.kind, LocalOffsets::Fold);
    EXPECT_EQ(fold.before, 7200);
    EXPECT_EQ(fold.after, 3600);
    EXPECT_EQ(berlin.offsets_of_local(spring).kind, LocalOffsets::Unique);
  }
  const int64_t spring = seconds_of(2024, 3, 31, 1);
  EXPECT_EQ(berlin.next_change(spring), seconds_of(2024, 10, 27, 1));
  EXPECT_EQ(berlin.previous_change(spring), seconds_of(2023, 10, 29, 1));
  EXPECT_EQ(berlin.previous_change(spring + 1), spring);
}

TEST(TimeZone, ReadsNamesAndOffsets) {
  const TextCase cases[] = {
      {" utc ", "+00:00"},
      {"Z", "+00:00"},
      {"+05:30", "+05:30"},
      {"+0530", "+05:30"},
      {"+5:30", "+05:30"},
      {"+05", "+05:00"},
      {"-03:00:15", "-03:00:15"},
      {"ASIA/kolkata", "+05:30"},
      {"Asia/Calcutta", "+05:30"},  // a former name
      {"Etc/GMT+5", "-05:00"},
      {"+16:00",
       "invalid timezone: +16:00: UTC offset +16:00 is outside PostgreSQL's -15:59:59..+15:59:59 range"},
      {"gmt-05:00",
       "invalid timezone: gmt-05:00: ambiguous POSIX form; use ISO-8601 offset like '+05:00' or a named "
       "zone"},
  };
  const auto read = [](std::string_view text) {
    return outcome([&] { return format_utc_offset(parse_time_zone(text).offset_at(0)); });
  };
  for (const auto& [input, expected] : cases) EXPECT_EQ(read(input), expected);

  // No file is opened for a name that is not in the list.
  for (const std::string input : {"+5", "+24:00", "+05:60", "+05:", "Mars/Olympus", "", "../zoneinfo/UTC",
                                  "/usr/share/zoneinfo/Europe/Paris", "posix/UTC", "Europe", "tzdata.zi"})
    EXPECT_EQ(read(input), "invalid timezone: " + input + ": not a recognized IANA name or ISO-8601 offset");

  EXPECT_EQ(outcome([] { return format_utc_offset(time_zone_from_offset_seconds(-57'630).offset_at(0)); }),
            "invalid timezone: UTC offset -16:00:30 is outside PostgreSQL's -15:59:59..+15:59:59 range");
  EXPECT_EQ(time_zone_from_offset_seconds(0), parse_time_zone("UTC"));
  EXPECT_EQ(parse_time_zone("europe/paris"), parse_time_zone("Europe/Paris"));
  EXPECT_GT(TimeZone::names().size(), 400U);
}

}  // namespace
}  // namespace vorlane
