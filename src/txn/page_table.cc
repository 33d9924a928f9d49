#include "txn/page_table.h"

#include <atomic>
#include <utility>

namespace vorlane {

template <class T>
T& PageTable::own(std::shared_ptr<Node>& node) {
  if (node == nullptr)
    node = std::make_shared<T>();
  else if (node.use_count() > 1)
    node = std::make_shared<T>(static_cast<const T&>(*node));
  else
    std::atomic_thread_fence(std::memory_order_acquire);  // meets the release of the holder before
  return static_cast<T&>(*node);
}

PagePtr& PageTable::place(PageId id) {
  for (; id >> kBits * height_ >> kBits != 0; ++height_) {
    if (root_ == nullptr) continue;
    auto branch = std::make_shared<Branch>();
    branch->below[0] = std::move(root_);
    root_ = std::move(branch);
  }
  std::shared_ptr<Node>* node = &root_;
  for (unsigned level = height_; level > 0; --level) node = &own<Branch>(*node).below[slot_at(level, id)];
  return own<Leaf>(*node).pages[slot_at(0, id)];
}

PagePtr* PageTable::add(PageId id, PagePtr page) {
  PagePtr& found = place(id);
  if (found) return nullptr;
  found = std::move(page);
  ++size_;
  return &found;
}

PagePtr PageTable::take(PageId id) {
  if (!contains(id)) return {};
  PagePtr& found = place(id);
  --size_;
  return std::exchange(found, PagePtr());
}

}  // namespace vorlane
