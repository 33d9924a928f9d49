#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <random>
#include <set>

#include "base/storage_error.h"
#include "txn/pending_free/chain_page.h"
#include "txn/pending_free/committed.h"
#include "txn/pending_free/update.h"

namespace vorlane {
namespace {

// What one commit reaches.
struct State {
  CommitSlot slot;
  std::set<PageId> trees;
  std::set<PageId> chain;
};

// A database that is nothing but the numbers of its pages. After each commit it tests that every page is in
// use or listed as free, and with each page that it takes, that nobody can still reach it.
class Database {
 public:
  Database() {
    State first;
    first.slot.txn_id = 1;
    first.slot.high_water_mark = 1;
    first.trees = {0};
    states_ = {first, first};
  }

  void begin() {
    if (!committed_.has_value()) {
      committed_ = load();
      free_pages_ = committed_->list_reusable(oldest_reader());
    }
    allocator_.emplace(free_pages_, base().slot.high_water_mark);
  }

  PageId take(bool zero_too = true) {
    const PageId id = zero_too ? allocator_->allocate() : allocator_->allocate_nonzero();
    expect_unreachable(id);
    taken_.insert(id);
    return id;
  }

  void free(PageId id) {
    allocator_->free(id);
    freed_.insert(id);
  }

  void roll_back() {
    taken_.clear();
    freed_.clear();
    ++txn_;
  }

  // Returns how many pages of the chain it wrote.
  size_t commit() {
    const size_t taken_before = allocator_->allocated().size();
    PendingFreeUpdate update(*committed_, *allocator_, txn_, oldest_reader());
    for (size_t i = taken_before; i < allocator_->allocated().size(); ++i)
      expect_unreachable(allocator_->allocated()[i]);

    State next = base();
    next.slot.txn_id = txn_++;
    next.slot.high_water_mark = allocator_->high_water_mark();
    next.slot.pending_free_head = update.head();
    next.trees.insert(taken_.begin(), taken_.end());
    for (const PageId id : freed_) next.trees.erase(id);
    const std::vector<PagePtr> written = update.take_new_pages();
    for (const PagePtr& page : written) file_[page->page_id()] = page;

    update.apply();
    EXPECT_TRUE(committed_->describes(next.slot));
    free_pages_ = allocator_->recycled();
    taken_.clear();
    freed_.clear();
    states_ = {states_.back(), next};
    read_chain();
    return written.size();
  }

  // Every page below the high-water mark is in exactly one place.
  void expect_partition() {
    load();  // with all its own tests
    std::set<PageId> all = base().trees;
    all.insert(base().chain.begin(), base().chain.end());
    size_t count = base().trees.size() + base().chain.size();
    for (const PageId id : base().chain) {
      const Page& page = *file_.at(id);
      for (size_t i = 0; i < chain_page::entry_count(page); ++i, ++count)
        all.insert(chain_page::entry_at(page, i).page);
    }
    ASSERT_EQ(all.size(), count);
    ASSERT_EQ(count, base().slot.high_water_mark);
  }

  void pin() { readers_.push_back(base()); }
  void unpin() { readers_.pop_front(); }
  void reopen() {
    readers_.clear();
    committed_.reset();
    free_pages_ = FreeList();
  }

  const State& base() const { return states_.back(); }
  size_t reader_count() const { return readers_.size(); }

 private:
  CommittedPendingFree load() {
    return CommittedPendingFree::load(base().slot, [this](PageId id) { return file_.at(id); });
  }

  void read_chain() {
    std::set<PageId>& chain = states_.back().chain;
    chain.clear();
    for (PageId id = base().slot.pending_free_head; id != kNoPage; id = file_.at(id)->right_child())
      chain.insert(id);
  }

  TxnId oldest_reader() const {
    TxnId oldest = PendingFreeUpdate::kNoReader;
    for (const State& reader : readers_) oldest = std::min(oldest, reader.slot.txn_id);
    return oldest;
  }

  void expect_unreachable(PageId id) const {
    for (const State& state : states_) ASSERT_FALSE(state.trees.contains(id) || state.chain.contains(id));
    for (const State& reader : readers_) ASSERT_FALSE(reader.trees.contains(id));
    ASSERT_FALSE(taken_.contains(id));
  }

  std::deque<State> states_;  // of the last two commits: a crash may lead back to the older one
  std::deque<State> readers_;
  std::map<PageId, PagePtr> file_;  // the pages of the chain

  TxnId txn_ = 2;
  FreeList free_pages_;
  std::optional<CommittedPendingFree> committed_;
  std::optional<PageAllocator> allocator_;
  std::set<PageId> taken_, freed_;
};

TEST(PendingFree, RandomTransactionsNeverLoseOrShareAPage) {
  for (unsigned seed = 1; seed <= 4; ++seed) {
    std::mt19937 random(seed);
    const auto up_to = [&](unsigned limit) { return random() % (limit + 1); };
    Database database;
    for (int round = 0; round < 300; ++round) {
      database.begin();
      const unsigned size = up_to(20) == 0 ? 2000 : 6;
      std::vector<PageId> in_use(database.base().trees.begin(), database.base().trees.end());
      for (unsigned n = up_to(size); n > 0; --n) in_use.push_back(database.take(up_to(3) > 0));
      std::shuffle(in_use.begin(), in_use.end(), random);
      in_use.resize(std::min<size_t>(in_use.size(), up_to(size)));
      for (const PageId id : in_use) database.free(id);
      if (up_to(9) == 0) {
        database.roll_back();
        continue;
      }
      database.commit();
      database.expect_partition();
      if (HasFatalFailure()) return;

      if (up_to(4) == 0) database.pin();
      if (database.reader_count() > up_to(5)) database.unpin();
      if (up_to(50) == 0) database.reopen();
    }
  }
}

// One commit that replaces four pages, as a change of one row does.
size_t commit_small_change(Database& database) {
  database.begin();
  const std::vector<PageId> old(database.base().trees.begin(), std::next(database.base().trees.begin(), 4));
  for (int i = 0; i < 4; ++i) database.take();
  for (const PageId id : old) database.free(id);
  return database.commit();
}

TEST(PendingFree, SmallCommitsCostTheSameHoweverLongTheChain) {
  constexpr int kCommits = 1000;
  for (const size_t lag : {0, 300}) {  // how many commits the oldest reader is behind
    Database database;
    database.begin();
    std::vector<PageId> pages(50'000);
    for (PageId& page : pages) page = database.take();
    database.commit();
    database.begin();
    for (size_t i = 10; i < pages.size(); ++i) database.free(pages[i]);
    database.commit();

    for (int i = 0; i < 3; ++i) commit_small_change(database);
    const PageId size = database.base().slot.high_water_mark;
    size_t written = 0;
    for (int i = 0; i < kCommits; ++i) {
      if (lag > 0) database.pin();
      if (database.reader_count() > lag) database.unpin();
      written += commit_small_change(database);
    }
    EXPECT_LT(written, 1.2 * kCommits) << "lag " << lag;
    EXPECT_EQ(database.base().slot.high_water_mark, size) << "lag " << lag;
    database.expect_partition();
  }
}

TEST(PendingFree, SpaceIsBoundedWhenEachCommitHasAnOpeningOfItsOwn) {
  Database database;
  database.begin();
  for (int i = 0; i < 10; ++i) database.take();
  database.commit();
  for (int i = 0; i < 1000; ++i) {
    commit_small_change(database);
    database.reopen();
  }
  EXPECT_LT(database.base().slot.high_water_mark, 30);
}

// With readers always some way behind, pages must come back all the same.
TEST(PendingFree, SpaceIsBoundedBehindReadersThatFollow) {
  constexpr size_t kLag = 2000;
  Database database;
  database.begin();
  for (int i = 0; i < 10; ++i) database.take();
  database.commit();
  size_t written = 0;
  constexpr int kCommits = 10'000;
  for (int i = 0; i < kCommits; ++i) {
    if (i % 10 == 0) database.pin();
    if (database.reader_count() > kLag / 10) database.unpin();
    written += commit_small_change(database);
  }
  EXPECT_LT(written, 2 * kCommits);
  EXPECT_LT(database.base().slot.high_water_mark, 1.5 * 4 * kLag);
  database.expect_partition();
}

// A chain of two pages as it lies in the file, and every way to refuse it.
class PendingFreeLoadTest : public testing::Test {
 protected:
  PendingFreeLoadTest() {
    slot_.txn_id = 9;
    slot_.high_water_mark = 20;
    slot_.pending_free_head = 3;
    const FreePage head[] = {{.freed = 9, .page = 7}, {.freed = 1, .page = 0}};
    const FreePage last[] = {{.freed = 4, .page = 19}};
    pages_[3] = chain_page::make(3, 9, 5, head);
    pages_[5] = chain_page::make(5, 8, kNoPage, last);
  }

  std::string load() {
    try {
      CommittedPendingFree::load(slot_, [this](PageId id) { return pages_.at(id); });
      return "";
    } catch (const StorageError& error) {
      return error.debug_text();
    }
  }

  CommitSlot slot_;
  std::map<PageId, PagePtr> pages_;
};

TEST_F(PendingFreeLoadTest, RefusesEveryFault) {
  EXPECT_EQ(load(), "");
  const auto set = [](auto field, size_t offset) {
    return [=](Page& page) { store_le<decltype(field)>(page.body().data() + offset, field); };
  };
  const struct {
    const char* fault;
    std::function<void(Page&)> damage;  // of the head
    const char* error;
  } cases[] = {
      {"loop", set(PageId{3}, PageHeader::kRightChild), "DatabaseCorrupted"},
      {"chain beyond the end", set(PageId{20}, PageHeader::kRightChild), "PageOutOfBounds(PageId(20))"},
      {"written later", set(TxnId{10}, PageHeader::kTxnId), "DatabaseCorrupted"},
      {"other page", set(PageId{4}, PageHeader::kPageId), "DatabaseCorrupted"},
      {"leaf", set(uint16_t{2}, PageHeader::kPageType), "InvalidPageType(2, PageId(3))"},
      {"too many entries", set(uint32_t{675}, 64), "DatabaseCorrupted"},
      {"entry beyond the end", set(PageId{20}, 68), "DatabaseCorrupted"},
      {"never freed", set(TxnId{0}, 72), "DatabaseCorrupted"},
      {"freed later", set(TxnId{10}, 72), "DatabaseCorrupted"},
      {"twice in a page", set(PageId{0}, 68), "DatabaseCorrupted"},
      {"twice in the chain", set(PageId{19}, 68), "DatabaseCorrupted"},
      {"part of the chain", set(PageId{5}, 68), "DatabaseCorrupted"},
  };
  const PagePtr head = pages_[3];
  for (const auto& [fault, damage, error] : cases) {
    pages_[3] = head;
    damage(page_make_mut(pages_[3]));
    EXPECT_EQ(load(), error) << fault;
  }
}

TEST_F(PendingFreeLoadTest, RefusesToUsePagesThatAreNotFree) {
  CommittedPendingFree committed =
      CommittedPendingFree::load(slot_, [this](PageId id) { return pages_.at(id); });
  PageAllocator allocator(FreeList({12}), 20);
  allocator.allocate();
  EXPECT_THROW(PendingFreeUpdate(committed, allocator, 10, PendingFreeUpdate::kNoReader), StorageError);
}

}  // namespace
}  // namespace vorlane
