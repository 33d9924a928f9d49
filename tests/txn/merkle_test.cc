#include "txn/commit/merkle.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/storage_error.h"
#include "page/branch_node.h"
#include "page/leaf_node.h"
#include "support/hex.h"

namespace vorlane {
namespace {

constexpr TxnId kWriter = 5;

// A tree in memory: branch 1 over the leaves 2, 3 and 4, of which 4 lies in the file.
class MerkleTest : public testing::Test {
 protected:
  MerkleTest() {
    Page& branch = add_page(1, PageType::Branch);
    branch.set_right_child(2);
    EXPECT_TRUE(branch_node::insert_separator(branch, 0, 2, "m", 3));
    EXPECT_TRUE(branch_node::insert_separator(branch, 1, 3, "t", 4));
    add_cell(2, {"a", ValueType::Inline, "1"});
    add_cell(3, {"n", ValueType::Inline, "2"});
    stored_[4].fill(4);
    stored_[9].fill(9);
  }

  Page& add_page(PageId id, PageType type, TxnId txn = kWriter) {
    pages_.take(id);
    return page_make_mut(*pages_.add(id, Page::make(id, type, txn)));
  }

  void add_cell(PageId id, const LeafCell& cell) {
    if (!pages_.contains(id)) add_page(id, PageType::Leaf);
    Page& leaf = page_make_mut(pages_.edit(id));
    EXPECT_TRUE(leaf_node::insert_at(leaf, leaf.num_cells(), cell));
  }

  MerkleHash tree_hash(PageId root) {
    const merkle::StoredHash stored = [this](PageId id) { return stored_.at(id); };
    std::vector<PageId> written;
    pages_.for_each([&](const PagePtr& page) {
      if (page->txn_id() >= kWriter) written.push_back(page->page_id());
    });
    merkle::renew_leaf_hashes(pages_, written, stored);
    return merkle::renew_tree_hash(pages_, root, kWriter, stored);
  }

  PageTable pages_;
  std::map<PageId, MerkleHash> stored_;
};

TEST_F(MerkleTest, CoversEntriesAndNothingElse) {
  add_page(7, PageType::Leaf);
  EXPECT_EQ(to_hex(view(tree_hash(7))),
            "af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93ca");  // of nothing

  const MerkleHash before = tree_hash(1);
  EXPECT_EQ(before, (*pages_.find(1))->merkle_hash());
  const MerkleHash untouched = (*pages_.find(2))->merkle_hash();

  // The same entries, placed otherwise.
  Page& leaf = page_make_mut(pages_.edit(3));
  leaf.remove_cell(0);
  add_cell(3, {"n", ValueType::Inline, "2"});
  EXPECT_EQ(tree_hash(1), before);

  add_cell(3, {"o", ValueType::Tombstone, ""});
  EXPECT_NE(tree_hash(1), before);
  EXPECT_EQ((*pages_.find(2))->merkle_hash(), untouched);
}

TEST_F(MerkleTest, TakesTheStoredHashOfWhatWasNotWritten) {
  const MerkleHash before = tree_hash(1);
  page_make_mut(pages_.edit(2)).set_txn_id(kWriter - 1);
  add_cell(2, {"b", ValueType::Inline, "x"});
  EXPECT_EQ(tree_hash(1), before);

  stored_[4] = {};
  EXPECT_EQ(tree_hash(1), MerkleHash());
}

// As in a file that was copied while somebody wrote to it.
TEST_F(MerkleTest, EndsWhereABranchLeadsToItself) {
  page_make_mut(pages_.edit(1)).set_right_child(1);
  EXPECT_THROW(tree_hash(1), StorageError);
}

TEST_F(MerkleTest, LongValuesCountByTheDigestOfTheirChain) {
  const auto in_file = OverflowRef{9, 100}.encode();
  add_cell(3, {"p", ValueType::Overflow, {in_file.data(), in_file.size()}});
  const MerkleHash before = tree_hash(3);
  stored_[9].fill(8);
  EXPECT_NE(tree_hash(3), before);

  const auto fresh = OverflowRef{8, 100}.encode();
  add_page(8, PageType::Overflow).set_merkle_hash(stored_[4]);
  add_cell(3, {"q", ValueType::Overflow, {fresh.data(), fresh.size()}});
  tree_hash(3);
  EXPECT_EQ((*pages_.find(8))->merkle_hash(), stored_[4]);

  add_page(8, PageType::Overflow);
  try {
    tree_hash(1);
    FAIL();
  } catch (const StorageError& error) {
    EXPECT_STREQ(error.what(), "corrupted overflow chain: overflow head page:8 has no payload digest");
  }
}

}  // namespace
}  // namespace vorlane
