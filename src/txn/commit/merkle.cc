#include "txn/commit/merkle.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/scratch.h"
#include "base/storage_error.h"
#include "crypto/blake3.h"
#include "page/branch_node.h"
#include "page/leaf_node.h"
#include "txn/commit/for_each_page.h"
#include "txn/tree/find_leaf.h"

namespace vorlane::merkle {
namespace {

constexpr MerkleHash kUnknown = {};

MerkleHash hash_of(std::string_view bytes) { return Blake3().add(bytes).finish<sizeof(MerkleHash)>(); }

// What is hashed of a cell: the key behind its length (16 bits), the type, the length of the value (32 bits),
// and the value or the digest of its chain.
size_t hashed_size(const LeafCell& cell) noexcept {
  return 7 + cell.key.size() + (cell.type == ValueType::Overflow ? sizeof(MerkleHash) : cell.value.size());
}

// Each of these gives the end of what it wrote.
template <std::integral T>
char* put_number(char* to, size_t number) noexcept {
  store_le<T>(to, static_cast<T>(number));
  return to + sizeof(T);
}

char* put_bytes(char* to, std::string_view bytes) noexcept { return std::ranges::copy(bytes, to).out; }

char* put_value(char* to, const LeafCell& cell, const StoredHash& stored) {
  if (cell.type != ValueType::Overflow)
    return put_bytes(put_number<uint32_t>(to, cell.value.size()), cell.value);
  const OverflowRef chain = OverflowRef::decode(cell.value);
  const MerkleHash digest = stored(chain.first_page);
  if (digest == kUnknown)
    throw StorageError(StorageError::CorruptOverflowChain,
                       fmt::format("overflow head page:{} has no payload digest", chain.first_page));
  return put_bytes(put_number<uint32_t>(to, chain.length), view(digest));
}

MerkleHash renew_hash_below(PageTable& pages, PageId id, size_t depth, TxnId writer,
                            const StoredHash& stored) {
  const PagePtr* const found = pages.find(id);
  if (found == nullptr) return stored(id);
  const Page& page = **found;
  if (page.txn_id() < writer || page.page_type() != PageType::Branch) return page.merkle_hash();
  if (depth == kMaxTreeDepth) throw StorageError(StorageError::DatabaseCorrupted);

  const MerkleHash hash = branch_hash(
      page, [&](PageId child) { return renew_hash_below(pages, child, depth + 1, writer, stored); });
  page_make_mut(pages.edit(id)).set_merkle_hash(hash);
  return hash;
}

}  // namespace

MerkleHash leaf_hash(const Page& leaf, const StoredHash& stored) {
  size_t size = 0;
  for (size_t slot = 0; slot < leaf.num_cells(); ++slot) size += hashed_size(leaf_node::cell_at(leaf, slot));
  Scratch<std::string> bytes;
  bytes->resize(size);
  char* to = bytes->data();
  for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
    const LeafCell cell = leaf_node::cell_at(leaf, slot);
    to = put_bytes(put_number<uint16_t>(to, cell.key.size()), cell.key);
    to = put_number<uint8_t>(to, static_cast<uint8_t>(cell.type));
    to = put_value(to, cell, stored);
  }
  const MerkleHash hash = hash_of(*bytes);
  explicit_bzero(bytes->data(), bytes->size());  // the thread keeps the buffer when the database is closed
  return hash;
}

MerkleHash branch_hash(const Page& branch, const StoredHash& stored) {
  Scratch<std::string> bytes;
  bytes->clear();
  bool all_known = true;
  const auto add_child = [&](PageId child) {
    const MerkleHash hash = stored(child);
    all_known &= hash != kUnknown;
    bytes->append(view(hash));
  };
  for (size_t slot = 0; slot < branch.num_cells(); ++slot) add_child(branch_node::child_at(branch, slot));
  if (branch.right_child() != kNoPage) add_child(branch.right_child());
  return all_known ? hash_of(*bytes) : kUnknown;
}

void renew_leaf_hashes(PageTable& pages, std::span<const PageId> written, const StoredHash& stored) {
  const StoredHash chain_digest = [&](PageId chain) {
    const PagePtr* const first = pages.find(chain);
    return first == nullptr ? stored(chain) : (*first)->merkle_hash();
  };
  std::vector<Page*> leaves;
  for (const PageId id : written)
    if ((*pages.find(id))->page_type() == PageType::Leaf) leaves.push_back(&page_make_mut(pages.edit(id)));
  for_each_page(leaves.size(),
                [&](size_t i) { leaves[i]->set_merkle_hash(leaf_hash(*leaves[i], chain_digest)); });
}

MerkleHash renew_tree_hash(PageTable& pages, PageId root, TxnId writer, const StoredHash& stored) {
  return renew_hash_below(pages, root, 1, writer, stored);
}

}  // namespace vorlane::merkle
