#include "txn/tree/overflow_chain.h"

#include <algorithm>
#include <utility>

#include "base/byte_order.h"
#include "base/storage_error.h"
#include "crypto/labels.h"
#include "page/overflow.h"
#include "txn/tree/follow_chain.h"

namespace vorlane {
namespace {

class ValueReader : public StrictChain {
 public:
  ValueReader(OverflowRef chain, std::function<PagePtr(PageId)> load, std::string& value,
              const IsEnough& is_enough)
      : StrictChain(chain, std::move(load)), length_(chain.length), value_(value), is_enough_(is_enough) {
    value.clear();  // what was there comes to the same place again
    value.reserve(length_);
  }

  // Whoever gets to the end of the value goes on to that of the chain.
  PagePtr load(PageId id) {
    const bool has_enough = !value_.empty() && value_.size() < length_ && is_enough_ && is_enough_(value_);
    return has_enough ? PagePtr() : StrictChain::load(id);
  }
  void add(std::string_view piece) { value_.append(piece); }

 private:
  const size_t length_;
  std::string& value_;
  const IsEnough& is_enough_;
};

// What its first page tells of a value. Most readers of a row with a long text or a vector want no more than
// the short columns before that. Whoever needs all of it gets it from here if somebody has tested it already.
bool read_first_page(OverflowRef chain, const Page& page, std::string& value, const IsEnough& is_enough) {
  constexpr size_t kFewBytes = 1024;
  if (overflow::payload_length(page) > std::min<size_t>(overflow::kCapacity, chain.length)) return false;
  value.reserve(chain.length);  // what is read stays in its place when more is wanted
  const std::string_view payload = overflow::payload(page);
  if (is_enough && chain.length > kFewBytes) {
    value.assign(payload.substr(0, kFewBytes));
    if (is_enough(value)) return true;
  }
  const bool is_whole = payload.size() == chain.length;
  if (is_whole ? !page.is_payload_tested() : !is_enough) return false;
  value.assign(payload);
  return is_whole || is_enough(value);
}

bool has_piece(const Page& page, std::string_view piece) {
  return page.page_type() == PageType::Overflow && overflow::payload_length(page) == piece.size() &&
         overflow::payload(page) == piece;
}

}  // namespace

OverflowDigest::OverflowDigest(uint32_t length) noexcept : hash_(label::kOverflowDigest) {
  store_le<uint32_t>(waiting_.data(), length);
  waiting_size_ = sizeof length;
}

void OverflowDigest::add(std::string_view payload) noexcept {
  while (!payload.empty()) {
    const size_t count = payload.copy(waiting_.data() + waiting_size_, waiting_.size() - waiting_size_);
    payload.remove_prefix(count);
    waiting_size_ += count;
    if (waiting_size_ == waiting_.size()) hash_waiting();
  }
}

MerkleHash OverflowDigest::finish() noexcept {
  hash_waiting();
  return hash_.finish<sizeof(MerkleHash)>();
}

void OverflowDigest::hash_waiting() noexcept {
  hash_.add({waiting_.data(), std::exchange(waiting_size_, 0)});
}

void read_overflow_chain(OverflowRef chain, MerkleScheme scheme, std::function<PagePtr(PageId)> load,
                         const CancelFlag* cancel, std::string& value, const IsEnough& is_enough) {
  const bool is_whole = value.size() == chain.length;
  if (!value.empty() && (is_whole || (is_enough && is_enough(value)))) return;
  PagePtr first;
  const auto load_unless_cancelled = [&](PageId id) {
    poll_cancel(cancel);
    return first && id == chain.first_page ? first : load(id);
  };
  first = StrictChain(chain, load_unless_cancelled).load(chain.first_page);
  if (read_first_page(chain, *first, value, is_enough)) return;
  ValueReader reader(chain, load_unless_cancelled, value, is_enough);
  const MerkleHash digest = follow_overflow_chain(chain, scheme, reader);
  if (overflow::payload_length(*first) == chain.length && digest == first->merkle_hash())
    first->note_payload_tested();
}

// The first page is always a new one, since it has the digest.
ChainEnd find_common_end(const WritePages& pages, OverflowRef chain, std::string_view value,
                         const CancelFlag* cancel) {
  if (chain.length != value.size()) return {};
  ChainEnd end;
  size_t place = 0;
  for (PageId id = chain.first_page; id != 0; place += overflow::kCapacity) {
    poll_cancel(cancel);
    if (place >= value.size()) return {};  // a damaged chain
    const PagePtr page = pages.peek(id);
    if (place == 0 || !has_piece(*page, value.substr(place, overflow::kCapacity)))
      end = {};
    else if (end.page == 0)
      end = {id, place};
    id = page->right_child();
  }
  return place >= value.size() ? end : ChainEnd();
}

OverflowRef write_overflow_chain(WritePages& pages, std::string_view value, ChainEnd end,
                                 const CancelFlag* cancel) {
  const auto length = static_cast<uint32_t>(value.size());
  OverflowDigest digest(length);
  Page* first = nullptr;
  Page* last = nullptr;
  for (size_t place = 0; place < value.size(); place += overflow::kCapacity) {
    poll_cancel(cancel);
    const std::string_view piece = value.substr(place, overflow::kCapacity);
    digest.add(piece);
    if (place >= end.place) continue;
    Page& page = pages.add(PageType::Overflow);
    overflow::set_payload(page, piece);
    if (last != nullptr) last->set_right_child(page.page_id());
    if (first == nullptr) first = &page;
    last = &page;
  }
  last->set_right_child(end.page);
  first->set_merkle_hash(digest.finish());
  return {first->page_id(), length};
}

}  // namespace vorlane
