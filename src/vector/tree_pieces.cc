#include "vector/tree_pieces.h"

#include <algorithm>
#include <memory>

#include "base/worker_pool.h"
#include "page/branch_node.h"
#include "txn/read_txn.h"

namespace vorlane {
namespace {

constexpr uint64_t kFewestEntriesInPiece = 512;

// What is made of a small piece is still in the cache when it is handed on.
constexpr size_t kPiecesPerWorker = 64;

}  // namespace

TreePieces::TreePieces(Txn& txn, const TreeInfo& tree) : txn_(txn), root_(tree.root), borders_(1) {
  if (txn.limits.budget == nullptr)
    add_borders(root_, std::min(tree.entries / kFewestEntriesInPiece, kPiecesPerWorker * worker_count()));
  borders_.emplace_back();
}

// Cuts what lies below a page into about so many pieces.
void TreePieces::add_borders(PageId branch, size_t pieces) {
  if (pieces <= 1) return;
  const Page& page = txn_.page(branch);
  if (page.page_type() != PageType::Branch || page.num_cells() == 0) return;
  const size_t children = page.num_cells() + size_t{1};
  const size_t groups = std::min(pieces, children);
  for (size_t group = 0; group < groups; ++group) {
    const size_t first = group * children / groups;
    if (first != 0) borders_.emplace_back(branch_node::cell_at(page, first - 1).key);
    add_borders(branch_node::child_at(page, first), (pieces + groups - 1) / groups);
  }
}

void TreePieces::read(const std::function<void(size_t, Entries&)>& visit) const {
  const size_t count = borders_.size() - 1;
  std::vector<std::unique_ptr<ReadTxn>> readers;  // the transaction itself serves the first piece
  for (size_t piece = 1; piece < count; ++piece) readers.push_back(txn_.reader());
  parallel_for(count, [&](size_t piece) {
    Entries entries(piece == 0 ? txn_ : *readers[piece - 1], root_, borders_[piece], borders_[piece + 1]);
    visit(piece, entries);
  });
}

}  // namespace vorlane
