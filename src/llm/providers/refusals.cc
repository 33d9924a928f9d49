#include "llm/providers/refusals.h"

#include <charconv>
#include <compare>
#include <cstdint>

namespace vorlane {
namespace {

struct Version {
  uint32_t major = 0, minor = 0;
  auto operator<=>(const Version&) const = default;
};

struct Rule {
  std::string_view beginning;  // of the names
  Version since;
  ModelRefusals refuses;
};

// The first rule that fits holds, so a newer version stands above the older ones. What no rule fits refuses
// nothing. Prices, and which models take an `effort`, stand in llm/prices.cc.
constexpr Rule kRules[] = {
    {"claude-", {5, 1}, {.temperature = true, .forced_tool = true}},
    {"claude-", {4, 7}, {.temperature = true}},
    {"gpt-audio", {}, {}},
    {"gpt-oss", {}, {}},
    {"gpt-", {5, 4}, {.temperature = true, .reasoning_with_tools = true}},
    {"gpt-", {5, 0}, {.temperature = true}},
    {"o1", {}, {.temperature = true}},
    {"o3", {}, {.temperature = true}},
    {"o4", {}, {.temperature = true}},
};

// The first number of a name and the one behind it: 4.7 of claude-opus-4-7-20260416, 5.4 of gpt-5.4-mini, 3.5
// of claude-3-5-haiku. A name without a number is newer than this table.
Version version_of(std::string_view model) noexcept {
  const size_t begin = model.find_first_of("0123456789");
  if (begin == model.npos) return {.major = UINT32_MAX};
  Version version;
  const char* const end = model.data() + model.size();
  const char* const behind = std::from_chars(model.data() + begin, end, version.major).ptr;
  if (behind != end && (*behind == '-' || *behind == '.')) std::from_chars(behind + 1, end, version.minor);
  if (version.minor >= 100) version.minor = 0;  // a date, as in claude-sonnet-4-20250514 and gpt-4-0613
  return version;
}

}  // namespace

ModelRefusals refusals_of(std::string_view model) noexcept {
  const Version version = version_of(model);
  for (const Rule& rule : kRules)
    if (model.starts_with(rule.beginning) && version >= rule.since) return rule.refuses;
  return {};
}

}  // namespace vorlane
