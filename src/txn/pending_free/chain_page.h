#pragma once

#include <cstddef>
#include <span>

#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// A page that no tree uses any more.
struct FreePage {
  TxnId freed;  // the commit that freed it
  PageId page;

  // These two are known in memory only.
  bool was_chain_page = false;  // it was part of the chain below, which readers never read
  bool released = false;        // some commit has found that nobody can reach it any more
};

// The free pages of a database are listed in a chain of pages of their own. Behind its header each has the
// number of its entries (32 bits) and the entries: page (32), freeing commit (64). Its right child is the
// next page of the chain.
namespace chain_page {

inline constexpr size_t kCapacity = 674;

PagePtr make(PageId id, TxnId txn, PageId next, std::span<const FreePage> entries);

// As it stands in the page: more than kCapacity is a corrupt page.
size_t entry_count(const Page& page) noexcept;

FreePage entry_at(const Page& page, size_t index);

}  // namespace chain_page
}  // namespace vorlane
