#include "txn/tree/overflow_chain.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/storage_error.h"
#include "crypto/labels.h"
#include "page/overflow.h"
#include "txn/tree/follow_chain.h"

namespace vorlane {
namespace {

class ValueReader : public StrictChain {
 public:
  ValueReader(OverflowRef chain, std::function<PagePtr(PageId)> load, std::string& value,
              const std::function<bool(std::string_view)>& is_enough)
      : StrictChain(chain, std::move(load)), value_(value), is_enough_(is_enough), known_(value.size()) {
    value.reserve(chain.length);
  }

  PagePtr load(PageId id) { return is_enough_ && is_enough_(value_) ? PagePtr() : StrictChain::load(id); }
  void add(std::string_view piece) {
    const size_t known = std::min(known_, piece.size());
    known_ -= known;
    value_.append(piece.substr(known));
  }

 private:
  std::string& value_;
  const std::function<bool(std::string_view)>& is_enough_;
  size_t known_;  // bytes of the value that come once more
};

}  // namespace

OverflowDigest::OverflowDigest(uint32_t length) noexcept : hash_(label::kOverflowDigest) {
  std::array<uint8_t, 4> bytes;
  store_le<uint32_t>(bytes.data(), length);
  hash_.add(view(bytes));
}

void read_overflow_chain(OverflowRef chain, MerkleScheme scheme, std::function<PagePtr(PageId)> load,
                         const CancelFlag* cancel, std::string& value,
                         const std::function<bool(std::string_view)>& is_enough) {
  if (!value.empty() && value.size() == chain.length) return;
  const auto load_unless_cancelled = [&](PageId id) {
    poll_cancel(cancel);
    return load(id);
  };
  ValueReader reader(chain, load_unless_cancelled, value, is_enough);
  follow_overflow_chain(chain, scheme, reader);
}

OverflowRef write_overflow_chain(WritePages& pages, std::string_view value, const CancelFlag* cancel) {
  const auto length = static_cast<uint32_t>(value.size());
  OverflowDigest digest(length);
  Page* first = nullptr;
  Page* last = nullptr;
  for (size_t place = 0; place < value.size(); place += overflow::kCapacity) {
    poll_cancel(cancel);
    const std::string_view piece = value.substr(place, overflow::kCapacity);
    Page& page = pages.add(PageType::Overflow);
    overflow::set_payload(page, piece);
    digest.add(piece);
    if (last != nullptr) last->set_right_child(page.page_id());
    if (first == nullptr) first = &page;
    last = &page;
  }
  last->set_right_child(0);
  first->set_merkle_hash(digest.finish());
  return {first->page_id(), length};
}

}  // namespace vorlane
