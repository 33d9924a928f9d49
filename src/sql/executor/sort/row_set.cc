#include "sql/executor/sort/row_set.h"

#include <algorithm>

#include "sql/eval/membership.h"
#include "sql/executor/keys/key_table.h"

namespace vorlane {

Row collation_key_row(std::span<const Collation> collations, const Row& row) {
  Row key;
  key.reserve(row.size());
  for (size_t i = 0; i < row.size(); ++i)
    key.push_back(collation_key_value(i < collations.size() ? collations[i] : Collation::Binary, row[i]));
  return key;
}

RowSet::RowSet(std::vector<Collation> collations) : collations_(std::move(collations)) {
  folds_texts_ = std::any_of(collations_.begin(), collations_.end(), [](Collation collation) {
    return collation == Collation::NoCase || collation == Collation::Rtrim;
  });
}

bool RowSet::needs_key(const Row& row) const noexcept {
  return folds_texts_ || std::any_of(row.begin(), row.end(), contains_interval);
}

bool RowSet::insert(const Row& row) {
  if (needs_key(row)) return keys_.insert(collation_key_row(collations_, row)).second;
  return !keys_.contains(row) && keys_.insert(row).second;
}

bool RowSet::contains(const Row& row) const {
  return keys_.contains(needs_key(row) ? collation_key_row(collations_, row) : row);
}

}  // namespace vorlane
