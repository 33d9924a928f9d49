#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "base/cancel.h"
#include "base/huge_pages.h"

namespace vorlane {

// Sees to it that `more` elements can be appended to a list that may hold millions. Unlike the vector's own
// growth it looks at the flag, and takes huge pages, which are much sooner filled and freed. After
// `Interrupted` the list is only destroyed.
template <class T>
void make_room(std::vector<T>& list, size_t more, const CancelFlag* cancel) {
  if (more <= list.capacity() - list.size()) return;
  std::vector<T> larger;
  reserve_huge_pages(larger, std::max(list.size() + more, 2 * list.capacity()));
  CancelTicker ticker(cancel);
  for (T& element : list) {
    ticker.tick();
    larger.push_back(std::move(element));
  }
  list = std::move(larger);
}

}  // namespace vorlane
