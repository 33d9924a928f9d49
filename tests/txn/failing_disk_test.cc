#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <mutex>
#include <random>
#include <semaphore>
#include <set>
#include <utility>
#include <vector>

#include "io/memory_io.h"
#include "support/failure.h"
#include "txn/random_tables.h"

namespace vorlane {
namespace {

using namespace std::chrono_literals;

constexpr size_t kBlock = 4096, kSector = 512;

// A disk behind the memory of the system, which writes blocks when it likes. What it fails to write it takes
// for written, and tells of it once, at the next flush. Where the first write of a block fails, later ones
// are lost as well, until the memory forgets the block: so it is on ext4.
struct Disk {
  std::string memory, stable;
  std::set<size_t> unwritten, lost;  // blocks
  std::mt19937 random;
  bool fails = false, has_lost = false;
  bool fails_later = false;  // behind the next flush
  bool kills = false;        // who flushes next

  bool chance(unsigned one_in) { return random() % one_in == 0; }

  void copy(std::string& to, size_t begin, size_t size) const {
    const size_t end = std::min(begin + size, memory.size());
    if (begin >= end) return;
    to.resize(std::max(to.size(), end));
    to.replace(begin, end - begin, memory, begin, end - begin);
  }

  void write_block(size_t block) {
    if (fails && chance(3)) {
      has_lost = true;
      if (block * kBlock >= stable.size()) lost.insert(block);
    } else if (!lost.contains(block)) {
      copy(stable, block * kBlock, kBlock);
    }
    unwritten.erase(block);
  }

  void write(uint64_t offset, std::string_view bytes) {
    memory.resize(std::max<size_t>(memory.size(), offset + bytes.size()));
    memory.replace(offset, bytes.size(), bytes);
    for (size_t block = offset / kBlock; block * kBlock < offset + bytes.size(); ++block)
      unwritten.insert(block);
    if (chance(4)) write_block(*std::next(unwritten.begin(), random() % unwritten.size()));
  }

  void write_all() {
    while (!unwritten.empty()) write_block(*unwritten.begin());
  }

  void flush() {
    write_all();
    fails |= std::exchange(fails_later, false);
    if (std::exchange(has_lost, false)) throw StorageError(StorageError::Io, IoError::from_errno(EIO));
  }

  void forget_unwritten() {
    const std::string header = memory.substr(0, kFileHeaderSize);
    const size_t size = memory.size();
    memory = stable;
    memory.resize(size);
    lost.clear();
    write(0, header);
  }

  // Whether nobody takes for stored what a flush has failed to write. The header may have to stay.
  bool has_forgotten() const {
    std::string stored = stable;
    stored.resize(memory.size());
    for (size_t at = kBlock; at < memory.size(); at += kBlock)
      if (!unwritten.contains(at / kBlock) && memory.compare(at, kBlock, stored, at, kBlock) != 0)
        return false;
    return true;
  }

  std::string after_power_cut() {
    std::string left = stable;
    for (const size_t block : unwritten)
      for (size_t sector = 0; sector < kBlock; sector += kSector)
        if (chance(2)) copy(left, block * kBlock + sector, kSector);
    return left;
  }
};

class DiskIo : public PageIo {
 public:
  explicit DiskIo(Disk& disk) : disk_(disk) {}

 private:
  void do_read(uint64_t offset, std::span<char> buffer) override {
    const std::lock_guard lock(reading_);
    disk_.memory.copy(buffer.data(), buffer.size(), offset);
  }
  void do_write(uint64_t offset, std::string_view bytes) override {
    if (!is_killed_) disk_.write(offset, bytes);
  }
  void do_sync() override {
    is_killed_ |= disk_.kills;
    if (is_killed_) throw StorageError::io("killed");
    disk_.flush();
  }
  void do_forget_unwritten() override {
    if (!is_killed_) disk_.forget_unwritten();
  }
  uint64_t do_file_size() override { return disk_.memory.size(); }
  void do_set_len(uint64_t length) override {
    if (is_killed_) return;
    disk_.memory.resize(length);
    disk_.stable.resize(std::min<size_t>(disk_.stable.size(), length));
  }

  Disk& disk_;
  bool is_killed_ = false;
  std::mutex reading_;  // as many threads do
};

// Commits, flushes and new openings on a disk that fails now and then. After each of them the power may go.
void test_disk(unsigned seed, const StorageOptions& options, size_t most_pages) {
  Disk disk;
  disk.random.seed(seed);
  auto manager = TxnManager::create(std::make_unique<DiskIo>(disk), {}, options, 1, {});
  RandomChanges changes(seed, most_pages);
  Tables last;
  std::vector<Tables> possible(1);  // what a power cut may lead to
  for (int round = 0; round < 25; ++round) {
    Tables changed;
    const auto write = [&] {
      changed = last;
      auto txn = manager->begin_write();
      changes.make(*txn, changed, 25);
      if (disk.chance(4)) failure_of([&] { manager->flush_commits(); });  // as on another thread
      txn->force_rewrite({});
      commit(std::move(txn));
    };
    disk.fails = disk.chance(3);
    disk.fails_later = disk.chance(4);
    const std::string failure = failure_of(write);
    disk.fails = disk.fails_later = false;
    EXPECT_TRUE(disk.has_lost || disk.has_forgotten());
    if (failure.empty()) {
      if (options.sync_mode == SyncMode::Full)
        possible.clear();
      else
        possible = {last};
      last = changed;
      possible.push_back(last);
    } else if (manager->reopen_required()) {
      possible.push_back(changed);
    }
    if (disk.chance(4) && !manager->reopen_required() &&
        failure_of([&] { manager->flush_commits(); }).empty())
      possible = {last};

    const auto again = TxnManager::open(std::make_unique<MemoryIo>(disk.after_power_cut()), {}, options);
    Tables found = read_tables(*again->begin_read());
    ASSERT_NE(std::ranges::find(possible, found), possible.end());
    auto txn = again->begin_write();
    changes.make(*txn, found, 10);
    commit(std::move(txn));
    EXPECT_EQ(read_tables(*again->begin_read()), found);
    expect_no_finding(*again);

    if (!manager->reopen_required()) {
      if (!disk.chance(6)) continue;
      disk.kills = true;
      failure_of(write);
      disk.kills = false;
    }
    manager.reset();
    disk.fails = true;
    disk.write_all();
    disk.fails = false;
    const auto open = [&] { manager = TxnManager::open(std::make_unique<DiskIo>(disk), {}, options); };
    if (!failure_of(open).empty()) open();  // the first may hear of an earlier failure
    last = read_tables(*manager->begin_read());
    ASSERT_NE(std::ranges::find(possible, last), possible.end());
    if (options.sync_mode == SyncMode::Full) possible = {last};
  }
}

TEST(FailingDisk, KeepsWhatWasPromised) {
  for (unsigned seed = 1; seed <= 40; ++seed)
    for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal}) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", mode " << int(mode));
      const auto [secure_delete, most_pages] = kWriteSettings[seed % std::size(kWriteSettings)];
      test_disk(seed, {.sync_mode = mode, .secure_delete = secure_delete}, most_pages);
      if (testing::Test::HasFailure()) return;
    }
}

// The disk fails while a commit is flushed. The system tells of that once, and another thread may hear it.
class SharedFlushIo : public MemoryIo {
 public:
  std::function<void()> flush_beside;  // the next flush
  std::future<void> other;
  std::binary_semaphore commit_ended{0};

 private:
  void do_sync() override {
    const auto flush = std::exchange(flush_beside, {});
    if (flush) {
      has_failed_ = true;
      other = std::async(std::launch::async, flush);
      other_has_heard_.try_acquire_for(50ms);
    }
    if (!has_failed_.exchange(false)) return;
    if (!flush) {
      other_has_heard_.release();
      commit_ended.acquire();
    }
    throw StorageError(StorageError::Io, IoError::from_errno(EIO));
  }

  std::atomic<bool> has_failed_ = false;
  std::binary_semaphore other_has_heard_{0};
};

TEST(FailingDisk, FailsTheCommitThatItHits) {
  auto owned = std::make_unique<SharedFlushIo>();
  SharedFlushIo& io = *owned;
  const auto manager = TxnManager::create(std::move(owned), {}, {.sync_mode = SyncMode::Normal}, 1, {});
  auto txn = manager->begin_write();
  txn->force_rewrite({});
  io.flush_beside = [&] { failure_of([&] { manager->flush_commits(); }); };
  EXPECT_NE(failure_of([&] { commit(std::move(txn)); }), "");
  io.commit_ended.release();
  io.other.wait();
}

}  // namespace
}  // namespace vorlane
