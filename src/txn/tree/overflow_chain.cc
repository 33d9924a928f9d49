#include "txn/tree/overflow_chain.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/byte_order.h"
#include "base/storage_error.h"
#include "crypto/labels.h"
#include "page/overflow.h"
#include "txn/tree/follow_chain.h"

namespace vorlane {
namespace {

// Copies the value from pages of which all were tested, or as much of it as is enough. False: somebody has to
// test them, or something is unusual.
bool copy_tested_value(OverflowRef chain, const std::function<PagePtr(PageId)>& load, std::string& value,
                       const IsEnough& is_enough) {
  value.clear();  // what was there comes to the same place again
  value.reserve(chain.length);
  bool is_tested = true;
  for (PageId id = chain.first_page; id != 0;) {
    const PagePtr page = load(id);
    if (page->page_type() != PageType::Overflow ||
        overflow::payload_length(*page) != std::min(chain.length - value.size(), overflow::kCapacity))
      return false;
    value.append(overflow::payload(*page));
    is_tested = is_tested && page->is_payload_tested();
    if (value.size() == chain.length) return is_tested && page->right_child() == 0;
    if (is_enough && is_enough(value)) return true;
    id = page->right_child();
  }
  return false;
}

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
                         const WorkLimits& limits, std::string& value, const IsEnough& is_enough) {
  const bool is_whole = value.size() == chain.length;
  if (!value.empty() && (is_whole || (is_enough && is_enough(value)))) return;
  const auto load_unless_cancelled = [&](PageId id) {
    limits.poll();
    return load(id);
  };
  const auto follow = [&](std::function<PagePtr(PageId)> load_page) {
    ValueReader reader(chain, std::move(load_page), value, is_enough);
    follow_overflow_chain(chain, scheme, reader);
  };
  if (!stays_in_cache(chain)) return follow(load_unless_cancelled);

  std::vector<PagePtr> pages;  // of a value that has to be tested, each is read twice and loaded once
  const auto load_once = [&](PageId id) {
    const auto loaded = std::ranges::find(pages, id, &Page::page_id);
    return loaded != pages.end() ? *loaded : pages.emplace_back(load_unless_cancelled(id));
  };
  if (copy_tested_value(chain, load_once, value, is_enough)) return;
  follow(load_once);
  if (value.size() == chain.length)  // else nobody has come to the digest
    for (const PagePtr& page : pages) page->note_payload_tested();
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
