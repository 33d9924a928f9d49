#include "txn/commit/commit.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "io/memory_io.h"
#include "support/failure.h"
#include "txn/commit/file_header.h"
#include "txn/random_tables.h"
#include "txn/recording_io.h"
#include "txn/whole_file/backup.h"
#include "txn/whole_file/integrity.h"

namespace vorlane {
namespace {

constexpr SyncMode kModes[] = {SyncMode::Full, SyncMode::Normal, SyncMode::Off};

// A page is wiped by the commit after the one that freed it, and only once, even if the database is opened
// anew.
TEST(Commit, WipesFreePagesOnce) {
  const StorageOptions options{.secure_delete = true};
  const std::string zeros(kSealedPageSize, '\0');
  RecordedFile file;
  auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, options, 1, {});
  const auto count_wiped = [&](int first_key, int last_key) {
    file.events.clear();
    auto txn = manager->begin_write();
    OpenTable& table = txn->default_table();
    for (int key = first_key; key < last_key; ++key)
      txn->insert(table, std::to_string(key), std::string(1000, 'x'));
    for (int key = last_key; key < first_key; ++key) txn->remove(table, std::to_string(key));
    commit(std::move(txn));
    return std::count_if(file.events.begin(), file.events.end(),
                         [&](const FileEvent& event) { return event.bytes == zeros; });
  };
  EXPECT_EQ(count_wiped(0, 1000), 0);
  const PageId pages = manager->current_slot().high_water_mark;
  EXPECT_LE(count_wiped(1000, 0), 1);
  EXPECT_GE(count_wiped(0, 1), pages - 3);
  EXPECT_LE(count_wiped(0, 1), 3);
  manager = TxnManager::open(std::make_unique<RecordingIo>(file), {}, options);
  EXPECT_LE(count_wiped(0, 1), 3);
}

TEST(Commit, WritesNothingWhenNothingChanged) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  file.events.clear();
  EXPECT_EQ(commit(manager->begin_write()), 0);
  EXPECT_TRUE(file.events.empty());

  auto txn = manager->begin_write();
  txn->force_rewrite({});
  EXPECT_EQ(commit(std::move(txn)), 1);
  EXPECT_EQ(manager->current_slot().txn_id, 3);
}

// Somebody copies a backup over the file before one of the writes and flushes of a commit. This commit fails,
// or the backup is whole, and no other follows. The newer backup has the state that the commit began with.
TEST(Commit, NoticesAFileThatComesInItsMiddle) {
  for (const int backed_up : {2, 3}) {
    bool has_come = true;
    for (int moment = 0; has_come; ++moment) {
      SCOPED_TRACE(fmt::format("backup {}, moment {}", backed_up, moment));
      RecordedFile file;
      const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
      const auto put = [&](int key) {
        auto txn = manager->begin_write();
        txn->insert(txn->default_table(), std::to_string(key), "value");
        commit(std::move(txn));
      };
      MemoryIo backup;
      for (int key = 1; key <= 3; ++key) {
        put(key);
        if (key == backed_up) backup_to(*manager, backup);
      }
      has_come = false;
      int calls_before = moment;
      file.before_call = [&] {
        if (calls_before-- != 0) return;
        file.bytes.resize(backup.file_size());
        backup.read_at(0, file.bytes);
        has_come = true;
      };
      const bool has_failed = !failure_of([&] { put(4); }).empty();
      if (!has_come) break;
      EXPECT_NE(failure_of([&] { put(5); }), "");
      if (has_failed) continue;
      const auto again = TxnManager::open(std::make_unique<RecordingIo>(file), {}, {});
      EXPECT_EQ(again->current_slot().entry_count, backed_up);
      EXPECT_TRUE(integrity_check(*again).findings.empty());
    }
  }
}

// Whoever copies a file over this one begins with its header, which may be the same, and ends much later. And
// a file may be moved when the pages of a commit are on their way to it.
TEST(Commit, NoticesAFileThatIsCutShortOrMoved) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  auto txn = manager->begin_write();
  txn->insert(txn->default_table(), "key", "value");
  file.before_call = [&] { file.has_its_name = false; };
  EXPECT_NE(failure_of([&] { commit(std::move(txn)); }), "");

  const auto again = TxnManager::open(std::make_unique<RecordingIo>(file), {}, {});
  file.has_its_name = true;
  file.before_call = [] {};
  EXPECT_EQ(again->begin_read()->default_tree().entries, 0);
  EXPECT_EQ(failure_of([&] { again->begin_write(); }), "");
  file.bytes.pop_back();
  EXPECT_NE(failure_of([&] { again->begin_write(); }), "");
}

// Somebody copies the file, and puts the copy back while a transaction has pages there ahead of its commit,
// some in places that were free. The numbers say before which call to the file; less than 0 is before all.
struct PutBack {
  int taken;
  int header, pages;  // when each of them is back
  bool cuts_short;    // the file, before the header comes, as `cp` does it
};

// Returns whether the transaction was still there when all was back.
bool test_put_back(const PutBack& way) {
  RecordedFile file;
  auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  const auto write = [&](std::string_view value, bool has_long_values) {
    auto txn = manager->begin_write();
    OpenTable& table = txn->default_table();
    txn->insert(table, "key", value);
    for (const char* key : {"a", "b"}) {
      txn->remove(table, key);
      if (has_long_values) txn->insert(table, key, std::string(20'000, 'x'));
      txn->spill_beyond(0);
    }
    commit(std::move(txn));
  };
  for (const bool has_long_values : {true, false, false}) write("old", has_long_values);

  std::string copy = file.bytes;
  const auto put_back = [&](size_t begin, size_t end) {
    FileEvent{begin, copy.substr(begin, end - begin)}.apply_to(file.bytes);
  };
  int call = -2;
  const auto go_on = [&] {
    if (call == way.taken) copy = file.bytes;
    if (way.cuts_short && call == way.header - 1) file.bytes.clear();
    if (call == way.header) put_back(0, FileHeader::kSize);
    if (call == way.pages) put_back(FileHeader::kSize, copy.size());
    ++call;
  };
  while (call < 0) go_on();
  file.before_call = go_on;
  const bool is_refused = !failure_of([&] { write("new", true); }).empty();
  file.before_call = [] {};
  const bool is_over = call <= way.pages;
  if (is_over) put_back(0, copy.size());
  // Nobody looks any more when the slot comes into force, by the last write and its flush.
  if (!is_refused && !is_over && way.header < way.pages && way.pages + 2 >= call) return true;

  manager = TxnManager::open(std::make_unique<RecordingIo>(file), {}, {});
  const auto txn = manager->begin_read();
  const Entries found = read_entries(*txn, txn->default_tree());
  const bool is_new = found.at("key") == "new";
  EXPECT_EQ(found.size(), is_new ? 3 : 1);
  EXPECT_FALSE(is_new && is_refused);
  expect_no_finding(*manager);
  return !is_over;
}

TEST(Commit, NoticesALastCommitThatIsPutBack) {
  for (const bool cuts_short : {true, false}) {
    for (int header = -1; test_put_back({-2, header, header, cuts_short}); ++header)
      for (int pages = header + 1; test_put_back({-2, header, pages, cuts_short}); ++pages) continue;
    for (int taken = 0; test_put_back({taken, taken + 1, taken + 1, cuts_short}); ++taken)
      for (int back = taken + 2; test_put_back({taken, back, back, cuts_short}); ++back) continue;
  }
}

// What a loss of power leaves of writes that were not flushed: some of the pages, some of those in part, and
// a first part of what was written to the header, which is one sector.
std::string after_power_cut(std::string file, std::span<const FileEvent> unflushed, std::mt19937& random) {
  bool header_is_written = true;
  for (FileEvent write : unflushed) {
    if (write.offset < FileHeader::kSize) {
      header_is_written = header_is_written && random() % 3 > 0;
      if (!header_is_written) continue;
    } else {
      if (random() % 2 == 0) continue;
      if (random() % 4 == 0) write.bytes.resize(random() % write.bytes.size());
    }
    write.apply_to(file);
  }
  return file;
}

TEST(Commit, SurvivesALossOfPowerAtAnyTime) {
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal})
    for (const auto [secure_delete, most_pages] : kWriteSettings) {
      const StorageOptions options{.sync_mode = mode, .secure_delete = secure_delete};
      RecordedFile file;
      auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, options, 1, {});
      std::string flushed = file.bytes;
      file.events.clear();

      RandomChanges changes(1, most_pages);
      std::vector<Tables> states(1);
      std::vector<size_t> ends = {0};  // the number of events after each commit
      for (int round = 0; round < 15; ++round) {
        auto txn = manager->begin_write();
        states.push_back(states.back());
        changes.make(*txn, states.back(), 30);
        txn->force_rewrite({});  // even if the changes come to nothing
        commit(std::move(txn));
        ends.push_back(file.events.size());
        if (round % 3 == 1)  // the next writer finds its free pages in the file
          manager = TxnManager::open(std::make_unique<RecordingIo>(file), {}, options);
      }

      std::mt19937 random(1);
      size_t flushed_events = 0;
      for (size_t cut = 0; cut <= file.events.size(); ++cut) {
        if (cut > 0 && file.events[cut - 1].bytes.empty())
          for (; flushed_events < cut; ++flushed_events) file.events[flushed_events].apply_to(flushed);
        const size_t begun = std::lower_bound(ends.begin(), ends.end(), cut) - ends.begin();
        const size_t may_be_lost = (ends[begun] == cut ? 0 : 1) + (mode == SyncMode::Normal ? 1 : 0);
        const auto oldest = states.begin() + (begun - std::min(begun, may_be_lost));
        for (int attempt = 0; attempt < 4; ++attempt) {
          SCOPED_TRACE(testing::Message()
                       << "mode " << int(mode) << ", secure delete " << secure_delete << ", pages "
                       << most_pages << ", cut at " << cut << " in commit " << begun);
          const std::string left = after_power_cut(
              flushed, std::span(file.events).subspan(flushed_events, cut - flushed_events), random);
          const auto again = TxnManager::open(std::make_unique<MemoryIo>(left), {}, options);
          Tables found = read_tables(*again->begin_read());
          ASSERT_NE(std::find(oldest, states.begin() + begun + 1, found), states.begin() + begun + 1);
          expect_no_finding(*again);

          auto txn = again->begin_write();
          changes.make(*txn, found, 10);
          commit(std::move(txn));
          EXPECT_EQ(read_tables(*again->begin_read()), found);
          expect_no_finding(*again);
          if (HasFailure()) return;
        }
      }
    }
}

// What somebody has read stays, also when the writer was killed before its last flush, or when all flushes
// fail from there on.
TEST(Commit, NoLossOfPowerChangesWhatWasRead) {
  const auto write = [](TxnManager& manager, int value) {
    auto txn = manager.begin_write();
    txn->insert(txn->default_table(), "key", std::to_string(value));
    commit(std::move(txn));
  };
  std::mt19937 random(1);
  for (int round = 0; round < 400; ++round) {
    RecordedFile file;
    auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
    write(*manager, 1);
    file.events.clear();
    write(*manager, 2);
    if (round % 2 == 0)
      file.calls_left = static_cast<int>(file.events.size()) - 1;  // the last flush of the next
    std::string flushed = file.bytes;
    file.events.clear();
    const std::string failure = failure_of([&] { write(*manager, 3); });
    EXPECT_EQ(failure.empty(), round % 2 == 1);
    ASSERT_TRUE(file.events.back().bytes.empty());
    file.events.pop_back();

    manager = TxnManager::open(std::make_unique<RecordingIo>(file), {}, {});
    const TxnId found = manager->current_slot().txn_id;
    size_t unflushed = file.events.size();
    while (unflushed > 0 && !file.events[unflushed - 1].bytes.empty()) --unflushed;
    for (size_t i = 0; i < unflushed; ++i) file.events[i].apply_to(flushed);
    const std::string left = after_power_cut(flushed, std::span(file.events).subspan(unflushed), random);
    manager = TxnManager::open(std::make_unique<MemoryIo>(left), {}, {});
    ASSERT_EQ(manager->current_slot().txn_id, found) << round;
  }
}

// What is left when the power goes now.
std::string after_power_cut(const RecordedFile& file, std::mt19937& random) {
  size_t flushed = file.events.size();
  while (flushed > 0 && !file.events[flushed - 1].bytes.empty()) --flushed;
  std::string left;
  for (size_t i = 0; i < flushed; ++i) file.events[i].apply_to(left);
  return after_power_cut(left, std::span(file.events).subspan(flushed), random);
}

// A commit meets a failure, and the next one is stopped when it has begun to write.
void test_failure(const StorageOptions& options, size_t most_pages, Fault fault, int failures) {
  const SyncMode mode = options.sync_mode;
  std::mt19937 random(1);
  bool has_failed = true;
  for (int call = 0; has_failed; ++call) {
    SCOPED_TRACE(testing::Message() << "mode " << int(mode) << ", pages " << most_pages << ", fault "
                                    << int(fault) << ", failures " << failures << ", call " << call);
    RecordedFile file;
    auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, options, 1, {});
    RandomChanges changes(1, most_pages);
    Tables before, tables, changed;
    const auto begin = [&](unsigned count) {
      auto txn = manager->begin_write();
      changed = tables;
      changes.make(*txn, changed, count);
      return txn;
    };
    const auto write = [&] {
      begin(20).reset();  // a rollback
      commit(begin(50));
      before = std::exchange(tables, changed);
    };
    for (int i = 0; i < 4; ++i) write();

    file.fault = fault;
    file.calls_left = call;
    file.failures = failures;
    const std::string failure = failure_of(write);
    EXPECT_TRUE(failure.empty() || failure == "I/O error: Input/output error (os error 5)") << failure;
    has_failed = file.calls_left < 0 || file.failures < failures;
    file.calls_left = -1;
    EXPECT_EQ(read_tables(*manager->begin_read()), tables);
    MemoryIo saved;
    EXPECT_EQ(failure_of([&] { backup_to(*manager, saved); }), "");

    // What a failed commit left as a slot says nothing of pages that the next one has begun to write over.
    const bool is_in_doubt = manager->reopen_required();
    file.calls_left = 2;
    failure_of(write);
    file.calls_left = -1;
    expect_no_finding(*manager);
    const auto expect_whole = [&](std::string left, bool may_lose_last) {
      const auto again = TxnManager::open(std::make_unique<MemoryIo>(std::move(left)), {}, options);
      const Tables found = read_tables(*again->begin_read());
      EXPECT_TRUE(found == tables || (is_in_doubt && found == changed) || (may_lose_last && found == before));
      expect_no_finding(*again);
    };
    expect_whole(file.bytes, false);
    if (mode != SyncMode::Off) expect_whole(after_power_cut(file, random), mode == SyncMode::Normal);

    // In doubt whether the commit lies in the file, none may follow it.
    const std::string refusal = failure_of(write);
    EXPECT_EQ(refusal, is_in_doubt
                           ? "an earlier commit's durability is unknown; reopen the database before writing"
                           : "");
    EXPECT_TRUE(!is_in_doubt || failures > 1 || mode == SyncMode::Full);
    expect_no_finding(*manager);
    expect_whole(file.bytes, false);
    if (testing::Test::HasFailure()) return;
  }
}

// Some file systems report a failure for what they have written.
TEST(Commit, FailuresOfTheFileChangeNothing) {
  for (const SyncMode mode : kModes)
    for (const size_t most_pages : {SIZE_MAX, size_t{8}})
      for (const auto& [fault, failures] :
           {std::pair(Fault::Refused, 1), {Fault::Done, 1}, {Fault::Done, 2}, {Fault::Unread, 1}})
        test_failure({.sync_mode = mode, .secure_delete = true}, most_pages, fault, failures);
}

// Where the disk says that it has failed to do that, nobody else has cut the file short.
TEST(Commit, FollowsARollbackThatShortensTheFile) {
  bool has_failed = true;
  for (int call = 0; has_failed; ++call) {
    RecordedFile file;
    const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
    auto txn = manager->begin_write();
    txn->insert(txn->default_table(), "key", std::string(2'000'000, 'x'));
    txn->spill_beyond(0);
    file.fault = Fault::Done;
    file.calls_left = call;
    txn.reset();
    has_failed = file.calls_left < 0;
    file.calls_left = -1;
    EXPECT_EQ(failure_of([&] { commit(manager->begin_write()); }), "") << call;
  }
}

// Not even that of a transaction which had begun: its pages may be those that did not reach the disk.
TEST(Commit, NoneFollowsAFlushThatHasFailed) {
  RecordedFile file;
  const auto manager =
      TxnManager::create(std::make_unique<RecordingIo>(file), {}, {.sync_mode = SyncMode::Normal}, 1, {});
  auto txn = manager->begin_write();
  txn->insert(txn->default_table(), "key", "value");
  file.calls_left = 0;
  EXPECT_NE(failure_of([&] { manager->flush_commits(); }), "");
  file.calls_left = -1;
  const char* refusal = "an earlier commit's durability is unknown; reopen the database before writing";
  EXPECT_EQ(failure_of([&] { commit(std::move(txn)); }), refusal);
  EXPECT_EQ(failure_of([&] { manager->begin_write(); }), refusal);
}

// Tables are named by their hashes here.
TEST(SlotTables, ListsFirstWhatTheDirectoryLacks) {
  const auto entry = [](uint32_t hash, bool stale = false) {
    return NamedTableEntry{.name_hash = hash, .entry_count = 1, .root = 9, .depth = 1, .stale = stale};
  };
  CommitSlot base;
  base.format = SlotFormat::V1;
  base.named_tables = {entry(1), entry(2, true), entry(3), entry(4, true), entry(5)};

  const auto list = [&](std::vector<TouchedTable> touched, std::vector<uint32_t> gone = {}) {
    std::string text;
    for (const NamedTableEntry& table : list_slot_tables(base, touched, gone))
      text += std::to_string(table.name_hash) + (table.stale ? "! " : " ");
    return text;
  };
  using enum TouchedTable::Change;
  EXPECT_EQ(list({}), "2! 4! 1 3 5 ");
  EXPECT_EQ(list({{entry(2), Recorded}, {entry(3), Unrecorded}, {entry(4), None}, {entry(6), None}}),
            "3! 4! 2 6 1 5 ");
  EXPECT_EQ(list({{entry(7), Recorded}, {entry(8), Recorded}}, {2, 5}), "4! 7 8 1 3 ");
  std::vector<TouchedTable> many;
  for (uint32_t hash = 10; hash < 18; ++hash) many.push_back({entry(hash), Unrecorded});
  EXPECT_EQ(list(many, {4}), "10! 11! 12! 13! 14! 15! 16! 17! 2! ");

  base.format = SlotFormat::Legacy;  // tells nothing about the directory
  EXPECT_EQ(list({{entry(1), None}, {entry(2), Recorded}, {entry(6), None}}), "1! 3! 4! 5! 2 6 ");
}

// A slot that cannot list all it must is refused before anything is written.
TEST(Commit, NeverLosesANamedTable) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  file.events.clear();
  WriteStart start = manager->start_write(manager->lock_writer());
  WritePages pages(start.txn_id, start.allocator, nullptr);
  CommitRequest request{.default_tree = {.root = pages.add(PageType::Leaf).page_id()}};
  for (uint32_t hash = 0; hash < 7; ++hash)
    request.tables.push_back({{.name_hash = hash, .depth = 1}, TouchedTable::Unrecorded});
  EXPECT_TRUE(failure_of([&] { commit(*manager, start, pages, request); }).starts_with("refusing to write"));
  EXPECT_TRUE(file.events.empty());
}

// Of a large commit, no more goes into another file than the part that is on its way when that comes.
TEST(Commit, EndsWhenTheFileIsAnother) {
  RecordedFile file;
  const auto manager = TxnManager::create(std::make_unique<RecordingIo>(file), {}, {}, 1, {});
  auto txn = manager->begin_write();
  txn->insert(txn->default_table(), "key", std::string(4'000'000, 'x'));
  const size_t before = file.events.size();
  file.before_call = [&] {
    if (file.events.size() == before + 2) file.bytes[24] = 2;  // the id of another database
  };
  EXPECT_NE(failure_of([&] { commit(std::move(txn)); }), "");
  EXPECT_EQ(file.events.size(), before + 3);
}

}  // namespace
}  // namespace vorlane
