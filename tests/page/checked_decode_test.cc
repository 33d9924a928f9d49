#include "page/checked_decode.h"

#include <gtest/gtest.h>

#include <random>

#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/leaf_node.h"

namespace vorlane {
namespace {

using namespace std::string_literals;

// Cells at 8136, 8120 and 8147.
PagePtr make_leaf() {
  PagePtr page = Page::make(1, PageType::Leaf, 1);
  leaf_node::insert_at(page_make_mut(page), 0, {"c", ValueType::Inline, "three"});
  leaf_node::insert_at(page_make_mut(page), 0, {"a", ValueType::Inline, "one"});
  leaf_node::insert_at(page_make_mut(page), 1, {"b", ValueType::Overflow, "\5\0\0\0\x88\x13\0\0"s});
  return page;
}

// Cells at 8153 and 8146.
PagePtr make_branch() {
  PagePtr page = Page::make(1, PageType::Branch, 1);
  branch_node::insert_separator(page_make_mut(page), 0, 10, "f", 20);
  branch_node::insert_separator(page_make_mut(page), 1, 20, "k", 30);
  return page;
}

TEST(CheckedDecode, NamesWhatIsWrong) {
  const PagePtr leaf = make_leaf(), branch = make_branch();
  const struct {
    const PagePtr& page;
    size_t offset;
    std::string bytes;
    const char* message;
  } cases[] = {
      {leaf, 24, "\xD1\x0F"s, "cell pointer array ends at 8162, beyond page body 8160"},
      {leaf, 26, "\x45\0"s, "cell area starts at 69, outside 70..=8160"},
      {leaf, 64, "\xB7\x1F"s, "cell 0 offset 8119 lies outside cell area 8120..8160"},
      {leaf, 68, "\xDB\x1F"s, "leaf cell 2 header ends at 8161, beyond page body 8160"},
      {leaf, 8147, "\7"s, "leaf cell 2 key ends at 8160, leaving no value type byte"},
      {leaf, 8149, "\6"s, "leaf cell 2 value ends at 8161, beyond page body 8160"},
      {leaf, 8154, "\3"s, "leaf cell 2 has invalid value type 3"},
      {leaf, 8138, "\4"s, "cells 0 and 2 overlap at byte 8147"},
      {leaf, 28, "\x71\x1F"s, "free-space accounting records 8049 bytes, expected 8050"},
      {leaf, 8142, "b"s, "leaf keys 0 and 1 are not strictly ordered"},
      {leaf, 8143, "\1"s, "leaf cell 0 overflow reference has 3 bytes instead of 8"},
      {leaf, 8128, "\0"s, "leaf cell 1 overflow reference has invalid first page 0"},
      {leaf, 8132, "\1\0\0\x40"s, "leaf cell 1 overflow length 1073741825 exceeds 1073741824"},
      {branch, 66, "\xDB\x1F"s, "branch cell 1 header ends at 8161, beyond page body 8160"},
      {branch, 8150, "\x9"s, "branch cell 1 key ends at 8161, beyond page body 8160"},
      {branch, 8152, "f"s, "branch separator keys 0 and 1 are not strictly ordered"},
      {branch, 8153, "\xFF\xFF\xFF\xFF"s, "branch child 0 is invalid"},
      {branch, 30, "\1"s, "branch child 2 points back to page 1"},
      {branch, 30, "\xA"s, "branch child duplicates page 10"},
  };
  for (const auto& [page, offset, bytes, message] : cases) {
    EXPECT_FALSE(find_fault(*page));
    PagePtr damaged = page;
    std::copy(bytes.begin(), bytes.end(), page_make_mut(damaged).body().begin() + offset);
    const auto fault = find_fault(*damaged);
    EXPECT_EQ(fault ? fault->message() : "", message);
  }
}

TEST(CheckedDecode, LetsNothingPassThatCannotBeRead) {
  std::mt19937 random(1);
  PagePtr full = Page::make(1, PageType::Leaf, 1);
  for (size_t slot = 0;
       leaf_node::insert_at(page_make_mut(full), slot, {std::to_string(1000 + slot), {}, "value"});)
    ++slot;
  size_t passed = 0;
  for (const PagePtr& page : {make_leaf(), make_branch(), full}) {
    for (int round = 0; round < 20000; ++round) {
      PagePtr damaged = page;
      auto& body = page_make_mut(damaged).body();
      const size_t from = round % 2 == 0 ? 24 : kPageSize - 64;  // the counts and slots, or the cells
      for (int flips = 1 + random() % 3; flips > 0; --flips) body[from + random() % 64] ^= 1 << random() % 8;
      if (find_fault(*damaged)) continue;
      ++passed;
      for (size_t slot = 0; slot < damaged->num_cells(); ++slot) EXPECT_NO_THROW(damaged->cell_bytes(slot));
    }
  }
  EXPECT_GT(passed, 0);
}

TEST(CheckedDecode, AsksForTheRightPage) {
  const auto kind_of = [](uint16_t type, PageId id) -> int {
    PagePtr page = Page::make(1, PageType(type), 1);
    try {
      checked_decode(*page, id);
      return -1;
    } catch (const StorageError& error) {
      return error.kind();
    }
  };
  for (const uint16_t type : {1, 2, 3, 4}) {
    EXPECT_EQ(kind_of(type, 1), -1);
    EXPECT_EQ(kind_of(type, 2), StorageError::DatabaseCorrupted);
  }
  for (const uint16_t type : {0, 5}) EXPECT_EQ(kind_of(type, 1), StorageError::InvalidPageType);
}

}  // namespace
}  // namespace vorlane
