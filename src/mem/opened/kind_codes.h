#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "base/text.h"

namespace vorlane {

// Numbers the kinds of atoms from 0, in the order in which it meets them.
class KindCodes {
 public:
  uint32_t code_of(const Text& kind) {
    const auto [entry, is_new] = codes_.try_emplace(kind, static_cast<uint32_t>(kinds_.size()));
    if (is_new) kinds_.push_back(kind);
    return entry->second;
  }

  const std::vector<Text>& kinds() const noexcept { return kinds_; }  // by their codes

 private:
  std::map<Text, uint32_t> codes_;
  std::vector<Text> kinds_;
};

}  // namespace vorlane
