#include "page/checked_decode.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/leaf_node.h"
#include "page/search_key.h"

namespace vorlane {
namespace {

using Fault = std::optional<PageFault>;

// In the order of PageFault::Kind.
constexpr std::array<const char*, PageFault::ChildTwice + 1> kMessages = {
    "cell pointer array ends at {}, beyond page body {}",
    "cell area starts at {}, outside {}..={}",
    "cell {} offset {} lies outside cell area {}..{}",
    "leaf cell {} header ends at {}, beyond page body {}",
    "leaf cell {} key ends at {}, leaving no value type byte",
    "leaf cell {} value ends at {}, beyond page body {}",
    "leaf cell {} has invalid value type {}",
    "branch cell {} header ends at {}, beyond page body {}",
    "branch cell {} key ends at {}, beyond page body {}",
    "cells {} and {} overlap at byte {}",
    "free-space accounting records {} bytes, expected {}",
    "leaf keys {} and {} are not strictly ordered",
    "branch separator keys {} and {} are not strictly ordered",
    "leaf cell {} overflow reference has {} bytes instead of 8",
    "leaf cell {} overflow reference has invalid first page {}",
    "leaf cell {} overflow length {} exceeds {}",
    "branch child {} is invalid",
    "branch child {} points back to page {}",
    "branch child duplicates page {}",
};
static_assert(kMessages.back() != nullptr, "a kind lacks its text");

struct Extent {
  size_t begin;
  size_t end;
};

size_t slot_value(const Page& page, size_t slot) {
  return load_le<uint16_t>(page.body().data() + PageHeader::kSize + Page::kSlotSize * slot);
}

// The cells must not be touched before this has passed.
Fault find_slot_fault(const Page& page) {
  const size_t slots_end = PageHeader::kSize + Page::kSlotSize * page.num_cells();
  const size_t start = page.cell_area_start();
  if (page.num_cells() > Page::kMaxCells) return PageFault{PageFault::SlotsTooLong, {slots_end, kPageSize}};
  if (start < slots_end || start > kPageSize)
    return PageFault{PageFault::AreaOutOfBounds, {start, slots_end, kPageSize}};
  for (size_t slot = 0; slot < page.num_cells(); ++slot) {
    const size_t offset = slot_value(page, slot);
    if (offset < start || offset >= kPageSize)
      return PageFault{PageFault::CellOutsideArea, {slot, offset, start, kPageSize}};
  }
  return {};
}

Fault measure_leaf_cell(const Page& page, size_t slot, Extent& extent) {
  const uint8_t* const body = page.body().data();
  const size_t key_begin = extent.begin + 6;
  if (key_begin > kPageSize) return PageFault{PageFault::LeafHeaderTooLong, {slot, key_begin, kPageSize}};
  const size_t key_end = key_begin + load_le<uint16_t>(body + extent.begin);
  if (key_end >= kPageSize) return PageFault{PageFault::LeafKeyTooLong, {slot, key_end}};
  extent.end = key_end + 1 + load_le<uint32_t>(body + extent.begin + 2);
  if (extent.end > kPageSize) return PageFault{PageFault::LeafValueTooLong, {slot, extent.end, kPageSize}};
  if (body[key_end] > static_cast<uint8_t>(ValueType::Tombstone))
    return PageFault{PageFault::BadValueType, {slot, body[key_end]}};
  return {};
}

Fault measure_branch_cell(const Page& page, size_t slot, Extent& extent) {
  const size_t key_begin = extent.begin + 6;
  if (key_begin > kPageSize) return PageFault{PageFault::BranchHeaderTooLong, {slot, key_begin, kPageSize}};
  extent.end = key_begin + load_le<uint16_t>(page.body().data() + extent.begin + 4);
  if (extent.end > kPageSize) return PageFault{PageFault::BranchKeyTooLong, {slot, extent.end, kPageSize}};
  return {};
}

// Marks the bytes that cells occupy: far cheaper than sorting the cells of every page that is read.
class OccupiedBytes {
 public:
  // False when one of the bytes is occupied already.
  bool occupy(Extent extent) {
    uint64_t taken = 0;
    for (size_t begin = extent.begin; begin < extent.end;) {
      const size_t end = std::min(extent.end, (begin / 64 + 1) * 64);
      const uint64_t bits = ~uint64_t{0} >> (64 - (end - begin)) << begin % 64;
      taken |= words_[begin / 64] & bits;
      words_[begin / 64] |= bits;
      begin = end;
    }
    return taken == 0;
  }

 private:
  std::array<uint64_t, (kPageSize + 63) / 64> words_{};
};

template <class Measure>
PageFault describe_overlap(const Page& page, Measure measure) {
  struct Cell {
    Extent extent;
    size_t slot;
  };
  std::vector<Cell> cells(page.num_cells());
  for (size_t slot = 0; slot < cells.size(); ++slot) {
    cells[slot] = {{slot_value(page, slot), 0}, slot};
    measure(page, slot, cells[slot].extent);
  }
  std::sort(cells.begin(), cells.end(),
            [](const Cell& a, const Cell& b) { return a.extent.begin < b.extent.begin; });
  const auto pair = std::adjacent_find(
      cells.begin(), cells.end(), [](const Cell& a, const Cell& b) { return b.extent.begin < a.extent.end; });
  VORLANE_CHECK(pair != cells.end(), "no cells overlap");
  return {PageFault::CellsOverlap, {pair[0].slot, pair[1].slot, pair[1].extent.begin}};
}

template <class Measure>
Fault find_cell_fault(const Page& page, Measure measure) {
  if (Fault fault = find_slot_fault(page)) return fault;
  OccupiedBytes occupied;
  bool overlap = false;
  size_t free_space = Page::kEmptyFreeSpace - Page::kSlotSize * page.num_cells();
  for (size_t slot = 0; slot < page.num_cells(); ++slot) {
    Extent extent{slot_value(page, slot), 0};
    if (Fault fault = measure(page, slot, extent)) return fault;
    overlap |= !occupied.occupy(extent);
    free_space -= extent.end - extent.begin;
  }
  if (overlap) return describe_overlap(page, measure);
  if (page.free_space() != free_space)
    return PageFault{PageFault::WrongFreeSpace, {page.free_space(), free_space}};
  return {};
}

template <class CellAt>
Fault find_order_fault(const Page& page, CellAt cell_at, PageFault::Kind kind) {
  for (size_t slot = 1; slot < page.num_cells(); ++slot) {
    if (SearchKey(cell_at(page, slot - 1).key).compare(cell_at(page, slot).key) >= 0)
      return PageFault{kind, {slot - 1, slot}};
  }
  return {};
}

Fault find_reference_fault(size_t slot, std::string_view value) {
  if (value.size() != OverflowRef::kSize) return PageFault{PageFault::BadReferenceSize, {slot, value.size()}};
  const OverflowRef chain = OverflowRef::decode(value);
  if (chain.first_page == 0 || chain.first_page == kNoPage)
    return PageFault{PageFault::BadFirstPage, {slot, chain.first_page}};
  if (chain.length > OverflowRef::kMaxLength)
    return PageFault{PageFault::ValueTooLong, {slot, chain.length, OverflowRef::kMaxLength}};
  return {};
}

Fault find_leaf_fault(const Page& page) {
  if (Fault fault = find_order_fault(page, leaf_node::cell_at, PageFault::LeafKeysUnordered)) return fault;
  for (size_t slot = 0; slot < page.num_cells(); ++slot) {
    const LeafCell cell = leaf_node::cell_at(page, slot);
    if (cell.type != ValueType::Overflow) continue;
    if (Fault fault = find_reference_fault(slot, cell.value)) return fault;
  }
  return {};
}

Fault find_branch_fault(const Page& page) {
  if (Fault fault = find_order_fault(page, branch_node::cell_at, PageFault::SeparatorsUnordered))
    return fault;
  std::vector<PageId> children(page.num_cells() + 1);
  for (size_t child = 0; child < children.size(); ++child) {
    children[child] = branch_node::child_at(page, child);
    if (children[child] == kNoPage) return PageFault{PageFault::BadChild, {child}};
    if (children[child] == page.page_id())
      return PageFault{PageFault::ChildIsItself, {child, page.page_id()}};
  }
  std::sort(children.begin(), children.end());
  const auto twice = std::adjacent_find(children.begin(), children.end());
  if (twice != children.end()) return PageFault{PageFault::ChildTwice, {*twice}};
  return {};
}

}  // namespace

std::string PageFault::message() const {
  return fmt::format(fmt::runtime(kMessages[kind]), numbers[0], numbers[1], numbers[2], numbers[3]);
}

std::optional<PageFault> find_cell_fault(const Page& page) {
  return page.page_type() == PageType::Leaf ? find_cell_fault(page, measure_leaf_cell)
                                            : find_cell_fault(page, measure_branch_cell);
}

std::optional<PageFault> find_fault(const Page& page) {
  if (Fault fault = find_cell_fault(page)) return fault;
  return page.page_type() == PageType::Leaf ? find_leaf_fault(page) : find_branch_fault(page);
}

void checked_decode(const Page& page, PageId id) {
  if (page.page_id() != id) throw StorageError(StorageError::DatabaseCorrupted);
  switch (page.page_type()) {
    case PageType::Branch:
    case PageType::Leaf:
      if (find_fault(page)) throw StorageError(StorageError::DatabaseCorrupted);
      return;
    case PageType::Overflow:
    case PageType::PendingFree:
      return;
  }
  throw_invalid_page_type(page);
}

}  // namespace vorlane
