#include "txn/tree/cursor.h"

#include <algorithm>
#include <array>

#include "page/branch_node.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

constexpr size_t kMostReadAhead = 32;
constexpr size_t kCacheLine = 64;

}  // namespace

Cursor::~Cursor() {
  release_value();
  if (visited_ != 0) txn_.limits.visits.add(visited_);
}

void Cursor::leave() {
  path_.clear();
  ahead_.clear();
  leaf_ = PagePtr();
  slot_ = num_cells_ = 0;
}

void Cursor::enter(PagePtr leaf, size_t slot) {
  leaf_ = std::move(leaf);
  slot_ = slot;
  num_cells_ = leaf_->num_cells();
}

void Cursor::go_to_slot_of(std::string_view key) {
  leave();
  txn_.check();
  const Page& leaf = find_leaf(
      txn_, root_, key, [this](const Page& branch, size_t child) { path_.push_back({&branch, child}); });
  read_ahead_ = 1;
  enter(PagePtr(leaf), leaf_node::search(leaf, key).slot);
}

bool Cursor::seek(std::string_view key) {
  go_to_slot_of(key);
  return stop_at_entry();
}

bool Cursor::seek_onward(std::string_view key) {
  if (num_cells_ == 0 || leaf_node::cell_at(*leaf_, num_cells_ - 1).key < key) return seek(key);
  txn_.check();
  slot_ = leaf_node::search(*leaf_, key).slot;
  return stop_at_entry();
}

bool Cursor::seek_before(std::string_view key) {
  go_to_slot_of(key);
  return previous();
}

bool Cursor::seek_last() {
  leave();
  txn_.check();
  go_behind_last(PagePtr(txn_.page(root_)));
  return previous();
}

bool Cursor::previous() {
  if (charged_ != 0) release_value();
  do {
    while (slot_ > 0 && num_cells_ > 0) {
      ++visited_;
      cell_ = leaf_node::cell_at(*leaf_, --slot_);
      if (cell_.type != ValueType::Tombstone) return true;
    }
  } while (enter_previous_leaf());
  return false;
}

size_t Cursor::take_following(std::span<LeafCell> cells, std::string_view end) {
  const Page& leaf = *leaf_;
  const size_t first = slot_ + 1;
  const size_t last = std::min(num_cells_, first + cells.size());
  const bool may_end = last > first && !end.empty() && leaf_node::cell_at(leaf, last - 1).key >= end;

  // The next leaf is hardly in the processor's cache: each cell of this one asks for its share of it.
  const uint8_t* const next = (ahead_.empty() ? leaf : *ahead_.back()).body().data();
  const size_t share = kPageSize / num_cells_ + 1;
  size_t fetched = slot_ * share;
  size_t count = 0;
  for (; first + count < last; ++count) {
    // In place: a copy through the stack takes as long as all the rest.
    const LeafCell& cell = *new (&cells[count]) LeafCell(leaf_node::cell_at(leaf, first + count));
    if (cell.type == ValueType::Tombstone || (may_end && cell.key >= end)) break;
    for (const size_t until = std::min((first + count + 1) * share, kPageSize); fetched < until;
         fetched += kCacheLine)
      __builtin_prefetch(next + fetched);
  }
  if (count > 0) cell_ = cells[count - 1];
  slot_ += count;
  visited_ += count;
  return count;
}

bool Cursor::enter_next_leaf() {
  while (!path_.empty() && path_.back().child == path_.back().branch->num_cells()) path_.pop_back();
  if (path_.empty()) {
    leave();
    return false;
  }
  txn_.check();
  ++path_.back().child;
  PagePtr page = take_child();
  while (page->page_type() == PageType::Branch) {
    step_into(*page, 0);
    page = take_child();
  }
  if (page->page_type() != PageType::Leaf) throw_invalid_page_type(*page);
  enter(std::move(page), 0);
  count_leaf();
  return true;
}

bool Cursor::enter_previous_leaf() {
  while (!path_.empty() && path_.back().child == 0) path_.pop_back();
  if (path_.empty()) {
    leave();
    return false;
  }
  txn_.check();
  --path_.back().child;
  go_behind_last(take_single_child());
  count_leaf();
  return true;
}

void Cursor::count_leaf() const { txn_.limits.add_work(num_cells_); }

// To the end of the last leaf below the page.
void Cursor::go_behind_last(PagePtr page) {
  while (page->page_type() == PageType::Branch) {
    step_into(*page, page->num_cells());
    page = take_single_child();
  }
  if (page->page_type() != PageType::Leaf) throw_invalid_page_type(*page);
  const size_t end = page->num_cells();
  enter(std::move(page), end);
}

void Cursor::step_into(const Page& branch, size_t child) {
  if (path_.size() == kMaxTreeDepth) throw StorageError(StorageError::DatabaseCorrupted);
  ahead_.clear();
  path_.push_back({&txn_.page(branch.page_id()), child});
}

// Going backward, nobody wants the pages behind it.
PagePtr Cursor::take_single_child() {
  ahead_.clear();
  read_ahead_ = 1;
  return take_child();
}

// The page that the last step of path_ leads to.
PagePtr Cursor::take_child() {
  if (ahead_.empty()) {
    const auto [branch, child] = path_.back();
    std::array<PageId, kMostReadAhead> ids;
    const size_t count = std::min(read_ahead_, branch->num_cells() + 1 - child);
    for (size_t i = 0; i < count; ++i) ids[i] = branch_node::child_at(*branch, child + i);
    txn_.scan_pages({ids.data(), count}, ahead_);
    std::reverse(ahead_.begin(), ahead_.end());
    read_ahead_ = std::min(2 * read_ahead_, kMostReadAhead);
  }
  PagePtr page = std::move(ahead_.back());
  ahead_.pop_back();
  return page;
}

std::string_view Cursor::overflow_value(const IsEnough& is_enough) {
  const OverflowRef chain = OverflowRef::decode(cell_.value);
  if (charged_ == 0) buffer_.clear();
  txn_.extend_overflow(chain, buffer_, is_enough);
  charged_ = chain.length;
  return buffer_;
}

void Cursor::release_value() noexcept {
  if (txn_.limits.budget != nullptr) txn_.limits.budget->give_back(charged_);
  charged_ = 0;
}

}  // namespace vorlane
