#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// Pages by their numbers. It is a value whose copies share what they hold: to copy it costs the same however
// many pages there are, and a change then copies the few nodes on its way. So a write transaction can show
// its state to readers at any time. A copy may end on any thread.
class PageTable {
 public:
  // Null when there is no such page. Good until the next change.
  const PagePtr* find(PageId id) const noexcept {
    if (id >> kBits * height_ >> kBits != 0) return nullptr;
    const Node* node = root_.get();
    for (unsigned level = height_; level > 0 && node != nullptr; --level)
      node = static_cast<const Branch*>(node)->below[slot_at(level, id)].get();
    if (node == nullptr) return nullptr;
    const PagePtr& page = static_cast<const Leaf*>(node)->pages[slot_at(0, id)];
    return page ? &page : nullptr;
  }
  bool contains(PageId id) const noexcept { return find(id) != nullptr; }
  size_t size() const noexcept { return size_; }

  // Adds a page. Null when there is one already.
  PagePtr* add(PageId id, PagePtr page);

  // For writing to a page that is there. With page_make_mut, no copy of the table sees the change.
  PagePtr& edit(PageId id) { return place(id); }

  // Takes a page out; null when there is none.
  PagePtr take(PageId id);

  // Visits the pages in the order of their numbers.
  template <class Visit>
  void for_each(const Visit& visit) const {
    if (root_ != nullptr) for_each_below(*root_, height_, visit);
  }

 private:
  static constexpr unsigned kBits = 5;
  static constexpr size_t kWidth = size_t{1} << kBits;

  struct Node {
    virtual ~Node() = default;
  };
  struct Branch final : Node {
    std::array<std::shared_ptr<Node>, kWidth> below;
  };
  struct Leaf final : Node {
    std::array<PagePtr, kWidth> pages;
  };

  static size_t slot_at(unsigned level, PageId id) noexcept { return id >> kBits * level & (kWidth - 1); }

  // The place of a page that is there or is to come, in nodes that nobody shares.
  PagePtr& place(PageId id);
  template <class T>
  static T& own(std::shared_ptr<Node>& node);

  template <class Visit>
  static void for_each_below(const Node& node, unsigned level, const Visit& visit) {
    if (level > 0) {
      for (const std::shared_ptr<Node>& below : static_cast<const Branch&>(node).below)
        if (below != nullptr) for_each_below(*below, level - 1, visit);
    } else {
      for (const PagePtr& page : static_cast<const Leaf&>(node).pages)
        if (page) visit(page);
    }
  }

  std::shared_ptr<Node> root_;  // null at first
  unsigned height_ = 0;         // how many branches lie above each leaf
  size_t size_ = 0;
};

}  // namespace vorlane
