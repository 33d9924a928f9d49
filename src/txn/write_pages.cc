#include "txn/write_pages.h"

#include <algorithm>

#include "base/storage_error.h"
#include "page/page_memory.h"

namespace vorlane {
namespace {

// A damaged file may list a page as free that a tree reaches. If the transaction has met it there, it must
// not be replaced under whoever holds it.
Page& add_new(PageMap& pages, PagePtr page) {
  const PageId id = page->page_id();
  const auto [place, is_free] = pages.emplace(id, std::move(page));
  if (!is_free) throw StorageError(StorageError::DatabaseCorrupted);
  return page_make_mut(place.value());
}

}  // namespace

WritePages::~WritePages() {
  constexpr size_t kManyPages = 32'768;  // the memory of fewer is soon wanted again
  // A commit has taken the freed ones out of the map already.
  if (map_.size() + allocator_.freed().size() < kManyPages) return;
  map_.clear();
  return_free_memory();
}

const Page& WritePages::load(PageId id) { return *map_.emplace(id, load_(id)).first->second; }

Page& WritePages::add(PageType type) {
  const PageId id = type == PageType::Overflow ? allocator_.allocate_nonzero() : allocator_.allocate();
  return add_new(map_, Page::make(id, type, current_txn_id_));
}

Page& WritePages::cow_page_for_write(PageId id) {
  auto found = map_.find(id);
  if (found == map_.end()) found = map_.emplace(id, load_(id)).first;
  if (found->second->txn_id() >= fixed_until_) return page_make_mut(found.value());

  PagePtr pointer;
  if (found->second->txn_id() < first_txn_id_) {  // the file has it
    pointer = std::move(found.value());
    map_.erase(found);
  } else {
    pointer = found->second->copy();
  }
  Page& copy = page_make_mut(pointer);
  copy.set_page_id(allocator_.allocate());
  copy.set_txn_id(current_txn_id_);
  allocator_.free(id);
  return add_new(map_, std::move(pointer));
}

void WritePages::free(PageId id) {
  const auto found = map_.find(id);
  const TxnId txn_id = found != map_.end() ? found->second->txn_id() : 0;
  if (txn_id < fixed_until_) return allocator_.free(id);
  if (txn_id < spilled_until_)
    allocator_.free(id);
  else
    allocator_.take_back(id);
  map_.erase(found);
}

WritePages::Mark WritePages::set_savepoint(TxnId next) {
  Mark mark{allocator_.mark(), fixed_until_};
  current_txn_id_ = fixed_until_ = next;
  return mark;
}

void WritePages::release(const Mark& mark) {
  fixed_until_ = std::max(mark.fixed_until, always_fixed_until_);
  for (const PageId id : allocator_.take_freed_since(mark.ids)) free(id);
}

std::vector<PageId> WritePages::roll_back(const Mark& mark, TxnId next) {
  std::vector<PageId> undone = allocator_.roll_back(mark.ids);
  for (const PageId id : undone) map_.erase(id);
  current_txn_id_ = fixed_until_ = next;
  return undone;
}

std::vector<PageId> WritePages::written_since(TxnId txn) const {
  std::vector<PageId> written;
  for (const auto& [id, page] : map_)
    if (page->txn_id() >= txn) written.push_back(id);
  std::sort(written.begin(), written.end());
  return written;
}

}  // namespace vorlane
