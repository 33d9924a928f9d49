#include "vector/chunked_tree.h"

#include "base/byte_order.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

OpenTable& make_tree(WriteTxn& txn, std::string_view tree) {
  drop_chunked_tree(txn, tree);
  return txn.create_table(tree);
}

}  // namespace

std::string chunk_key(uint32_t number) {
  std::string key;
  append_be<uint32_t>(key, number);
  return key;
}

std::optional<std::string> read_chunk(Txn& txn, std::string_view tree, uint32_t number) {
  try {
    const std::optional<TreeInfo> found = txn.find_tree(tree);
    std::string chunk;
    if (found && txn.get(*found, chunk_key(number), chunk)) return chunk;
  } catch (const StorageError& error) {
    if (error.kind() == StorageError::Interrupted) throw;
  }
  return std::nullopt;
}

void drop_chunked_tree(WriteTxn& txn, std::string_view tree) {
  if (txn.find_table(tree) != nullptr) txn.drop_damaged_table(tree);
}

ChunkedTreeWriter::ChunkedTreeWriter(WriteTxn& txn, std::string_view tree, std::string_view head)
    : txn_(txn), tree_(make_tree(txn, tree)) {
  txn_.insert(tree_, chunk_key(0), head);
  chunk_.reserve(kChunkSize);
}

void ChunkedTreeWriter::append(std::string_view piece) {
  while (!piece.empty()) {
    if (chunk_.size() == kChunkSize) end_chunk();
    const std::string_view fitting = piece.substr(0, kChunkSize - chunk_.size());
    SecretSink(chunk_).append(fitting);
    piece.remove_prefix(fitting.size());
  }
}

void ChunkedTreeWriter::finish() { end_chunk(); }

void ChunkedTreeWriter::end_chunk() {
  txn_.insert(tree_, chunk_key(++number_), view(chunk_));
  chunk_.clear();
}

}  // namespace vorlane
