#include "sql/datetime/zone.h"

#include <cctz/time_zone.h>
#include <tsl/robin_map.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>
#include <sstream>
#include <vector>

#include "base/ascii.h"
#include "base/hash.h"
#include "base/hex.h"
#include "crypto/sha256.h"
#include "sql/datetime/text.h"

namespace vorlane {
namespace {

using Instant = cctz::time_point<cctz::seconds>;

Instant to_instant(int64_t seconds) { return Instant(cctz::seconds(seconds)); }
cctz::civil_second to_civil(int64_t local) { return cctz::civil_second() + local; }
int64_t to_seconds(Instant instant) { return instant.time_since_epoch().count(); }

std::filesystem::path database_folder() {
  const char* folder = std::getenv("TZDIR");
  return std::filesystem::absolute(folder != nullptr && *folder != '\0' ? folder : "/usr/share/zoneinfo");
}

// The database repeats itself in "posix", and in "right" with leap seconds, which this system does not count.
bool is_zone_file(const std::string& name) {
  static constexpr std::array<std::string_view, 3> kOthers = {"leapseconds", "localtime", "posixrules"};
  return name.find('.') == std::string::npos && !name.starts_with("posix/") && !name.starts_with("right/") &&
         std::find(kOthers.begin(), kOthers.end(), name) == kOthers.end();
}

// What can be read of it: nobody must miss his database for a bad sector under a zone.
std::string read_file(const std::filesystem::path& path) {
  std::ostringstream content;
  content << std::ifstream(path, std::ios::binary).rdbuf();
  return std::move(content).str();
}

// The name of each zone, with that of its file. Some systems have no files for former names, such as
// US/Eastern, but the source of the database tells which zones they stand for.
std::map<std::string, std::string> find_zones(const std::filesystem::path& folder,
                                              const std::string& source) {
  std::map<std::string, std::string> files;
  std::error_code ignored;  // what cannot be read holds no zones
  constexpr auto kOptions = std::filesystem::directory_options::skip_permission_denied;
  for (std::filesystem::recursive_directory_iterator entry(folder, kOptions, ignored), end; entry != end;
       entry.increment(ignored)) {
    if (!entry->is_regular_file(ignored)) continue;
    std::string name = entry->path().lexically_relative(folder).generic_string();
    if (is_zone_file(name)) files.emplace(name, name);
  }
  std::istringstream lines(source);
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with("L ")) continue;
    std::istringstream words(line);
    std::string link, zone, name;
    words >> link >> zone >> name;
    if (const auto found = files.find(zone); found != files.end()) files.emplace(name, found->second);
  }
  return files;
}

}  // namespace

// A zone of the database, read from its file when it is first asked for.
struct TimeZone::Rules {
  std::string path;
  std::once_flag read;
  bool valid = false;
  cctz::time_zone zone;
};

// The zones of the system. A name from outside is only compared with this list and never opens a file itself.
class TimeZone::Database {
 public:
  static Database& instance() {
    static Database* const database = new Database(database_folder());  // zones live as long as the process
    return *database;
  }

  const std::vector<std::string>& names() const { return names_; }

  std::string describe_rules() const {
    Sha256 content = source_;
    for (const std::string& name : names_) content.add(read_file(zones_.at(ascii_lower(name))->path));
    Digest32 digest;
    content.finish(digest);
    return to_hex({reinterpret_cast<const char*>(digest.data()), 8});
  }

  const Rules* find(std::string_view name) {
    if (name.size() > kLongestName) return nullptr;
    std::array<char, kLongestName> folded;
    std::transform(name.begin(), name.end(), folded.begin(), to_ascii_lower);
    const auto found = zones_.find(std::string_view(folded.data(), name.size()));
    if (found == zones_.end()) return nullptr;
    Rules& rules = *found->second;
    std::call_once(rules.read, [&] { rules.valid = cctz::load_time_zone(rules.path, &rules.zone); });
    return rules.valid ? &rules : nullptr;
  }

 private:
  static constexpr size_t kLongestName = 64;

  explicit Database(const std::filesystem::path& folder) {
    const std::string source = read_file(folder / "tzdata.zi");
    source_.add(source);
    for (const auto& [name, file] : find_zones(folder, source)) {
      names_.push_back(name);
      auto rules = std::make_unique<Rules>();
      rules->path = (folder / file).string();
      zones_.emplace(ascii_lower(name), std::move(rules));
    }
  }

  std::vector<std::string> names_;
  // From before any zone was read. An update of the system changes it, so that nobody takes the zones that
  // this process goes on using for those of the new files.
  Sha256 source_;
  tsl::robin_map<std::string, std::unique_ptr<Rules>, BytesHash, std::equal_to<>> zones_;  // by folded name
};

std::optional<TimeZone> TimeZone::named(std::string_view name) {
  if (equals_ignore_case(name, "UTC")) return TimeZone();
  const Rules* rules = Database::instance().find(name);
  if (rules == nullptr) return std::nullopt;
  return TimeZone(rules, 0);
}

std::span<const std::string> TimeZone::names() { return Database::instance().names(); }
std::string TimeZone::describe_rules() { return Database::instance().describe_rules(); }

int32_t TimeZone::offset_at(int64_t instant) const {
  return rules_ == nullptr ? offset_ : rules_->zone.lookup(to_instant(instant)).offset;
}

ZonePeriod TimeZone::period_at(int64_t instant) const {
  if (rules_ == nullptr) return {offset_, false, offset_ == 0 ? "UTC" : format_utc_offset(offset_)};
  const auto found = rules_->zone.lookup(to_instant(instant));
  return {found.offset, found.is_dst, found.abbr};
}

LocalOffsets TimeZone::offsets_of_local(int64_t local) const {
  if (rules_ == nullptr) return {LocalOffsets::Unique, offset_, offset_};
  const auto found = rules_->zone.lookup(to_civil(local));
  const auto before = static_cast<int32_t>(local - to_seconds(found.pre));
  const auto after = static_cast<int32_t>(local - to_seconds(found.post));
  switch (found.kind) {
    case cctz::time_zone::civil_lookup::SKIPPED:
      return {LocalOffsets::Gap, before, after};
    case cctz::time_zone::civil_lookup::REPEATED:
      return {LocalOffsets::Fold, before, after};
    default:
      return {LocalOffsets::Unique, before, after};
  }
}

std::optional<int64_t> TimeZone::previous_change(int64_t instant) const {
  cctz::time_zone::civil_transition change;
  if (rules_ == nullptr || !rules_->zone.prev_transition(to_instant(instant), &change)) return std::nullopt;
  return to_seconds(rules_->zone.lookup(change.to).trans);
}

std::optional<int64_t> TimeZone::next_change(int64_t instant) const {
  cctz::time_zone::civil_transition change;
  if (rules_ == nullptr || !rules_->zone.next_transition(to_instant(instant), &change)) return std::nullopt;
  return to_seconds(rules_->zone.lookup(change.to).trans);
}

}  // namespace vorlane
