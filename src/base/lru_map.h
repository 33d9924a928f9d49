#pragma once

#include <tsl/robin_map.h>

#include <cstddef>
#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <utility>

#include "base/hash.h"

namespace vorlane {

// Keeps the values of the last `capacity` texts that were asked for. It serves one thread.
template <class Value>
class LruMap {
 public:
  explicit LruMap(size_t capacity) : capacity_(capacity) {}

  // The value, which becomes the newest, or null.
  Value* find(std::string_view key) {
    const auto found = places_.find(key);
    if (found == places_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, found->second);
    return &found->second->second;
  }

  // Replaces what the key had; the oldest value goes when the map is full.
  Value& put(std::string_view key, Value value) {
    if (Value* old = find(key)) return *old = std::move(value);
    if (entries_.size() == capacity_) {
      places_.erase(entries_.back().first);
      entries_.pop_back();
    }
    entries_.emplace_front(std::string(key), std::move(value));
    places_.emplace(entries_.front().first, entries_.begin());
    return entries_.front().second;
  }

  void clear() {
    places_.clear();
    entries_.clear();
  }

  size_t size() const noexcept { return entries_.size(); }

 private:
  using Entries = std::list<std::pair<const std::string, Value>>;

  size_t capacity_;
  Entries entries_;                                                                 // newest first
  tsl::robin_map<std::string_view, typename Entries::iterator, BytesHash> places_;  // keys lie in entries_
};

}  // namespace vorlane
