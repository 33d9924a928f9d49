#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <random>
#include <thread>

#include "core/builder.h"
#include "core/kept_memory.h"
#include "core/work_scope.h"
#include "io/memory_io.h"
#include "page/leaf_node.h"
#include "sql/connection/connection.h"
#include "sql/connection/transaction.h"
#include "sql/value/value_text.h"
#include "support/failure.h"
#include "support/faults.h"
#include "support/temporary_folder.h"
#include "txn/whole_file/backup.h"
#include "txn/write_txn.h"
#include "vector/chunked_tree.h"
#include "vector/indexed_column.h"
#include "vector/reports.h"
#include "vector/segment_header.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

DatabaseBuilder builder(std::string path = "") {
  return {.path = std::move(path),
          .passphrase = to_secret("pass"),
          .sync_mode = SyncMode::Off,
          .argon2_profile = Argon2Profile::Iot};
}

std::string rows_of(Connection& connection, const std::string& sql) {
  std::string text;
  for (const Row& row : connection.query_rows(sql)) {
    for (const Value& value : row) text += value_to_display(value) + " ";
    text += "| ";
  }
  return text;
}

// The index and the exact plan against sorting, to which `+ 0` leaves a query.
void expect_as_sorted(Connection& connection, std::string_view from, std::string_view distance, int limit) {
  const auto rows = [&](std::string_view suffix) {
    return rows_of(connection, fmt::format("SELECT id FROM {} ORDER BY ({}){} NULLS LAST, id LIMIT {}", from,
                                           distance, suffix, limit));
  };
  EXPECT_EQ(rows(""), rows(" + 0")) << from << ", " << distance;
}

// Two connections take turns at changing two tables; a third one reads, often from an old snapshot.
class RandomWork {
 public:
  explicit RandomWork(unsigned seed) : random_(seed) {
    for (const char* table : {"t", "u"}) create(table);
  }

  void step() {
    Connection& writer = pick(2) == 0 ? first_ : second_;
    if (pick(3) == 0)
      change_in_transaction(writer);
    else
      change(writer);
    if (pick(10) == 0) reader_.execute(reader_.in_transaction() ? "COMMIT" : "BEGIN READ ONLY");
    for (Connection* connection : {&first_, &reader_})
      while (pick(3) != 0) search(*connection);
  }

 private:
  int pick(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
  const char* any(std::initializer_list<const char*> texts) {
    return texts.begin()[pick(static_cast<int>(texts.size()))];
  }
  std::string vector() { return fmt::format("'[{}, {}]'::VECTOR(2)", pick(7) - 3, pick(7) - 3); }
  std::string vector_or_null() { return pick(8) == 0 ? "NULL" : vector(); }
  std::string some_rows() { return fmt::format("id % {} = {}", 5 + pick(60), pick(5)); }

  void create(const char* table) {
    first_.execute(fmt::format(
        "CREATE TABLE {} (id INTEGER PRIMARY KEY, x INTEGER, y INTEGER, z INTEGER, a VECTOR(2), b VECTOR(2), "
        "kind INTEGER, n INTEGER DEFAULT 0)",
        table));
    for (const char* index : {"a_l2 ON {0} USING ann (a) WITH (filters = 'kind')",
                              "a_inner ON {0} USING ann (a) WITH (metric = 'inner')",
                              "a_cosine ON {0} USING ann (a) WITH (metric = 'cosine', filters = 'kind')",
                              "b_l2 ON {0} USING ann (b) WITH (filters = 'kind')"})
      first_.execute(fmt::format(fmt::runtime(std::string("CREATE INDEX {0}_") + index), table));
  }

  std::string insertion(const char* table) {
    std::vector<std::string> rows(1 + pick(20));
    int id = pick(400) - 50;
    for (std::string& row : rows)
      row = fmt::format("({}, {}, {}, {})", id++, vector_or_null(), vector_or_null(), pick(3));
    return fmt::format("INSERT INTO {} (id, a, b, kind) VALUES {} ON CONFLICT (id) DO {}", table,
                       fmt::join(rows, ", "), any({"NOTHING", "UPDATE SET a = excluded.a"}));
  }

  std::string change_of_rows(const char* table) {
    switch (pick(8)) {
      case 0:
        return fmt::format("DELETE FROM {} WHERE {}", table, some_rows());
      case 1:
        return fmt::format("UPDATE {} SET {} WHERE {}", table,
                           any({"kind = (kind + 1) % 3", "n = n + 1", "id = id + 1000"}), some_rows());
      case 2:
      case 3:
        return fmt::format("UPDATE {} SET {} = {} WHERE {}", table, any({"a", "b"}), vector_or_null(),
                           some_rows());
      default:
        return insertion(table);
    }
  }

  std::string change_of_definitions(const char* table) {
    switch (pick(6)) {
      case 0:
        return fmt::format("TRUNCATE {}", table);
      case 1:
        return fmt::format("ALTER TABLE {} DROP COLUMN {}", table, any({"x", "y", "z"}));
      case 2:
        return "ALTER TABLE t RENAME TO old; ALTER TABLE u RENAME TO t; ALTER TABLE old RENAME TO u";
      case 3:
        return fmt::format("DROP INDEX {}_b_l2", table);
      default:
        return fmt::format("CREATE INDEX {0}_b_l2 ON {0} USING ann (b) WITH (filters = 'kind')", table);
    }
  }

  // False when it was refused, as for a key that is taken or a column that has gone.
  bool change(Connection& writer) {
    const char* const table = any({"t", "u"});
    return !writer.execute_script(pick(15) == 0 ? change_of_definitions(table) : change_of_rows(table)).error;
  }

  void change_in_transaction(Connection& writer) {
    writer.execute("BEGIN");
    for (int left = pick(6); left > 0; --left) {
      writer.execute("SAVEPOINT s");
      if (!change(writer) || pick(3) == 0) writer.execute("ROLLBACK TO s");
      search(pick(2) == 0 ? writer : reader_);
    }
    writer.execute(pick(5) == 0 ? "ROLLBACK" : "COMMIT");
  }

  void search(Connection& connection) {
    const char* const table = any({"t", "u"});
    const char* const where = any({"", "", "kind = 1", "kind IN (0, 2) AND n = 0", "kind = 2 AND id % 9 = 0",
                                   "kind = 1 AND id IN (3, 4, 5, 70, 99)", "kind IN (1, 2) AND id < 20"});
    const std::string operation = any({"a <->", "a <#>", "a <=>", "b <->"});
    const std::string distance = fmt::format("{} {}", operation, vector());
    const std::string from = fmt::format("{} {} {}", table, *where != '\0' ? "WHERE" : "", where);
    const int limit = 1 + pick(pick(5) == 0 ? 500 : 10);
    expect_as_sorted(connection, from, distance, limit);

    // Without the id in the order it is open which rows come at the last distance, and whether NULLs do.
    if (operation == "a <=>") return;
    const auto distances = [&](std::string_view suffix) {
      return rows_of(connection,
                     fmt::format("SELECT d FROM (SELECT {0} AS d FROM {1} ORDER BY ({0}){2} NULLS "
                                 "LAST LIMIT {3}) found WHERE d IS NOT NULL",
                                 distance, from, suffix, limit));
    };
    EXPECT_EQ(distances(""), distances(" + 0")) << from << ", " << distance;
  }

  std::mt19937 random_;
  const std::shared_ptr<DatabaseCore> database_ = builder().create_in_memory();
  Connection first_{database_}, second_{database_}, reader_{database_};
};

TEST(VectorSearch, GivesEachSnapshotItsOwnNeighbours) {
  for (unsigned seed = 0; seed < 4; ++seed) {
    RandomWork work(seed);
    for (int step = 0; step < 400 && !HasFailure(); ++step) work.step();
    ASSERT_FALSE(HasFailure()) << "seed " << seed;
  }
}

// A table in a file, with the rows 1 to `count`.
class VectorTable : public testing::Test {
 protected:
  static constexpr const char* kDistance = "e <-> '[40, 60]'::VECTOR(2)";

  void fill(int count) {
    execute("CREATE TABLE t (id INTEGER PRIMARY KEY, n INTEGER, kind TEXT, e VECTOR(2))");
    execute("CREATE INDEX near ON t USING ann (e) WITH (filters = 'kind')");
    append(1, count);
  }

  void append(int first, int last) {
    Transaction transaction = Transaction::write(*connection_);
    for (int id = first; id <= last; ++id) {
      const float vector[] = {static_cast<float>(id * 37 % 211), static_cast<float>(id * 101 % 199)};
      connection_->execute("INSERT INTO t VALUES ($1, 0, 'k' || $1 % 3, $2)",
                           Row{Value::integer(id), id % 50 == 7 ? Value() : Value::vector(vector)});
    }
    transaction.commit();
  }

  void execute(const std::string& sql) { connection_->execute(sql); }

  void reopen() {
    connection_.reset();
    database_.reset();
    database_ = builder(folder_ / "db").open();
    connection_.emplace(database_);
  }

  void expect_right_answers() {
    expect_as_sorted(*connection_, "t", kDistance, 5);
    expect_as_sorted(*connection_, "t WHERE kind = 'k1'", kDistance, 100'000);
  }

  // How many entries of trees a search steps over.
  uint64_t cost_of_search(std::string_view from = "t") {
    const Transaction transaction = Transaction::read(*connection_);
    const VisitScope visits(connection_->txn());
    execute(fmt::format("SELECT id FROM {} ORDER BY {} LIMIT 1", from, kDistance));
    return visits.count();
  }

  std::string status() {
    const std::optional<AnnCacheStatus> status = connection_->ann_cache_status("T", "E");
    if (!status) return "nothing";
    return status->segment_b3 ? "loaded" : status->refusal.value_or("built");
  }

  // Past SQL.
  void change_tree(const std::string& name, const std::function<void(WriteTxn&, OpenTable&)>& change) {
    std::unique_ptr<WriteTxn> txn = database_->begin_write();
    change(*txn, txn->open_table(name));
    commit(std::move(txn));
  }

  bool has_segment() { return database_->begin_read()->find_tree(ann_segment_tree("t")).has_value(); }

  const TemporaryFolder folder_;
  std::shared_ptr<DatabaseCore> database_ = builder(folder_ / "db").create();
  std::optional<Connection> connection_{database_};
};

TEST_F(VectorTable, RareRowsAreFoundThroughTheOtherIndexes) {
  fill(3000);
  execute("ALTER TABLE t ADD COLUMN tags JSONB");
  execute("UPDATE t SET tags = CAST('[' || id % 7 || ', ' || (10 + id % 500) || ']' AS JSONB)");
  execute("CREATE INDEX by_kind ON t (kind)");
  execute("CREATE INDEX by_tags ON t USING gin (tags)");
  for (const char* tags : {"[]", "[3]", "[17]", "[3, 18]", "[9]"})
    for (const int limit : {5, 400})
      expect_as_sorted(*connection_, fmt::format("t WHERE kind = 'k1' AND tags @> '{}'::JSONB", tags),
                       kDistance, limit);
}

TEST_F(VectorTable, AmongFewRowsOnlyTheseAreRead) {
  fill(3000);
  execute("UPDATE t SET n = id / 10");
  execute("CREATE INDEX by_n ON t (n)");
  execute("CREATE INDEX by_kind ON t (kind)");
  const struct {
    const char* condition;
    uint64_t most_entries;
  } cases[] = {
      {"id IN (4, 9, 43, 103, 106)", 30}, {"id BETWEEN 120 AND 130", 30}, {"n = 70", 30}, {"id > 0", 1}};
  expect_right_answers();
  for (const auto& [condition, most_entries] : cases) {
    const std::string from = fmt::format("t WHERE kind = 'k1' AND {}", condition);
    EXPECT_LE(cost_of_search(from), most_entries) << condition;
    expect_as_sorted(*connection_, from, kDistance, 5);
  }
}

TEST_F(VectorTable, ASearchReadsOnlyTheRowsThatHaveChanged) {
  fill(3000);
  EXPECT_GT(cost_of_search(), 3000);
  EXPECT_EQ(cost_of_search(), 1);
  execute("UPDATE t SET n = 1");
  EXPECT_EQ(cost_of_search(), 1);
  execute("UPDATE t SET e = '[40, 60]'::VECTOR(2) WHERE id = 9");
  EXPECT_EQ(cost_of_search(), 2);

  // So many that the layers become one, and then more than links hold.
  for (const int first : {4000, 16'000}) {
    append(first, first + 11'999);
    EXPECT_EQ(cost_of_search(), 12'001);
    expect_right_answers();
  }
  execute("UPDATE t SET kind = 'k' || (id + 1) % 3");
  EXPECT_GT(cost_of_search(), 27'000);

  change_tree("t", [](WriteTxn& txn, OpenTable& table) { txn.remove(table, key_of_row(9)); });
  expect_right_answers();
  Transaction mixed = Transaction::write(*connection_);
  execute("DELETE FROM t WHERE id = 10");
  WriteTxn& txn = *connection_->txn().writer();
  txn.remove(txn.open_table("t"), key_of_row(11));
  mixed.commit();
  EXPECT_GT(cost_of_search(), 20'000);

  execute("DROP INDEX near");
  EXPECT_EQ(kept_memory(*database_)->bytes(), 0);
}

TEST_F(VectorTable, WhatFailsLeavesNothingInTheIndex) {
  fill(3000);
  {
    const WorkScope scope(*database_, {.budget = std::make_shared<ReadBudget>(4, 4)});
    EXPECT_NE(failure_of([&] { expect_right_answers(); }), "");
  }
  EXPECT_EQ(status(), "nothing");
  EXPECT_GT(cost_of_search(), 3000);

  for (const char* change : {"DELETE FROM t WHERE id < 2000", "INSERT INTO t (id) VALUES (4000)"}) {
    {
      const FailingCall first_write(0);
      EXPECT_NE(failure_of([&] { execute(change); }), "");
    }
    EXPECT_EQ(status(), "nothing");
    expect_right_answers();
    EXPECT_EQ(status(), "built");
  }
  execute("DELETE FROM t WHERE id = 1");
  EXPECT_EQ(cost_of_search(), 2);
}

TEST_F(VectorTable, AnIndexIsNotStoredForATableThatHasChangedMeanwhile) {
  const struct {
    const char* change;  // with a place for a number that counts up
    const char* refusal;
  } cases[] = {{"UPDATE t SET n = {} WHERE id = 1", "table changed"},
               {"ALTER TABLE t ADD COLUMN c{} TEXT", "table definition changed"}};
  fill(21'000);
  for (const auto& [change, refusal] : cases) {
    const std::jthread writer([this, change = change](const std::stop_token& stop) {
      Connection other(database_);
      for (int number = 0; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(5)))
        other.execute_script(fmt::format(fmt::runtime(change), ++number));
    });
    const std::string expected =
        fmt::format("invalid value: {} while the ANN index was being built; retry persistence", refusal);
    std::string failure;
    for (int tries = 0; tries < 20 && failure != expected; ++tries)
      failure = failure_of([&] { connection_->persist_ann_index("t", "e"); });
    EXPECT_EQ(failure, expected);
  }
}

TEST_F(VectorTable, ReadersShareTheIndexWhileItChanges) {
  fill(2000);
  const auto search = [&] {
    Connection connection(database_);
    for (int i = 0; i < 30; ++i) {
      const Transaction transaction = Transaction::read(connection);
      expect_as_sorted(connection, "t WHERE kind = 'k2'", kDistance, 20);
    }
  };
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i) readers.emplace_back(search);
  for (int i = 0; i < 200; ++i)
    execute(fmt::format("UPDATE t SET e = '[40, {}]'::VECTOR(2) WHERE id = {}", 50 + i % 20, i % 40));
}

TEST_F(VectorTable, TheStatusOutlastsOnlyRowsThatAreAppended) {
  fill(100);
  EXPECT_EQ(status(), "nothing");
  const std::pair<const char*, const char*> changes[] = {
      {"INSERT INTO t (id) VALUES (200), (300)", "loaded"},
      {"UPDATE t SET n = 1 WHERE id < 0", "loaded"},
      {"BEGIN; DELETE FROM t; ROLLBACK", "loaded"},
      {"CREATE TABLE other (id INTEGER PRIMARY KEY)", "loaded"},
      {"INSERT INTO t (id) VALUES (400), (0)", "nothing"},
      {"UPDATE t SET n = 1 WHERE id = 1", "nothing"},
      {"DELETE FROM t WHERE id = 2", "nothing"},
      {"TRUNCATE t; INSERT INTO t (id, e) VALUES (500, '[1, 1]'::VECTOR(2))", "nothing"},
  };
  for (const auto& [change, expected] : changes) {
    SCOPED_TRACE(change);
    connection_->persist_ann_index("t", "e");
    EXPECT_EQ(status(), "built");
    reopen();
    cost_of_search();
    ASSERT_FALSE(connection_->execute_script(change).error);
    EXPECT_EQ(status(), expected);

    const bool has_lapsed = status() == "nothing";
    expect_right_answers();
    EXPECT_EQ(status(), has_lapsed ? "built" : "loaded");
    EXPECT_EQ(connection_->ann_cache_status("t", "e")->generation,
              has_lapsed ? database_->txn_manager().generation() : 0);
  }
}

TEST_F(VectorTable, AStoredIndexServesTheFirstSearchUntilTheTableChanges) {
  fill(40'000);  // enough for a graph in each of the three cells, and for several chunks
  const AnnManifest manifest = connection_->persist_ann_index("t", "e");
  EXPECT_EQ(manifest.n, 40'000 - 800);
  EXPECT_GT(manifest.chunk_count, 1);
  reopen();
  {
    const WorkScope scope(*database_, {.budget = std::make_shared<ReadBudget>(1000, 1000)});
    expect_right_answers();
  }
  EXPECT_EQ(connection_->ann_cache_status("t", "e")->segment_b3, manifest.segment_b3);
  EXPECT_EQ(connection_->persist_ann_index("t", "e").segment_b3, manifest.segment_b3);

  execute("DELETE FROM t WHERE id > 60");
  for (const char* change :
       {"INSERT INTO t (id) VALUES (0)", "UPDATE t SET n = 1 WHERE id = 1", "DELETE FROM t WHERE id = 1",
        "REINDEX near", "ALTER TABLE t ADD COLUMN m TEXT", "ALTER TABLE t RENAME COLUMN m TO l",
        "ALTER TABLE t DROP COLUMN l", "ALTER TABLE t DROP COLUMN IF EXISTS l",
        "ALTER TABLE t RENAME TO u; ALTER TABLE u RENAME TO t",
        "DROP INDEX near; CREATE INDEX near ON t USING ann (e)",
        "TRUNCATE t; INSERT INTO t (id, e) VALUES (1, '[1, 1]'::VECTOR(2))", "DROP TABLE t"}) {
    EXPECT_FALSE(has_segment()) << "before " << change;
    connection_->persist_ann_index("t", "e");
    ASSERT_FALSE(connection_->execute_script(change).error) << change;
  }
  EXPECT_FALSE(has_segment());
}

TEST_F(VectorTable, ASegmentThatDoesNotFitIsRefused) {
  // A segment of one chunk. An empty one is not stored.
  struct Segment {
    void change_header(const std::function<void(SegmentHeader&)>& change) {
      SegmentHeader parsed = SegmentHeader::parse(header);
      change(parsed);
      header = parsed.encode();
    }
    void vouch_for_body() {
      change_header([&](SegmentHeader& parsed) { parsed.body = blake3_cancellable(body, nullptr); });
    }
    void splice_header(size_t at, size_t length, std::string_view bytes) {
      header.resize(header.size() - 32);
      header.replace(std::min(at, header.size()), length, bytes);
      header += view(blake3_cancellable(header, nullptr));
    }

    std::string header, body;
  };
  using Damage = std::function<void(Segment&)>;
  const auto in_header = [](std::function<void(SegmentHeader&)> change) -> Damage {
    return [=](Segment& segment) { segment.change_header(change); };
  };
  const auto spliced = [](size_t at, size_t length, std::string bytes) -> Damage {
    return [=](Segment& segment) { segment.splice_header(at, length, bytes); };
  };
  const std::string unreadable = "header: invalid value: ANN segment header: ";
  std::vector<std::pair<Damage, std::string>> cases = {
      {[](Segment& s) { s.header[0] ^= 1; }, unreadable + "self-hash mismatch (corrupt)"},
      {[](Segment& s) { s.header.resize(31); }, unreadable + "truncated"},
      {spliced(50, 999, ""), unreadable + "truncated"},
      {spliced(0, 1, "B"), unreadable + "bad magic"},
      {spliced(83, 1, "\1"), unreadable + "filter column count exceeds the header"},
      {spliced(88, 1, "\2"), unreadable + "dictionary count does not match filter columns"},
      {spliced(99, 1, "\1"), unreadable + "dictionary entry count exceeds the header"},
      {spliced(112, 1, "\1"), unreadable + "dictionary codes are not canonical"},
      {spliced(110, 1, "2"), unreadable + "dictionary contains duplicate keys"},
      {spliced(999, 0, "x"), unreadable + "trailing bytes"},
      {in_header([](auto& h) { h.version = 3; }), "format v3 (this binary reads v4)"},
      {in_header([](auto& h) { h.config[0] ^= 1; }), "FENNOX config drift"},
      {in_header([](auto& h) { h.filters[0] = 1; }), "index identity mismatch (column/metric/filter set)"},
      {in_header([](auto& h) { --h.root_txn; }), "stale: table root stamp changed"},
      {in_header([](auto& h) { h.chunk_count = 0; }), "segment has no body chunks"},
      {in_header([](auto& h) { h.chunk_count = UINT32_MAX; }), "invalid chunk 1 length"},
      {in_header([](auto& h) { ++h.max_row_id; }), "segment body disagrees with header identity"},
      {in_header([](auto& h) { h.dictionaries[0] = {}; }), "segment attribute codes disagree"},
      {[](Segment& s) { s.body.clear(); }, "missing chunk 1"},
      {[](Segment& s) { s.body.back() ^= 1; }, "segment body BLAKE3 mismatch (corrupt)"},
  };
  for (int section = 0; section < 7; ++section) {
    const auto damage = [=](Segment& segment) {
      size_t at = 0;
      for (int i = 0; i < section; ++i) at += 1 + 8 + load_le<uint64_t>(&segment.body[at + 1]) + 32;
      segment.body[at + 1 + 8] ^= 1;
      segment.vouch_for_body();
    };
    cases.emplace_back(damage, "segment decode: ");
  }

  fill(100);
  for (const auto& [damage, reason] : cases) {
    connection_->persist_ann_index("t", "e");
    change_tree(ann_segment_tree("t"), [&damage = damage](WriteTxn& txn, OpenTable& tree) {
      Segment segment;
      txn.get(tree, chunk_key(0), segment.header);
      txn.get(tree, chunk_key(1), segment.body);
      damage(segment);
      txn.clear_table(tree);
      txn.insert(tree, chunk_key(0), segment.header);
      if (!segment.body.empty()) txn.insert(tree, chunk_key(1), segment.body);
    });
    reopen();
    testing::internal::CaptureStderr();
    expect_right_answers();
    const bool is_foreign = reason.starts_with("format") || reason.starts_with("FENNOX") ||
                            reason.starts_with("index identity") || reason.starts_with("stale");
    EXPECT_EQ(testing::internal::GetCapturedStderr().find(reason) == std::string::npos, is_foreign) << reason;
    EXPECT_EQ(status().substr(0, reason.size()), reason);
  }
}

TEST_F(VectorTable, ADamagedPageOfAStoredIndexStopsNobody) {
  fill(100);
  for (const char* refusal : {"header: page page:", "missing chunk 1"}) {
    connection_->persist_ann_index("t", "e");
    std::unique_ptr<ReadTxn> txn = database_->begin_read();
    const PageId root = txn->find_tree(ann_segment_tree("t"))->root;
    const LeafCell chunk = leaf_node::cell_at(txn->page(root), 1);
    const PageId damaged = *refusal == 'h' ? root : OverflowRef::decode(chunk.value).first_page;
    txn.reset();
    std::fstream(folder_ / "db", std::ios::in | std::ios::out)
            .seekp(static_cast<int64_t>(page_offset(damaged)) + 1000)
        << "damage";
    reopen();
    expect_right_answers();
    EXPECT_TRUE(status().starts_with(refusal)) << status();
    execute("DELETE FROM t WHERE id = (SELECT MIN(id) FROM t)");
    EXPECT_FALSE(has_segment());
    backup_to(database_->txn_manager(), *std::make_unique<MemoryIo>());
  }
}

TEST_F(VectorTable, SaysWhyAnIndexCannotBeStored) {
  fill(0);
  execute("CREATE TEMP TABLE passing (id INTEGER PRIMARY KEY, e VECTOR(2))");
  execute("CREATE TABLE named (id TEXT PRIMARY KEY, e VECTOR(2))");
  execute("CREATE TABLE plain (id INTEGER PRIMARY KEY, e VECTOR(2))");
  const auto expect_refusal = [&](const char* table, const char* column, std::string_view text) {
    const std::string failure = failure_of([&] { connection_->persist_ann_index(table, column); });
    EXPECT_NE(failure.find(text), std::string::npos) << failure;
  };
  expect_refusal("Absent", "e", "'absent'");
  expect_refusal("t", "Absent", "'Absent'");
  expect_refusal("t", "Kind", "column `Kind` is not VECTOR(N)");
  expect_refusal("passing", "e", "TEMP tables are not persistable");
  expect_refusal("named", "e", "requires a single INTEGER primary key");
  expect_refusal("plain", "E", "no ANN index declared on `E`");
  expect_refusal("t", "e", "nothing to persist");
  execute("INSERT INTO t (id, e) VALUES (1, '[1, 1]'::VECTOR(2)), (2, '[1, 1e19]'::VECTOR(2))");
  expect_refusal("t", "e",
                 "ANN build failed: FENNOX rejected the index: invalid input: vector value at flat index 3");
  execute("BEGIN");
  expect_refusal("t", "e", "not allowed inside an explicit transaction");
}

}  // namespace
}  // namespace vorlane
