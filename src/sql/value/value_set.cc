#include "sql/value/value_set.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace vorlane {
namespace {

constexpr size_t kMostBitsForMember = 64;
constexpr size_t kFewTexts = 8;

bool has_nan(const Value& value) {
  if (value.tag() == ValueTag::Array) return std::ranges::any_of(value.as_array(), has_nan);
  return value.tag() == ValueTag::Real && std::isnan(value.as_real());
}

ValueSet::IntegerBits make_bits(std::span<const int64_t> members) {
  const auto [least, greatest] = std::ranges::minmax(members);
  const uint64_t span = static_cast<uint64_t>(greatest) - least;
  const uint64_t mask = std::bit_ceil(std::min<uint64_t>(span, members.size() * kMostBitsForMember) + 1) - 1;
  std::vector<uint64_t> words(mask / 64 + 1);
  for (const int64_t member : members) {
    const uint64_t bit = (static_cast<uint64_t>(member) - least) & mask;
    words[bit / 64] |= uint64_t{1} << bit % 64;
  }
  return {least, span, mask, std::move(words)};
}

ValueSet::Forms make_forms(const ValueSet& members) {
  LargeVector<int64_t> integers;
  std::vector<std::string_view> texts;
  for (const Value& member : members) {
    if (member.tag() == ValueTag::Integer && texts.empty())
      integers.push_back(member.as_integer());
    else if (member.tag() == ValueTag::Text && integers.empty() && texts.size() < kFewTexts)
      texts.push_back(member.as_text());
    else
      return {};
  }
  if (integers.empty()) return {.few_texts = std::move(texts)};
  return {.integers = make_bits(integers)};
}

}  // namespace

// What has a NaN equals nothing, so the first such value stands for all. Each would take a place of its own,
// and the table cannot hold many with the same hash.
ValueSet::ValueSet(std::span<const Value> values) {
  bool has_one = false;
  for (const Value& value : values) {
    if (value.is_null()) continue;
    if (!has_nan(value) || !std::exchange(has_one, true)) members_.insert(value);
  }
}

bool ValueSet::operator==(const ValueSet& other) const {
  return size() == other.size() &&
         std::all_of(begin(), end(), [&](const Value& member) { return other.contains(member); });
}

const ValueSet::Forms& ValueSet::forms() const {
  std::call_once(has_forms_, [this] { forms_ = make_forms(*this); });
  return forms_;
}

}  // namespace vorlane
