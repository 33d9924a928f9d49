#include "txn/commit/merkle.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/scratch.h"
#include "base/storage_error.h"
#include "base/worker_pool.h"
#include "crypto/blake3.h"
#include "page/branch_node.h"
#include "page/leaf_node.h"

namespace vorlane::merkle {
namespace {

constexpr MerkleHash kUnknown = {};
constexpr size_t kPagesPerTask = 8;  // less would not be worth waking another thread

MerkleHash hash_of(std::string_view bytes) { return Blake3().add(bytes).finish<sizeof(MerkleHash)>(); }

void append_value(std::string& bytes, const LeafCell& cell, const StoredHash& stored) {
  if (cell.type != ValueType::Overflow) {
    append_le<uint32_t>(bytes, static_cast<uint32_t>(cell.value.size()));
    bytes.append(cell.value);
    return;
  }
  const OverflowRef chain = OverflowRef::decode(cell.value);
  const MerkleHash digest = stored(chain.first_page);
  if (digest == kUnknown)
    throw StorageError(StorageError::CorruptOverflowChain,
                       fmt::format("overflow head page:{} has no payload digest", chain.first_page));
  append_le<uint32_t>(bytes, chain.length);
  bytes.append(view(digest));
}

}  // namespace

MerkleHash leaf_hash(const Page& leaf, const StoredHash& stored) {
  Scratch<std::string> bytes;
  bytes->clear();
  bytes->reserve(3 * kPageSize);  // enough for any leaf: growing would leave copies behind
  for (size_t slot = 0; slot < leaf.num_cells(); ++slot) {
    const LeafCell cell = leaf_node::cell_at(leaf, slot);
    append_le<uint16_t>(*bytes, static_cast<uint16_t>(cell.key.size()));
    bytes->append(cell.key);
    append_le<uint8_t>(*bytes, static_cast<uint8_t>(cell.type));
    append_value(*bytes, cell, stored);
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

void renew_leaf_hashes(PageMap& pages, std::span<const PageId> written, const StoredHash& stored) {
  const StoredHash chain_digest = [&](PageId chain) {
    const auto first = pages.find(chain);
    return first == pages.end() ? stored(chain) : first->second->merkle_hash();
  };
  const auto renew = [&](PageId id) {
    PagePtr& page = pages.find(id).value();
    if (page->page_type() == PageType::Leaf)
      page_make_mut(page).set_merkle_hash(leaf_hash(*page, chain_digest));
  };
  parallel_for((written.size() + kPagesPerTask - 1) / kPagesPerTask, [&](size_t task) {
    const auto rest = written.subspan(task * kPagesPerTask);
    for (const PageId id : rest.first(std::min(kPagesPerTask, rest.size()))) renew(id);
  });
}

MerkleHash renew_tree_hash(PageMap& pages, PageId root, TxnId writer, const StoredHash& stored) {
  const auto found = pages.find(root);
  if (found == pages.end()) return stored(root);
  PagePtr& page = found.value();
  if (page->txn_id() < writer || page->page_type() != PageType::Branch) return page->merkle_hash();

  const MerkleHash hash =
      branch_hash(*page, [&](PageId child) { return renew_tree_hash(pages, child, writer, stored); });
  page_make_mut(page).set_merkle_hash(hash);
  return hash;
}

}  // namespace vorlane::merkle
