#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "txn/txn.h"

namespace vorlane {

// The latest states of an atom table, and what the writers of one region have told of the steps between them.
// Who has the atoms of one state reads only these rows for another, be it newer or older:
//
//   A   atom 7 is forgotten   B   another region is written   C   9 and 12 are new   D
//
// So A and D differ in 7, 9 and 12. Whoever changes the table without telling, as plain SQL does, ends the
// history: then nobody knows. Any thread may call it.
class AtomHistory {
 public:
  // The atoms of this state are kept. Where it is not known yet, the history begins with it.
  void keep(TreeState state);

  // A write to the region, or to another one in the table, which changes none of these rows.
  void add(TreeState before, TreeState after, std::span<const int64_t> changed);

  // In which rows two states may differ, ascending.
  std::optional<std::vector<int64_t>> difference(TreeState a, TreeState b) const;

 private:
  // Only who began to read so many writes ago is in a state that is older, and has to read all.
  static constexpr size_t kMostSteps = 64;

  struct Step {
    TreeState state;
    std::vector<int64_t> changed;  // by what led there
  };

  void shorten();

  mutable std::mutex mutex_;
  std::deque<Step> steps_;  // the oldest first; what led there does not count
  TreeState kept_;
};

}  // namespace vorlane
