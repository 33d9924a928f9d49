#include "vector/dictionary.h"

namespace vorlane {

uint32_t Dictionary::code_of(std::string_view value) {
  if (const auto known = find(value)) return *known;
  const auto code = static_cast<uint32_t>(values_.size());
  codes_.emplace(values_.emplace_back(value), code);
  memory_size_ += 2 * (sizeof(std::string) + value.size());
  return code;
}

std::optional<uint32_t> Dictionary::find(std::string_view value) const {
  const auto found = codes_.find(value);
  return found != codes_.end() ? std::optional(found->second) : std::nullopt;
}

}  // namespace vorlane
