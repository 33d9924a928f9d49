#include "sql/eval/loops/set_loop.h"

#include <algorithm>
#include <bit>

#include "sql/eval/membership.h"

namespace vorlane {
namespace {

constexpr size_t kMembersForOneLookup = 8;  // so many are prepared in the time of a look-up by value
constexpr size_t kMostBitsForMember = 64;
constexpr size_t kFewTexts = 8;

}  // namespace

Operand SetLoop::look_up(const Operand& operand, const Places& places) {
  rows_seen_ += places.list.size();
  if (!is_prepared_ && rows_seen_ * kMembersForOneLookup >= set_.values->size()) prepare();
  if (integers_ && operand.has(ValueTag::Integer))
    return test_each<int64_t>(operand, places, [this](int64_t number) { return has_integer(number); });
  if (!texts_.empty() && operand.has(ValueTag::Text))
    return test_each<std::string_view>(operand, places, [this](auto text) { return has_text(text); });
  return result_.fill_with_values(
      places, cancel_, [&](size_t place) { return look_up_in_set(operand.at(place), set_, collation_); });
}

void SetLoop::prepare() {
  is_prepared_ = true;
  const ValueSet& members = *set_.values;
  const auto all_are = [&](ValueTag type) {
    return std::all_of(members.begin(), members.end(), [&](const Value& one) { return one.tag() == type; });
  };
  if (members.empty()) return;
  if (all_are(ValueTag::Integer)) prepare_integers();
  if (members.size() <= kFewTexts && all_are(ValueTag::Text))
    for (const Value& member : members) texts_.push_back(member.as_text());
}

void SetLoop::prepare_integers() {
  int64_t least = INT64_MAX, greatest = INT64_MIN;
  for (const Value& member : *set_.values) {
    least = std::min(least, member.as_integer());
    greatest = std::max(greatest, member.as_integer());
  }
  const uint64_t span = static_cast<uint64_t>(greatest) - least;
  const uint64_t mask =
      std::bit_ceil(std::min<uint64_t>(span, set_.values->size() * kMostBitsForMember) + 1) - 1;
  std::vector<uint64_t> words(mask / 64 + 1);
  for (const Value& member : *set_.values) {
    const uint64_t bit = (static_cast<uint64_t>(member.as_integer()) - least) & mask;
    words[bit / 64] |= uint64_t{1} << bit % 64;
  }
  integers_ = {least, span, mask, std::move(words)};
}

inline bool SetLoop::has_integer(int64_t number) const {
  const auto& [least, span, mask, words] = *integers_;
  const uint64_t distance = static_cast<uint64_t>(number) - least, bit = distance & mask;
  const bool is_set = (distance <= span) & (words[bit / 64] >> bit % 64);
  return span <= mask ? is_set : is_set && set_.values->contains(Value::integer(number));
}

inline bool SetLoop::has_text(std::string_view text) const {
  return std::ranges::any_of(texts_, [&](std::string_view member) {
    return collation_ == Collation::Binary ? text == member
                                           : compare_text_collated(collation_, text, member) == 0;
  });
}

template <class T, class Test>
Operand SetLoop::test_each(const Operand& operand, const Places& places, Test is_member) {
  const bool negated = set_.negated;
  const Operand found =
      result_.fill(ValueTag::Boolean, places, [=, elements = operand.elements<T>()](size_t place) -> int64_t {
        return is_member(elements[place]) != negated;
      });
  if (set_.has_null)
    result_.add_nulls_where(places, [&](size_t place) { return found.column.numbers()[place] == negated; });
  return result_.add_nulls_of(operand);
}

}  // namespace vorlane
