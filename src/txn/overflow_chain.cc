#include "txn/overflow_chain.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/storage_error.h"
#include "crypto/labels.h"
#include "page/overflow.h"

namespace vorlane {
namespace {

template <class... Arguments>
[[noreturn]] void fail(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
  throw StorageError(StorageError::CorruptOverflowChain,
                     fmt::format(text, std::forward<Arguments>(arguments)...));
}

void check_digest(PageId first, const MerkleHash& stored, const MerkleHash& computed, MerkleScheme scheme) {
  if (stored == computed) return;
  if (stored != MerkleHash{}) fail("overflow head page:{} payload digest does not match its contents", first);
  if (scheme == MerkleScheme::Blake3)
    fail("overflow head page:{} is missing its logical payload digest", first);
}

}  // namespace

OverflowDigest::OverflowDigest(uint32_t length) noexcept : hash_(label::kOverflowDigest) {
  std::array<uint8_t, 4> bytes;
  store_le<uint32_t>(bytes.data(), length);
  hash_.add(view(bytes));
}

OverflowChain::OverflowChain(PageId first, std::function<PagePtr(PageId)> load)
    : first_(first), load_(std::move(load)), next_(first) {}

PagePtr OverflowChain::next() {
  if (next_ == 0) return {};
  const PageId id = next_;
  if (!met_.insert(id)) fail("overflow chain beginning at page:{} contains a cycle", first_);
  PagePtr page = load_(id);
  if (page->page_type() != PageType::Overflow) throw_invalid_page_type(*page);
  const size_t length = overflow::payload_length(*page);
  if (length > overflow::kCapacity) fail("overflow page page:{} declares {} bytes", id, length);
  next_ = page->right_child();
  return page;
}

void read_overflow_chain(OverflowRef chain, MerkleScheme scheme, std::function<PagePtr(PageId)> load,
                         const CancelFlag* cancel, std::string& value) {
  if (chain.length > OverflowRef::kMaxLength)
    fail("declared length {} exceeds maximum {}", chain.length, OverflowRef::kMaxLength);
  if (chain.first_page == 0) fail("overflow reference has an invalid first page or length");

  OverflowDigest digest(chain.length);
  MerkleHash stored{};
  size_t pages_left = std::max<size_t>(1, overflow::pages_for(chain.length));
  value.clear();
  value.reserve(chain.length);
  OverflowChain pages(chain.first_page, std::move(load));
  for (;;) {
    poll_cancel(cancel);
    const PagePtr page = pages.next();
    if (!page) break;
    if (pages_left-- == 0) fail("overflow chain beginning at page:{} has too many pages", chain.first_page);
    if (page->page_id() == chain.first_page) stored = page->merkle_hash();
    const std::string_view payload = overflow::payload(*page);
    digest.add(payload);
    value.append(payload);
  }
  if (value.size() != chain.length)
    fail("overflow chain beginning at page:{} stores {} bytes, expected {}", chain.first_page, value.size(),
         chain.length);
  check_digest(chain.first_page, stored, digest.finish(), scheme);
}

}  // namespace vorlane
