#include "sql/fts/lexeme_groups.h"

#include <algorithm>
#include <cstring>

#include "base/byte_order.h"
#include "base/sort.h"

namespace vorlane {

uint64_t LexemeGroups::first_bytes(std::string_view lexeme) noexcept {
  char bytes[sizeof(uint64_t)] = {};
  std::memcpy(bytes, lexeme.data(), std::min(lexeme.size(), sizeof bytes));
  return load_be<uint64_t>(bytes);
}

void LexemeGroups::sort(const CancelFlag* cancel) {
  const auto less = [](const Item& a, const Item& b) {
    return a.first_bytes != b.first_bytes ? a.first_bytes < b.first_bytes : a.lexeme < b.lexeme;
  };
  stable_sort(items_, less, cancel);
}

}  // namespace vorlane
