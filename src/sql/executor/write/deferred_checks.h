#pragma once

#include <span>
#include <string>
#include <utility>
#include <vector>

#include "txn/companions.h"

namespace vorlane {

// A foreign-key check that waits for the end of the transaction.
struct PendingFkCheck {
  std::string child_table;
  std::string child_key;  // of the row, as it is stored
  std::vector<std::string> child_columns;
  std::string parent_table;
  std::vector<std::string> parent_columns;
  bool operator==(const PendingFkCheck&) const = default;
};

// The checks that a write transaction has put off, in the order in which they came. The list only grows: a
// savepoint remembers its length.
class DeferredChecks final : public Companion {
 public:
  void add(PendingFkCheck check) { checks_.push_back(std::move(check)); }
  std::span<const PendingFkCheck> all() const noexcept { return checks_; }

  size_t mark() const noexcept override { return checks_.size(); }
  void roll_back(size_t mark) noexcept override { checks_.resize(mark); }

 private:
  std::vector<PendingFkCheck> checks_;
};

}  // namespace vorlane
