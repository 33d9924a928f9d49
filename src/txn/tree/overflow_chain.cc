#include "txn/tree/overflow_chain.h"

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

void read_overflow_chain(OverflowRef chain, MerkleScheme scheme, std::function<PagePtr(PageId)> load,
                         const CancelFlag* cancel, std::string& value) {
  const auto load_unless_cancelled = [&](PageId id) {
    poll_cancel(cancel);
    return load(id);
  };
  ValueReader reader(chain, load_unless_cancelled, value);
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
