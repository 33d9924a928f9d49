#include "vector/tree_pieces.h"

#include <algorithm>
#include <memory>

#include "base/eager.h"
#include "base/worker_pool.h"
#include "txn/read_txn.h"
#include "txn/tree/leaf_borders.h"

namespace vorlane {
namespace {

constexpr uint64_t kFewestEntriesInPiece = unless_eager(512, 2);

// What is made of a small piece is still in the cache when it is handed on.
constexpr size_t kPiecesPerWorker = 64;

constexpr size_t kFewestKeysInPiece = unless_eager(64, 2);

// Into how many pieces work is cut that would be enough for `most`.
size_t count_pieces(const Txn& txn, uint64_t most) {
  return txn.limits.budget != nullptr ? 1 : std::clamp<size_t>(most, 1, kPiecesPerWorker * worker_count());
}

}  // namespace

void read_pieces(Txn& txn, size_t count, const std::function<void(size_t, Txn&)>& read) {
  std::vector<std::unique_ptr<ReadTxn>> readers;  // the transaction itself serves the first piece
  for (size_t piece = 1; piece < count; ++piece) readers.push_back(txn.reader());
  parallel_for(count, [&](size_t piece) { read(piece, piece == 0 ? txn : *readers[piece - 1]); });
}

TreePieces::TreePieces(Txn& txn, const TreeInfo& tree) : txn_(txn), root_(tree.root), borders_(2) {
  const size_t pieces = count_pieces(txn, tree.entries / kFewestEntriesInPiece);
  if (pieces > 1) borders_ = LeafBorders(txn, root_, "", "").cut(pieces);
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
