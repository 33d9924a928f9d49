#pragma once

#include <functional>
#include <span>

#include "base/ids.h"
#include "page/page.h"
#include "txn/page_table.h"

namespace vorlane {

// The hash of a tree lies in its root page and covers every entry: trees with equal hashes hold the same, and
// where two differ, only the children with different hashes need a look. All zero means "not known" and is
// never taken for a hash.
namespace merkle {

// Gives the hash that is stored in a page: of a child, or of the first page of an overflow chain.
using StoredHash = std::function<MerkleHash(PageId)>;

MerkleHash leaf_hash(const Page& leaf, const StoredHash& stored);

// Not known when the hash of a child is not.
MerkleHash branch_hash(const Page& branch, const StoredHash& stored);

// Two steps renew the hashes of the pages that a transaction wrote and has in `pages`; `stored`
// answers for other pages, in the first step on any thread. First come the leaves among `written`...
void renew_leaf_hashes(PageTable& pages, std::span<const PageId> written, const StoredHash& stored);

// ... then, tree by tree, the branches with `writer` or a later transaction in their header. Gives the hash
// of the tree.
MerkleHash renew_tree_hash(PageTable& pages, PageId root, TxnId writer, const StoredHash& stored);

}  // namespace merkle
}  // namespace vorlane
