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

constexpr size_t kFewestKeysInPiece = 64;

// Into how many pieces work is cut that would be enough for `most`.
size_t count_pieces(const Txn& txn, uint64_t most) {
  return txn.limits.budget != nullptr ? 1 : std::clamp<size_t>(most, 1, kPiecesPerWorker * worker_count());
}

// Gives each piece a transaction that no other one uses.
void read_pieces(Txn& txn, size_t count, const std::function<void(size_t, Txn&)>& read) {
  std::vector<std::unique_ptr<ReadTxn>> readers;  // the transaction itself serves the first piece
  for (size_t piece = 1; piece < count; ++piece) readers.push_back(txn.reader());
  parallel_for(count, [&](size_t piece) { read(piece, piece == 0 ? txn : *readers[piece - 1]); });
}

}  // namespace

TreePieces::TreePieces(Txn& txn, const TreeInfo& tree) : txn_(txn), root_(tree.root), borders_(1) {
  add_borders(root_, count_pieces(txn, tree.entries / kFewestEntriesInPiece));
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
  read_pieces(txn_, borders_.size() - 1, [&](size_t piece, Txn& txn) {
    Entries entries(txn, root_, borders_[piece], borders_[piece + 1]);
    visit(piece, entries);
  });
}

void KeyPieces::read(const std::function<void(size_t, Entries&)>& visit) const {
  const size_t count = count_pieces(txn_, keys_.size() / kFewestKeysInPiece);
  read_pieces(txn_, count, [&](size_t piece, Txn& txn) {
    Entries entries(txn, root_, keys_, piece * keys_.size() / count, (piece + 1) * keys_.size() / count);
    visit(piece, entries);
  });
}

}  // namespace vorlane
