#include "sql/executor/sort/ordered_rows.h"

#include "sql/executor/sort/row_set.h"

namespace vorlane {

void OrderedRows::remove_repeats(std::vector<Collation> collations, const CancelFlag* cancel) {
  RowSet seen(std::move(collations));
  CancelTicker ticker(cancel);
  std::vector<uint32_t> kept;
  for (uint32_t row = 0; row < rows.size(); ++row) {
    ticker.tick();
    if (seen.insert(rows[row])) kept.push_back(row);
  }
  if (kept.size() == rows.size()) return;
  rows = take_rows(std::move(rows), kept);
  if (keys) keys = keys->take(kept);
}

void OrderedRows::sort(uint64_t limit, const CancelFlag* cancel) {
  if (!keys || rows.empty()) return;
  rows = take_rows(std::move(rows), sorted_rows(*keys, limit, cancel));
  keys.reset();
}

}  // namespace vorlane
