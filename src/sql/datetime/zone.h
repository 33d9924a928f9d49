#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vorlane {

// What a zone says about a local time. During a change of its clocks a local time may be skipped or occur
// twice, and both offsets are possible answers. Taking `before` moves a skipped time past the gap and takes
// the earlier of two instants.
struct LocalOffsets {
  enum Kind : uint8_t { Unique, Gap, Fold };

  Kind kind;
  int32_t before;  // the offset in force before the change, in seconds east of UTC
  int32_t after;   // the same as `before` when the local time is unique
};

// What a zone says about an instant.
struct ZonePeriod {
  int32_t offset;  // seconds east of UTC
  bool is_daylight_saving;
  std::string abbreviation;  // such as "CEST", or "+0530" where people have no name for it
};

// A time zone: one of the system's database, or a fixed offset. A value that is cheap to copy; any thread may
// use it. Instants and local times are seconds since 1970, of any year.
class TimeZone {
 public:
  TimeZone() noexcept = default;  // UTC

  static TimeZone fixed(int32_t seconds_east) noexcept { return TimeZone(nullptr, seconds_east); }

  // The zone that the database knows by this name, in any letter case.
  static std::optional<TimeZone> named(std::string_view name);

  // Every name that the database offers, sorted. Empty on a system without one: there only UTC has a name.
  static std::span<const std::string> names();

  // A short text that differs where the rules of any zone do. It reads all their files, which takes some
  // milliseconds.
  static std::string describe_rules();

  int32_t offset_at(int64_t instant) const;
  ZonePeriod period_at(int64_t instant) const;
  LocalOffsets offsets_of_local(int64_t local) const;

  // The last change of the zone before an instant, and the first one after it.
  std::optional<int64_t> previous_change(int64_t instant) const;
  std::optional<int64_t> next_change(int64_t instant) const;

  bool operator==(const TimeZone&) const = default;

 private:
  struct Rules;
  class Database;

  TimeZone(const Rules* rules, int32_t offset) noexcept : rules_(rules), offset_(offset) {}

  const Rules* rules_ = nullptr;  // null for a fixed offset; never freed
  int32_t offset_ = 0;            // of a fixed offset
};

}  // namespace vorlane
