#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "page/page.h"

namespace vorlane {

// What is wrong with a branch or a leaf. Its numbers fill the message.
struct PageFault {
  enum Kind : uint8_t {
    // Of the cells as such.
    SlotsTooLong,
    AreaOutOfBounds,
    CellOutsideArea,
    LeafHeaderTooLong,
    LeafKeyTooLong,
    LeafValueTooLong,
    BadValueType,
    BranchHeaderTooLong,
    BranchKeyTooLong,
    CellsOverlap,
    WrongFreeSpace,
    // Of what they say.
    LeafKeysUnordered,
    SeparatorsUnordered,
    BadReferenceSize,
    BadFirstPage,
    ValueTooLong,
    BadChild,
    ChildIsItself,
    ChildTwice,
  };

  Kind kind;
  std::array<uint64_t, 4> numbers{};

  std::string message() const;
};

// A page that passes has cells inside its body that do not overlap, so that any of them can be read.
std::optional<PageFault> find_cell_fault(const Page& page);

// Besides, a page that passes has its keys in order, and its references can be followed.
std::optional<PageFault> find_fault(const Page& page);

// Tests a page that was read as `id`, whatever its type. Chains are tested by those who follow them.
void checked_decode(const Page& page, PageId id);

}  // namespace vorlane
