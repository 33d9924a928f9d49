#pragma once

#include <tsl/robin_map.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/hash.h"
#include "base/ids.h"

namespace vorlane {

// What the directory, the tree of named trees, holds under each name.
struct TableRecord {
  static constexpr size_t kSize = 20;

  PageId root;
  uint64_t entries;
  uint16_t depth;

  // Throws `DatabaseCorrupted` for anything that encode() does not make.
  static TableRecord decode(std::string_view value);
  std::string encode() const;
};

// The records that were read from one state of the directory, for everybody who sees that state.
class TableNameCache {
 public:
  std::optional<TableRecord> find(std::string_view name);

  // Changes nothing when the cache is full.
  void add(std::string_view name, const TableRecord& record);

 private:
  static constexpr size_t kCapacity = 256;

  std::mutex mutex_;
  tsl::robin_map<std::string, TableRecord, BytesHash, std::equal_to<>> records_;  // under mutex_
};

// Commit slots know tables by a hash of their names. New tables whose hash is taken are refused, but old
// files may hold some: these are the names that a slot cannot tell apart.
class NameCollisions {
 public:
  explicit NameCollisions(const std::vector<std::string>& names);

  // Throws `NamedTableHashCollision` when another table has the same hash.
  void check(std::string_view name) const;

 private:
  tsl::robin_map<uint32_t, std::pair<std::string, std::string>, NumberHash> pairs_;
};

}  // namespace vorlane
