#include "sql/executor/sort/best_rows.h"

#include <utility>

namespace vorlane {

void BestRows::add(Value value, Row row) {
  if (heap_.size() < count_) {
    heap_.push_back({std::move(value), std::move(row)});
    raise_last();
  } else {
    heap_.front() = {std::move(value), std::move(row)};
    sink_top();
  }
}

void BestRows::raise_last() noexcept {
  for (size_t place = heap_.size() - 1; place > 0;) {
    const size_t parent = (place - 1) / 2;
    if (!less(parent, place)) return;
    std::swap(heap_[parent], heap_[place]);
    place = parent;
  }
}

void BestRows::sink_top() noexcept {
  for (size_t place = 0, child = 1; child < heap_.size(); place = child, child = 2 * place + 1) {
    if (child + 1 < heap_.size() && !less(child + 1, child)) ++child;
    if (!less(place, child)) return;
    std::swap(heap_[place], heap_[child]);
  }
}

std::vector<Row> BestRows::take(const CancelFlag* cancel) && {
  SortValues values({key_}, heap_.size());
  std::vector<Row> rows;
  rows.reserve(heap_.size());
  for (Entry& entry : heap_) {
    values.push_back(std::move(entry.value));
    rows.push_back(std::move(entry.row));
  }
  return take_rows(std::move(rows), sorted_rows(values, UINT64_MAX, cancel));
}

}  // namespace vorlane
