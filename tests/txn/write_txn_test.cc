#include "txn/write_txn.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <new>
#include <random>

#include "support/failure.h"
#include "txn/cursor.h"
#include "txn/integrity.h"
#include "txn/recording_io.h"

namespace vorlane {
namespace {

using Entries = std::map<std::string, std::string>;
using Tables = std::map<std::string, Entries>;

Entries read_entries(Txn& txn, const TreeInfo& tree) {
  Entries entries;
  Cursor cursor(txn, tree.root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    entries.emplace_hint(entries.end(), cursor.key(), cursor.value());
  EXPECT_EQ(entries.size(), tree.entries);
  return entries;
}

template <class Names>
void expect_tables(Txn& txn, const Tables& expected, const Names& names) {
  for (const std::string& name : names) {
    const auto tree = txn.find_tree(name);
    const auto table = expected.find(name);
    ASSERT_EQ(tree.has_value(), table != expected.end()) << name;
    if (!tree) continue;
    ASSERT_EQ(read_entries(txn, *tree), table->second) << name;
  }
}

// Each page is part of one tree, part of the chain of free pages, or listed there.
void expect_no_finding(TxnManager& manager) {
  const IntegrityReport report = integrity_check(manager);
  for (const IntegrityFinding& finding : report.findings) ADD_FAILURE() << finding.message;
  EXPECT_EQ(report.lost_pages, 0);
}

// Random work on a database, and the same on maps.
class Workload {
 public:
  Workload(const StorageOptions& options, unsigned seed) : options_(options), random_(seed) {
    manager_ = TxnManager::create(std::make_unique<RecordingIo>(file_), {}, options_, 1, {});
  }

  void run(int transactions) {
    for (int i = 0; i < transactions && !testing::Test::HasFailure(); ++i) {
      SCOPED_TRACE(testing::Message() << "transaction " << i);
      run_transaction();
      if (chance(4)) readers_.push_back({manager_->begin_read(), committed_});
      check_a_reader();
      if (chance(20)) reopen();
      expect_tables(*manager_->begin_read(), committed_, kNames);
      expect_no_finding(*manager_);
    }
  }

 private:
  struct Reader {
    std::unique_ptr<ReadTxn> txn;
    Tables expected;
  };
  struct SavedState {
    WriteTxn::Savepoint savepoint;
    Tables tables;
  };

  static inline const std::vector<std::string> kNames = {"a", "b", "c", "d", "e", "f", "g", "h", "i", "j"};

  unsigned pick(unsigned count) { return random_() % count; }
  bool chance(unsigned one_in) { return pick(one_in) == 0; }
  const std::string& any_name() { return kNames[pick(kNames.size())]; }

  std::string any_key() { return std::string(pick(50) == 0 ? 1500 : 0, 'k') + std::to_string(pick(400)); }
  std::string any_value() {
    static constexpr size_t kLengths[] = {1919, 1920, 1921, 8092, 8093, 30000};
    return std::string(chance(15) ? kLengths[pick(6)] : pick(200), static_cast<char>('a' + pick(26)));
  }

  void run_transaction() {
    txn_ = manager_->begin_write();
    tables_ = committed_;
    savepoints_.clear();
    for (unsigned steps = chance(5) ? 1000 : pick(10); steps > 0; --steps) change();
    if (chance(10)) {
      txn_.reset();
      return;
    }
    commit(std::move(txn_));
    committed_ = tables_;
  }

  void change() {
    if (chance(100)) change_savepoints();
    if (chance(200)) readers_.push_back({txn_->reader(), tables_});
    if (chance(20)) change_tables();
    OpenTable* const table = txn_->find_table(any_name());
    if (table != nullptr) change_entry(*table, tables_.at(table->name));
  }

  void change_entry(OpenTable& table, Entries& expected) {
    const std::string key = any_key();
    const std::string value = any_value();
    const bool is_known = expected.contains(key);
    switch (pick(5)) {
      case 0:
        EXPECT_EQ(txn_->insert_if_absent(table, key, value), !is_known);
        expected.try_emplace(key, value);
        break;
      case 1:
      case 2:
        EXPECT_EQ(txn_->remove(table, key), is_known);
        expected.erase(key);
        break;
      default:
        EXPECT_EQ(txn_->insert(table, key, value), !is_known);
        expected[key] = value;
    }
    std::string found;
    const auto entry = expected.find(key);
    ASSERT_EQ(txn_->get(table, key, found), entry != expected.end());
    if (entry != expected.end()) {
      EXPECT_EQ(found, entry->second);
    }
  }

  void change_tables() {
    const std::string& name = any_name();
    const std::string& other = any_name();
    if (!tables_.contains(name)) {
      txn_->create_table(name);
      tables_[name];
    } else if (!tables_.contains(other)) {
      txn_->rename_table(name, other);
      tables_[other] = std::exchange(tables_[name], {});
      tables_.erase(name);
    } else if (chance(3)) {
      txn_->drop_table(name);
      tables_.erase(name);
    } else if (chance(3)) {
      EXPECT_EQ(txn_->clear_table(txn_->open_table(name)), tables_[name].size());
      tables_[name].clear();
    }
  }

  void change_savepoints() {
    if (savepoints_.empty() || chance(2)) {
      savepoints_.push_back({txn_->set_savepoint(), tables_});
      return;
    }
    savepoints_.resize(pick(savepoints_.size()) + 1);
    txn_->roll_back_to(savepoints_.back().savepoint);
    tables_ = savepoints_.back().tables;
    expect_tables(*txn_, tables_, kNames);
  }

  void check_a_reader() {
    if (readers_.size() < 4) return;
    const auto reader = readers_.begin() + pick(readers_.size());
    expect_tables(*reader->txn, reader->expected, kNames);
    readers_.erase(reader);
  }

  void reopen() {
    readers_.clear();
    manager_.reset();
    file_.events.clear();
    manager_ = TxnManager::open(std::make_unique<RecordingIo>(file_), {}, options_);
  }

  const StorageOptions options_;
  std::mt19937 random_;
  RecordedFile file_;
  std::unique_ptr<TxnManager> manager_;
  Tables committed_;

  std::unique_ptr<WriteTxn> txn_;
  Tables tables_;  // as txn_ sees them
  std::vector<SavedState> savepoints_;
  std::vector<Reader> readers_;
};

TEST(WriteTxn, BehavesAsMapsAndLosesNoPage) {
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal, SyncMode::Off})
    for (const bool secure_delete : {false, true}) {
      SCOPED_TRACE(testing::Message() << "mode " << int(mode) << ", secure delete " << secure_delete);
      Workload({.cache_size = 20, .sync_mode = mode, .secure_delete = secure_delete}, 1).run(300);
    }
}

class WriteTxnTest : public testing::Test {
 protected:
  WriteTxnTest() {
    commit_with([](WriteTxn& txn) {
      txn.insert(txn.create_table("t"), "a", "old");
      txn.create_table("u");
    });
  }

  void commit_with(const std::function<void(WriteTxn&)>& change) {
    auto txn = manager_->begin_write();
    change(*txn);
    commit(std::move(txn));
  }

  std::string text_of(const std::string& table) {
    const auto txn = manager_->begin_read();
    const auto tree = txn->find_tree(table);
    if (!tree) return "no table";
    std::string text;
    for (const auto& [key, value] : read_entries(*txn, *tree)) text += key + "=" + value + " ";
    return text;
  }

  RecordedFile file_;
  const std::unique_ptr<TxnManager> manager_ =
      TxnManager::create(std::make_unique<RecordingIo>(file_), {}, {}, 1, {});
};

// What is refused before anything has changed does no harm.
TEST_F(WriteTxnTest, StaysUsableAfterARefusal) {
  auto txn = manager_->begin_write();
  OpenTable& table = txn->open_table("t");
  const std::string long_key(2049, 'k');
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { txn->insert(table, long_key, ""); }, "key too large: 2049 bytes (max 2048)"},
      {[&] { txn->insert_if_absent(table, long_key, ""); }, "key too large: 2049 bytes (max 2048)"},
      {[&] {
         txn->insert(table, "k", {"", 0x40000001});
       },
       "value too large: 1073741825 bytes (max 1073741824)"},
      {[&] { txn->open_table("missing"); }, "table not found: missing"},
      {[&] { txn->drop_table("missing"); }, "table not found: missing"},
      {[&] {
         txn->force_rewrite({"t", "missing"});
       },
       "table not found: missing"},
      {[&] { txn->create_table("t"); }, "table already exists: t"},
      {[&] { txn->rename_table("t", "u"); }, "table already exists: u"},
      {[&] { txn->rename_table("t", "t"); }, "table already exists: t"},
  };
  for (const auto& [operation, message] : cases) EXPECT_EQ(failure_of(operation), message);
  EXPECT_EQ(txn->mutation_count(), 0);

  txn->drop_table("u");
  EXPECT_EQ(failure_of([&] { txn->rename_table("u", "v"); }), "table not found: u");
  txn->insert(table, long_key.substr(1), "new");
  commit(std::move(txn));
  EXPECT_EQ(text_of("t"), "a=old " + long_key.substr(1) + "=new ");
  EXPECT_EQ(text_of("u"), "no table");
}

TEST_F(WriteTxnTest, IsPoisonedByAFailureUntilItIsRolledBack) {
  const auto flag = std::make_shared<CancelFlag>();
  const std::pair<std::function<void(WriteTxn&)>, const char*> failures[] = {
      {[](WriteTxn& txn) { txn.poison(std::make_exception_ptr(std::bad_alloc())); },
       "write transaction cannot be committed because an earlier mutation failed; roll it back"},
      {[](WriteTxn& txn) { txn.poison(std::make_exception_ptr(StorageError(StorageError::Interrupted))); },
       "the operation was cancelled"},
  };
  for (const auto& [fail, message] : failures) {
    auto txn = manager_->begin_write();
    txn->insert(txn->open_table("t"), "b", "kept");
    txn->deferred_fk_checks.resize(1);
    const auto savepoint = txn->set_savepoint();
    txn->insert(txn->open_table("t"), "c", "lost");
    txn->deferred_fk_checks.resize(3);
    fail(*txn);
    EXPECT_EQ(failure_of([&] { txn->open_table("t"); }), message);
    txn->roll_back_to(savepoint);
    EXPECT_EQ(txn->deferred_fk_checks.size(), 1);
    txn->insert(txn->open_table("t"), "d", "kept");
    fail(*txn);
    EXPECT_EQ(failure_of([&] { commit(std::move(txn)); }), message);
  }
  EXPECT_EQ(text_of("t"), "a=old ");
}

}  // namespace
}  // namespace vorlane
