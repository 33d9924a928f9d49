#include "sql/schema/zone_tables.h"

#include <tsl/robin_set.h>

#include <string>

#include "base/cancel.h"
#include "base/clock.h"
#include "sql/datetime/zone.h"

namespace vorlane {
namespace {

// Calls `use` with the name of each zone that can be read and with its period now.
template <class Use>
void for_each_zone(const CancelFlag* cancel, Use use) {
  const int64_t now = wall_clock_micros() / kMicrosPerSecond;
  CancelTicker ticker(cancel);
  for (const std::string& name : TimeZone::names()) {
    ticker.tick();
    if (const auto zone = TimeZone::named(name)) use(name, zone->period_at(now));
  }
}

Row make_row(std::string_view name, const ZonePeriod& period) {
  const Interval offset{.micros = period.offset * kMicrosPerSecond};
  return {Value::text(name), Value::interval(offset), Value::boolean(period.is_daylight_saving)};
}

constexpr std::string_view kNameColumns[] = {"name", "utc_offset", "is_dst"};

std::vector<Row> make_names(const Catalog&, const CancelFlag* cancel) {
  std::vector<Row> rows;
  for_each_zone(cancel, [&](const std::string& name, const ZonePeriod& period) {
    rows.push_back(make_row(name, period));
  });
  return rows;
}

constexpr std::string_view kAbbreviationColumns[] = {"abbrev", "utc_offset", "is_dst"};

// Several zones can share an abbreviation; the first one counts.
std::vector<Row> make_abbreviations(const Catalog&, const CancelFlag* cancel) {
  std::vector<Row> rows;
  tsl::robin_set<std::string> known;
  for_each_zone(cancel, [&](const std::string&, const ZonePeriod& period) {
    if (known.insert(period.abbreviation).second) rows.push_back(make_row(period.abbreviation, period));
  });
  return rows;
}

constexpr SystemTable kTables[] = {
    {"pg_timezone_names", kNameColumns, make_names},
    {"pg_timezone_abbrevs", kAbbreviationColumns, make_abbreviations},
};

}  // namespace

std::span<const SystemTable> zone_tables() noexcept { return kTables; }

}  // namespace vorlane
