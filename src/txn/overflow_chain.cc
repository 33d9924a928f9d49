#include "txn/overflow_chain.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/storage_error.h"
#include "crypto/labels.h"
#include "page/overflow.h"
#include "txn/follow_chain.h"

namespace vorlane {
namespace {

template <class... Arguments>
[[noreturn]] void fail(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
  throw StorageError(StorageError::CorruptOverflowChain,
                     fmt::format(text, std::forward<Arguments>(arguments)...));
}

class ValueReader : public StrictChain {
 public:
  ValueReader(OverflowRef chain, std::function<PagePtr(PageId)> load, std::string& value)
      : StrictChain(chain, std::move(load)), value_(value) {
    value.clear();
    value.reserve(chain.length);
  }

  void add(std::string_view piece) { value_.append(piece); }

 private:
  std::string& value_;
};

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
  const auto load_unless_cancelled = [&](PageId id) {
    poll_cancel(cancel);
    return load(id);
  };
  ValueReader reader(chain, load_unless_cancelled, value);
  follow_overflow_chain(chain, scheme, reader);
}

}  // namespace vorlane
