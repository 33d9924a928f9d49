#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

#include "txn/txn.h"

namespace vorlane {

class DatabaseCore;

// What one memory write does to an atom table.
struct AtomTableChange {
  TreeState before, after;
  int64_t region_id;                // the only region whose rows it touches
  std::vector<int64_t> atoms = {};  // its rows that are new or different
};

// The latest changes of one atom table, as the writers tell them. Who has the atoms of a region in one state
// reads only these rows for another, be it newer or older:
//
//   A   atom 7 is forgotten   B   another region is written   C   9 and 12 are new   D
//
// So A and D differ in 7, 9 and 12. Plain SQL tells nobody: then there is no way from one state to the other.
// Any thread may call it.
class AtomHistory {
 public:
  static AtomHistory& of(DatabaseCore& database, std::string_view table);

  // Before the commit, so that no reader comes between. After one that fails, the change leads to a state in
  // which nobody ever is.
  void add(AtomTableChange change);

  // In which rows of a region two states may differ, ascending. Nothing when nobody knows.
  std::optional<std::vector<int64_t>> difference(int64_t region_id, TreeState a, TreeState b) const;

 private:
  static constexpr size_t kMostBytes = 4 << 20;  // the oldest go first

  mutable std::mutex mutex_;
  std::deque<AtomTableChange> changes_;
  size_t bytes_ = 0;
};

}  // namespace vorlane
