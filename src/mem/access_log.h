#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <unordered_map>

#include "core/database.h"

namespace vorlane {

// When recall last returned an atom, and how often it did.
struct AtomAccess {
  int64_t last_micros = 0;
  uint32_t count = 0;
};
using AtomAccesses = std::unordered_map<int64_t, AtomAccess>;  // by atom

// The accesses to the atoms of a database since it was opened. Any thread may call it.
class AccessLog {
 public:
  static AccessLog& of(DatabaseCore& database) { return database.attachments().get<AccessLog>(); }

  void note(int64_t region_id, std::span<const int64_t> atom_ids, int64_t micros);
  AtomAccesses in(int64_t region_id) const;

  // What is gone from the database.
  void forget(int64_t region_id);
  void forget(int64_t region_id, std::span<const int64_t> atom_ids);

 private:
  mutable std::mutex mutex_;
  std::unordered_map<int64_t, AtomAccesses> by_region_;
};

}  // namespace vorlane
