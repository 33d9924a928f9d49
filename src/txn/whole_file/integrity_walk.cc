#include "txn/whole_file/integrity_walk.h"

#include <tsl/robin_map.h>

#include <array>
#include <cstddef>
#include <optional>
#include <string_view>

#include "base/hash.h"
#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/checked_decode.h"
#include "page/leaf_node.h"
#include "txn/commit/merkle.h"
#include "txn/tree/find_leaf.h"
#include "txn/tree/follow_chain.h"

namespace vorlane {
namespace {

using Finding = IntegrityFinding;
using LeafVisitor = std::function<void(PageId, const Page&)>;
using Hashes = tsl::robin_map<PageId, MerkleHash, NumberHash>;

constexpr MerkleHash kUnknown = {};

// In the order of PageFault::Kind, up to what is wrong with cells as such.
constexpr std::array<const char*, PageFault::WrongFreeSpace + 1> kCellFaults = {
    "cell pointer array exceeds the page body",
    "cell area start overlaps the cell pointer array",
    "cell offset lies outside the cell area",
    "leaf cell header exceeds the page body",
    "leaf cell key exceeds the page body",
    "leaf cell value exceeds the page body",
    "leaf cell value type is invalid",
    "branch cell header exceeds the page body",
    "branch cell key exceeds the page body",
    "cells overlap",
    "free-space accounting does not match live cells",
};
static_assert(kCellFaults.back() != nullptr, "a kind lacks its text");

std::string describe(const PageFault& fault, PageType type) {
  const std::string text = kCellFaults[fault.kind];
  if (fault.kind != PageFault::CellsOverlap) return text;
  return (type == PageType::Leaf ? "leaf " : "branch ") + text;
}

// Reports what is wrong with the chain of a long value.
class ChainCheck {
 public:
  ChainCheck(IntegrityWalk& walk, OverflowRef chain) : walk_(walk), chain_(chain) {}

  PagePtr load(PageId id) {
    poll_cancel(walk_.cancel);
    PagePtr page = walk_.visit_page(id);
    if (!page || page->page_type() == PageType::Overflow) return page;
    walk_.report(Finding::InvalidPageType, {id, "Overflow"});
    return {};
  }
  void add(std::string_view) noexcept {}
  void too_many_pages(size_t count, size_t most) {
    walk_.report(Finding::OverflowChainPageCountOutOfBounds, {chain_.first_page, count, most});
  }
  void page_too_long(PageId id, size_t length) {
    walk_.report(Finding::OverflowPageDataLengthOutOfBounds, {id, length, overflow::kCapacity});
  }
  void wrong_length(uint64_t length) {
    walk_.report(Finding::OverflowChainLengthMismatch, {chain_.first_page, chain_.length, length});
  }
  void wrong_digest(const MerkleHash& stored, const MerkleHash& computed) {
    const std::string instead = stored == kUnknown ? "has no payload digest;"
                                                   : "stores payload digest " + hash_text(stored) + ", but";
    walk_.report(Finding::OverflowDigestMismatch, {chain_.first_page, instead, hash_text(computed)});
  }

 private:
  IntegrityWalk& walk_;
  const OverflowRef chain_;
};

// Keys from one up to, but without, the other.
struct KeyRange {
  std::optional<std::string_view> from;
  std::optional<std::string_view> to;

  bool contains(std::string_view key) const { return !(from && key < *from) && !(to && key >= *to); }
};

// What the parents of a page say of it.
struct Place {
  PageId id;
  uint32_t depth;
  KeyRange range;
};

// Tests one tree. The functions for pages give the hash of what lies below them, or kUnknown.
class TreeCheck {
 public:
  // Every page must have its hash when the tree as a whole is known to have one.
  TreeCheck(IntegrityWalk& walk, bool has_hash, const LeafVisitor* visit)
      : walk_(walk), has_hashes_(has_hash), visit_(visit) {}

  IntegrityTreeStats run(PageId root) {
    stats_.hash = check_page({root, 1, {}});
    return stats_;
  }

 private:
  MerkleHash check_page(const Place& place);
  MerkleHash check_leaf(const Place& place, const Page& leaf);
  MerkleHash check_branch(const Place& place, const Page& branch);
  MerkleHash check_value(const Place& place, size_t slot, const LeafCell& cell);
  bool is_malformed(const Place& place, const Page& page);
  void check_hash(const Place& place, const Page& page, const MerkleHash& computed);

  template <class CellAt>
  bool check_keys(const Place& place, const Page& page, CellAt cell_at);

  IntegrityWalk& walk_;
  bool has_hashes_;
  const LeafVisitor* const visit_;  // null but for the tree of named tables
  IntegrityTreeStats stats_;
};

MerkleHash TreeCheck::check_page(const Place& place) {
  poll_cancel(walk_.cancel);
  const PagePtr page = walk_.visit_page(place.id);
  if (!page || is_malformed(place, *page)) return kUnknown;
  if (place.depth == 1 && page->merkle_hash() != kUnknown) has_hashes_ = true;
  const MerkleHash hash =
      page->page_type() == PageType::Leaf ? check_leaf(place, *page) : check_branch(place, *page);
  check_hash(place, *page, hash);
  return hash;
}

bool TreeCheck::is_malformed(const Place& place, const Page& page) {
  if (page.page_type() != PageType::Leaf && page.page_type() != PageType::Branch) {
    const char* const expected = visit_ == nullptr ? "Leaf or Branch" : "Leaf or Branch (catalog)";
    walk_.report(Finding::InvalidPageType, {place.id, expected});
    return true;
  }
  if (const auto fault = find_cell_fault(page)) {
    walk_.report(Finding::MalformedPage, {place.id, describe(*fault, page.page_type())});
    return true;
  }
  if (place.depth > kMaxTreeDepth) {
    walk_.report(Finding::MalformedPage, {place.id, "it lies deeper than any tree reaches"});
    return true;
  }
  return false;
}

MerkleHash TreeCheck::check_leaf(const Place& place, const Page& leaf) {
  stats_.entries += leaf.num_cells();
  if (place.depth >= stats_.depth) {
    stats_.depth = place.depth;
    stats_.deepest_leaf = place.id;
  }
  check_keys(place, leaf, leaf_node::cell_at);

  Hashes values;
  bool all_known = true;
  for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
    const LeafCell cell = leaf_node::cell_at(leaf, slot);
    if (cell.type != ValueType::Overflow) continue;
    const MerkleHash digest = check_value(place, slot, cell);
    if (digest == kUnknown)
      all_known = false;
    else
      values[OverflowRef::decode(cell.value).first_page] = digest;
  }
  if (visit_ != nullptr) (*visit_)(place.id, leaf);
  return all_known ? merkle::leaf_hash(leaf, [&](PageId chain) { return values[chain]; }) : kUnknown;
}

MerkleHash TreeCheck::check_value(const Place& place, size_t slot, const LeafCell& cell) {
  if (cell.value.size() != OverflowRef::kSize) {
    walk_.report(Finding::MalformedOverflowReference, {place.id, slot, cell.value.size()});
    return kUnknown;
  }
  const OverflowRef chain = OverflowRef::decode(cell.value);
  if (chain.length > OverflowRef::kMaxLength)
    walk_.report(Finding::OverflowLengthOutOfBounds, {place.id, slot, chain.length, OverflowRef::kMaxLength});
  ChainCheck check(walk_, chain);
  return follow_overflow_chain(chain, walk_.slot.merkle_scheme, check);
}

MerkleHash TreeCheck::check_branch(const Place& place, const Page& branch) {
  const size_t last = branch.num_cells();
  if (last == 0) walk_.report(Finding::MalformedPage, {place.id, "branch has no cells"});
  const bool sorted = check_keys(place, branch, branch_node::cell_at);
  Hashes children;
  for (size_t child = 0; child <= last; ++child) {
    const PageId id = branch_node::child_at(branch, child);
    if (id == kNoPage) {
      const char* const which =
          child == last ? "branch right-child reference is invalid" : "branch child reference is invalid";
      walk_.report(Finding::MalformedPage, {place.id, which});
      continue;
    }
    KeyRange range = place.range;
    if (sorted && child > 0) range.from = branch_node::cell_at(branch, child - 1).key;
    if (sorted && child < last) range.to = branch_node::cell_at(branch, child).key;
    children.emplace(id, check_page({id, place.depth + 1, range}));
  }
  return merkle::branch_hash(branch, [&](PageId child) { return children[child]; });
}

// Whether all keys are where they belong.
template <class CellAt>
bool TreeCheck::check_keys(const Place& place, const Page& page, CellAt cell_at) {
  bool sorted = true;
  const auto report = [&](Finding::Kind kind, size_t slot) {
    walk_.report(kind, {place.id, slot});
    sorted = false;
  };
  for (size_t slot = 1; slot < page.num_cells(); ++slot)
    if (cell_at(page, slot - 1).key >= cell_at(page, slot).key) report(Finding::KeyOrderViolation, slot);
  for (size_t slot = 0; slot < page.num_cells(); ++slot)
    if (!place.range.contains(cell_at(page, slot).key)) report(Finding::KeyRangeViolation, slot);
  return sorted;
}

void TreeCheck::check_hash(const Place& place, const Page& page, const MerkleHash& computed) {
  const MerkleHash stored = page.merkle_hash();
  if (computed == kUnknown || computed == stored || (stored == kUnknown && !has_hashes_)) return;
  walk_.report(Finding::PageMerkleMismatch, {place.id, hash_text(stored), hash_text(computed)});
}

}  // namespace

IntegrityTreeStats IntegrityWalk::walk_tree(PageId root, const MerkleHash& recorded) {
  return TreeCheck(*this, recorded != kUnknown, nullptr).run(root);
}

void IntegrityWalk::walk_directory(PageId root, const LeafVisitor& visit) {
  TreeCheck(*this, false, &visit).run(root);
}

PagePtr IntegrityWalk::visit_page(PageId id) {
  if (id >= slot.high_water_mark) {
    report(Finding::ReachablePageOutOfBounds, {id, slot.high_water_mark});
    return {};
  }
  return meet(id) ? read_page(id) : PagePtr();
}

bool IntegrityWalk::meet(PageId id) {
  if (met_.insert(id)) {
    ++met_count_;
    return true;
  }
  report(Finding::DuplicatePageRef, {id});
  return false;
}

PagePtr IntegrityWalk::read_page(PageId id) {
  try {
    PagePtr page = pages_.open_page(id);
    ++report_.pages_checked;
    if (page->page_id() != id) report(Finding::PageIdMismatch, {id, page->page_id()});
    if (page->txn_id() > slot.txn_id)
      report(Finding::PageTransactionOutOfBounds, {id, page->txn_id(), slot.txn_id});
    return page;
  } catch (const StorageError& error) {
    switch (error.kind()) {
      case StorageError::PageTampered:
        report(Finding::PageTampered, {id});
        break;
      case StorageError::ChecksumMismatch:
        report(Finding::ChecksumMismatch, {id});
        break;
      default:
        report(Finding::PageReadFailed, {id, error.what()});
    }
    return {};
  }
}

}  // namespace vorlane
