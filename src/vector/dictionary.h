#pragma once

#include <tsl/robin_map.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/hash.h"

namespace vorlane {

// Numbers the values by which searches filter, in the order in which they come: an index compares codes of 4
// bytes, whatever the values are.
//
//   "fact", "note", "fact"    are 0, 1, 0
class Dictionary {
 public:
  uint32_t code_of(std::string_view value);  // a new one for a new value
  std::optional<uint32_t> find(std::string_view value) const;

  const std::vector<std::string>& values() const noexcept { return values_; }  // by their codes
  size_t memory_size() const noexcept { return memory_size_; }

 private:
  std::vector<std::string> values_;
  tsl::robin_map<std::string, uint32_t, BytesHash, std::equal_to<>> codes_;
  size_t memory_size_ = 0;
};

}  // namespace vorlane
