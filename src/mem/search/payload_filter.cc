#include "mem/search/payload_filter.h"

#include <algorithm>

#include "mem/search/candidate.h"
#include "sql/json/contains.h"

namespace vorlane {

PayloadFilter::PayloadFilter(const std::optional<JsonValue>& wanted) : wanted_(wanted) {
  if (wanted_) note_names(*wanted_);
}

void PayloadFilter::note_names(const JsonValue& value) {
  if (value.kind() == JsonValue::Number) names_.push_back(value.number());
  if (value.kind() == JsonValue::String) names_.push_back(value.string());
  if (value.kind() == JsonValue::Array)
    for (const JsonValue& element : value.array()) note_names(element);
  if (value.kind() == JsonValue::Object)
    for (const JsonMember& member : value.object()) {
      names_.push_back(member.key);
      note_names(member.value);
    }
}

// Where a backslash stands, letters may be written in another way.
bool PayloadFilter::has_names(std::string_view payload) const noexcept {
  const auto has = [&](std::string_view text) { return payload.find(text) != std::string_view::npos; };
  return std::ranges::all_of(names_, has) || has("\\");
}

bool PayloadFilter::passes(std::string_view payload, const CancelFlag* cancel) const {
  return !wanted_ ||
         (has_names(payload) && json_contains_tree(parse_candidate_payload(payload), *wanted_, cancel));
}

}  // namespace vorlane
