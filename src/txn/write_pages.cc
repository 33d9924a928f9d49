#include "txn/write_pages.h"

#include <algorithm>

#include "base/storage_error.h"
#include "page/page_memory.h"

namespace vorlane {
namespace {

// A damaged file may list a page as free that a tree reaches. If the transaction has met it there, it must
// not be replaced under whoever holds it.
Page& add_new(PageTable& pages, PagePtr page) {
  const PageId id = page->page_id();
  PagePtr* const added = pages.add(id, std::move(page));
  if (added == nullptr) throw StorageError(StorageError::DatabaseCorrupted);
  return page_make_mut(*added);
}

}  // namespace

WritePages::~WritePages() {
  constexpr size_t kManyPages = 16'384;  // the memory of fewer is soon wanted again
  // A commit has taken out of the table what was written and what was freed. A copy has the memory of the
  // page that it replaces.
  const size_t written_or_freed = std::max(allocator_.allocated().size(), allocator_.freed().size());
  if (table_.size() + written_or_freed < kManyPages) return;
  table_ = {};
  return_free_memory();
}

const Page& WritePages::load(PageId id) { return **table_.add(id, load_(id)); }

Page& WritePages::add(PageType type) {
  const PageId id = type == PageType::Overflow ? allocator_.allocate_nonzero() : allocator_.allocate();
  return add_new(table_, Page::make(id, type, current_txn_id_));
}

Page& WritePages::cow_page_for_write(PageId id) {
  const Page& found = page(id);
  if (found.txn_id() >= fixed_until_) return page_make_mut(table_.edit(id));

  const bool is_in_file = found.txn_id() < first_txn_id_;
  PagePtr pointer = is_in_file ? table_.take(id) : found.copy();
  Page& copy = page_make_mut(pointer);
  copy.set_page_id(allocator_.allocate());
  copy.set_txn_id(current_txn_id_);
  allocator_.free(id);
  return add_new(table_, std::move(pointer));
}

void WritePages::free(PageId id) {
  const PagePtr* const found = find(id);
  const TxnId txn_id = found != nullptr ? (*found)->txn_id() : 0;
  if (txn_id < fixed_until_) return allocator_.free(id);
  if (give_up_(id))
    allocator_.take_back(id);
  else
    allocator_.free(id);
  table_.take(id);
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
  for (const PageId id : undone) table_.take(id);
  current_txn_id_ = fixed_until_ = next;
  return undone;
}

std::vector<PageId> WritePages::written_since(TxnId txn) const {
  std::vector<PageId> written;
  table_.for_each([&](const PagePtr& page) {
    if (page->txn_id() >= txn) written.push_back(page->page_id());
  });
  return written;
}

}  // namespace vorlane
