#include "sql/value/value_set.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace vorlane {
namespace {

constexpr size_t kMostBitsForMember = 64;
constexpr size_t kFewTexts = 8;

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
  std::vector<int64_t> integers;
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

// One of the values that equal nothing stands for all: they hash alike, and no table has room for many such.
ValueSet::ValueSet(std::span<const Value> values) {
  bool has_unequal = false;
  for (const Value& value : values) {
    if (value.is_null()) continue;
    if (values_equal(value, value) || !std::exchange(has_unequal, true)) members_.insert(value);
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
