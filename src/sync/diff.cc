#include "sync/diff.h"

#include <fmt/format.h>

#include <algorithm>
#include <deque>
#include <utility>

#include "sync/error.h"
#include "sync/limits.h"
#include "sync/table_source.h"
#include "sync/transport.h"
#include "txn/read_txn.h"
#include "txn/tree/tree_walk.h"

namespace vorlane {
namespace {

[[noreturn]] void throw_corrupted() { throw StorageError(StorageError::DatabaseCorrupted); }

// Copies entries from their pages straight into a patch, as long as one message can hold that.
class Difference {
 public:
  Difference(ReadTxn& snapshot, uint64_t source) : snapshot_(snapshot), patch_(PatchMode::Plain, source) {}

  void add_subtree(PagePtr page) {
    TreeWalk walk(page->page_id());
    for (walk.next();; page = snapshot_.load_checked_page(walk.next())) {
      if (!walk.enter(*page)) add_leaf(LeafEntries(snapshot_, std::move(page)));
      if (walk.done()) return;
    }
  }

  PatchWriter take_patch() { return std::move(patch_); }

 private:
  void add_leaf(const LeafEntries& leaf) {
    make_room(leaf.entries());
    for (const DiffEntry& entry : leaf.entries()) {
      if (entry.value_type == ValueType::Tombstone)
        patch_.add({.key = entry.key, .kind = EntryKind::Tombstone});
      else
        patch_.add({.key = entry.key, .value = entry.value});
    }
  }

  void make_room(std::span<const DiffEntry> entries) {
    if (const size_t count = patch_.size() + entries.size(); count > SyncLimits::kCount)
      throw StorageError(StorageError::Sync,
                         fmt::format("diff has {} entries, sync limit is {}", count, SyncLimits::kCount));
    for (const DiffEntry& entry : entries)
      size_ += SyncLimits::kCrdtEntryHeader + entry.key.size() + entry.value.size();
    if (size_ > SyncLimits::kDiff)
      throw StorageError(StorageError::Sync,
                         fmt::format("diff is {} bytes, sync payload limit is {}", size_, SyncLimits::kDiff));
  }

  ReadTxn& snapshot_;
  PatchWriter patch_;
  size_t size_ = 0;  // as the limit counts it
};

// Whether a digest can be that of a page in a tree.
void validate_digest(const PageDigest& digest) {
  if (digest.page_type == PageType::Leaf) {
    if (!digest.children.empty()) throw_corrupted();
    return;
  }
  if (digest.page_type != PageType::Branch)
    throw StorageError(StorageError::InvalidPageType, static_cast<uint64_t>(digest.page_type),
                       digest.page_id);
  if (digest.children.empty() || digest.children.size() > SyncLimits::kChildren) throw_corrupted();
  PageIdSet met;
  met.insert(digest.page_id);
  for (const PageId child : digest.children)
    if (child == kNoPage || !met.insert(child)) throw_corrupted();
}

PageDigest digest_in(SyncMessage answer, PageId wanted) {
  if (const auto* error = std::get_if<message::Error>(&answer)) throw StorageError::io(error->message);
  auto* const response = std::get_if<message::DigestResponse>(&answer);
  if (response == nullptr)
    throw StorageError::io(fmt::format("expected DigestResponse, got {}", message_kind_name(answer)));
  if (response->digests.size() != 1 || response->digests.front().page_id != wanted)
    throw StorageError::io("digest response must contain exactly the requested page");
  validate_digest(response->digests.front());
  return std::move(response->digests.front());
}

// Compares pairs of pages, level by level. A request names one page, but many are under way at once, so that
// a level costs about one round trip.
class Comparison {
 public:
  Comparison(ReadTxn& snapshot, Difference& difference, SyncTransport& peer)
      : snapshot_(snapshot), difference_(difference), peer_(peer) {}

  void run(PagePair roots) {
    enqueue(roots);
    try {
      while (!waiting_.empty()) compare_next();
    } catch (const StorageError&) {
      discard_answers();
      throw;
    }
  }

 private:
  // So many requests are 9 KB, which any socket takes without waiting: neither side can block the other.
  static constexpr size_t kMostUnanswered = 256;

  void enqueue(PagePair pair) {
    if (!local_pages_.insert(pair.local) || !remote_pages_.insert(pair.remote)) throw_corrupted();
    if (++pair_count_ > SyncLimits::kCount) throw_corrupted();
    waiting_.push_back(pair);
  }

  void compare_next() {
    ask_ahead();
    const PagePair pair = waiting_.front();
    waiting_.pop_front();
    PagePtr page = snapshot_.load_checked_page(pair.local);
    const PageDigest local = digest_of(snapshot_, *page);
    const PageDigest remote = digest_in(receive_answer(), pair.remote);

    if (same_subtree(local.hash, remote.hash)) return;
    if (local.page_type == PageType::Leaf || local.children.size() != remote.children.size())
      return difference_.add_subtree(std::move(page));
    for (size_t child = 0; child < local.children.size(); ++child)
      enqueue({local.children[child], remote.children[child]});
  }

  void ask_ahead() {
    for (; unanswered_ < std::min(waiting_.size(), kMostUnanswered); ++unanswered_)
      peer_.send(message::DigestRequest{{waiting_[unanswered_].remote}});
  }

  SyncMessage receive_answer() {
    --unanswered_;
    return peer_.receive();
  }

  // A socket that is closed with unread bytes resets the connection, and the peer would never learn why.
  void discard_answers() {
    try {
      while (unanswered_ > 0) receive_answer();
    } catch (const SyncError&) {
      // The first failure is the one to report.
    }
  }

  ReadTxn& snapshot_;
  Difference& difference_;
  SyncTransport& peer_;

  std::deque<PagePair> waiting_;
  size_t unanswered_ = 0;  // the first so many of waiting_ were asked for
  PageIdSet local_pages_;  // that were ever waiting
  PageIdSet remote_pages_;
  size_t pair_count_ = 0;
};

}  // namespace

PatchWriter collect_tree_entries(ReadTxn& snapshot, PageId root, uint64_t source) {
  Difference difference(snapshot, source);
  difference.add_subtree(snapshot.load_checked_page(root));
  return difference.take_patch();
}

PatchWriter compute_diff(ReadTxn& snapshot, PagePair roots, uint64_t source, SyncTransport& peer) {
  Difference difference(snapshot, source);
  try {
    Comparison(snapshot, difference, peer).run(roots);
  } catch (const SyncError& error) {
    throw StorageError::io(error.what());
  }
  return difference.take_patch();
}

}  // namespace vorlane
