#include "page/page.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/checked_decode.h"
#include "page/leaf_node.h"
#include "page/overflow.h"

namespace vorlane {
namespace {

std::string hex(const Page& page, size_t begin, size_t end) {
  std::string text;
  for (size_t i = begin; i < end; ++i) text += fmt::format("{:02x}", page.body()[i]);
  return text;
}

TEST(Page, Bytes) {
  PagePtr leaf_pointer = Page::make(7, PageType::Leaf, 0x0102);
  Page& leaf = page_make_mut(leaf_pointer);
  leaf.update_checksum();
  EXPECT_EQ(hex(leaf, 0, 64),
            "acd9f16298cf51a6"
            "07000000"
            "0200"
            "0000"
            "0201000000000000"
            "0000"
            "e01f"
            "a01f"
            "00000000"
            "0000" +
                std::string(56, '0'));
  ASSERT_TRUE(leaf_node::insert_at(leaf, 0, {"b", ValueType::Inline, "xyz"}));
  ASSERT_TRUE(leaf_node::insert_at(leaf, 0,
                                   {"ab", ValueType::Overflow, std::string_view("\5\0\0\0\x88\x13\0\0", 8)}));
  EXPECT_EQ(hex(leaf, 24, 34),
            "0200"
            "c41f"
            "801f"
            "00000000");
  EXPECT_EQ(hex(leaf, 64, 68),
            "c41f"
            "d51f");
  EXPECT_EQ(hex(leaf, 0x1fc4, kPageSize),
            "0200"
            "08000000"
            "6162"
            "01"
            "0500000088130000"
            "0100"
            "03000000"
            "62"
            "00"
            "78797a");

  PagePtr branch_pointer = Page::make(8, PageType::Branch, 1);
  Page& branch = page_make_mut(branch_pointer);
  ASSERT_TRUE(branch_node::insert_separator(branch, 0, 3, "m", 4));
  EXPECT_EQ(hex(branch, 24, 34),
            "0100"
            "d91f"
            "971f"
            "04000000");
  EXPECT_EQ(hex(branch, 64, 66), "d91f");
  EXPECT_EQ(hex(branch, 0x1fd9, kPageSize),
            "03000000"
            "0100"
            "6d");

  PagePtr chain_pointer = Page::make(9, PageType::Overflow, 1);
  Page& chain = page_make_mut(chain_pointer);
  chain.set_right_child(10);
  overflow::set_payload(chain, "data");
  EXPECT_EQ(hex(chain, 24, 36),
            "0000"
            "e01f"
            "a01f"
            "0a000000"
            "0000");
  EXPECT_EQ(hex(chain, 64, 72),
            "04000000"
            "64617461");
}

TEST(Page, IsCopiedBeforeItChangesUnderAnotherHolder) {
  PagePtr mine = Page::make(1, PageType::Leaf, 1);
  const Page* const first = mine.get();
  EXPECT_EQ(&page_make_mut(mine), first);
  const PagePtr theirs = mine;
  page_make_mut(mine).set_right_child(5);
  EXPECT_EQ(theirs.get(), first);
  EXPECT_EQ(theirs->right_child(), 0);
  EXPECT_EQ(mine->right_child(), 5);
}

TEST(LeafNode, BehavesAsAMap) {
  std::mt19937 random(1);
  for (const size_t longest_value : {0, 40, 1920}) {
    PagePtr pointer = Page::make(1, PageType::Leaf, 1);
    Page& page = page_make_mut(pointer);
    std::map<std::string, std::string> model;
    size_t full = 0;
    for (int step = 0; step < 20000; ++step) {
      const std::string key(1 + random() % 12, static_cast<char>('a' + random() % 26));
      const std::string value(random() % (longest_value + 1), static_cast<char>(random()));
      const auto place = leaf_node::search(page, key);
      ASSERT_EQ(place.found, model.contains(key));
      ASSERT_EQ(place.slot, std::distance(model.begin(), model.lower_bound(key)));
      if (place.found && random() % 2 == 0) {
        page.remove_cell(place.slot);
        model.erase(key);
      } else if (place.found ? leaf_node::replace_at(page, place.slot, {key, ValueType::Inline, value})
                             : leaf_node::insert_at(page, place.slot, {key, ValueType::Inline, value})) {
        model[key] = value;
      } else {
        ASSERT_LT(page.free_space(), 9 + key.size() + value.size());
        model.erase(key);
        ++full;
      }
      const auto fault = find_fault(page);
      ASSERT_FALSE(fault) << fault->message();
    }
    ASSERT_EQ(page.num_cells(), model.size());
    size_t slot = 0;
    for (const auto& [key, value] : model) {
      EXPECT_EQ(leaf_node::cell_at(page, slot).key, key);
      EXPECT_EQ(leaf_node::cell_at(page, slot++).value, value);
    }
    EXPECT_EQ(full > 0, longest_value > 0);
  }
}

TEST(BranchNode, Routes) {
  PagePtr pointer = Page::make(1, PageType::Branch, 1);
  Page& page = page_make_mut(pointer);
  page.set_right_child(10);
  EXPECT_EQ(branch_node::child_at(page, branch_node::search(page, "any")), 10);
  ASSERT_TRUE(branch_node::insert_separator(page, 0, 10, "\x30", 30));  // 10 | 30
  ASSERT_TRUE(branch_node::insert_separator(page, 0, 10, "\x10", 20));  // 10 | 20 | 30
  ASSERT_TRUE(branch_node::insert_separator(page, 2, 30, "\x50", 50));  // 10 | 20 | 30 | 50
  const struct {
    const char* key;
    PageId child;
  } cases[] = {{"", 10},     {"\x05", 10}, {"\x10", 20}, {"\x10\x01", 20}, {"\x2F", 20},
               {"\x30", 30}, {"\x4F", 30}, {"\x50", 50}, {"\xFF", 50}};
  for (const auto& [key, child] : cases)
    EXPECT_EQ(branch_node::child_at(page, branch_node::search(page, key)), child) << key;
}

}  // namespace
}  // namespace vorlane
