#include "txn/tree/follow_chain.h"

#include <fmt/format.h>

#include <utility>

#include "base/storage_error.h"

namespace vorlane {
namespace {

template <class... Arguments>
[[noreturn]] void fail(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
  throw StorageError(StorageError::CorruptOverflowChain,
                     fmt::format(text, std::forward<Arguments>(arguments)...));
}

}  // namespace

StrictChain::StrictChain(OverflowRef chain, std::function<PagePtr(PageId)> load)
    : chain_(chain), load_(std::move(load)) {
  if (chain.length > OverflowRef::kMaxLength)
    fail("declared length {} exceeds maximum {}", chain.length, OverflowRef::kMaxLength);
  if (chain.first_page == 0) fail("overflow reference has an invalid first page or length");
}

PagePtr StrictChain::load(PageId id) {
  if (!met_.insert(id)) fail("overflow chain beginning at page:{} contains a cycle", chain_.first_page);
  PagePtr page = load_(id);
  if (page->page_type() != PageType::Overflow) throw_invalid_page_type(*page);
  return page;
}

void StrictChain::too_many_pages(size_t, size_t) const {
  fail("overflow chain beginning at page:{} has too many pages", chain_.first_page);
}

void StrictChain::page_too_long(PageId id, size_t length) const {
  fail("overflow page page:{} declares {} bytes", id, length);
}

void StrictChain::wrong_length(uint64_t length) const {
  fail("overflow chain beginning at page:{} stores {} bytes, expected {}", chain_.first_page, length,
       chain_.length);
}

void StrictChain::wrong_digest(const MerkleHash& stored, const MerkleHash&) const {
  if (stored == MerkleHash{})
    fail("overflow head page:{} is missing its logical payload digest", chain_.first_page);
  fail("overflow head page:{} payload digest does not match its contents", chain_.first_page);
}

}  // namespace vorlane
