#include <fmt/format.h>
#include <gtest/gtest.h>

#include <future>
#include <map>
#include <random>
#include <thread>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/schema/table_schema.h"
#include "sql/value/value_text.h"
#include "support/failure.h"
#include "sync/apply.h"
#include "sync/initiator.h"
#include "sync/node_id.h"
#include "sync/noise_transport.h"
#include "sync/responder.h"
#include "sync/sockets.h"
#include "sync/table_source.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

using namespace message;
using Frames = std::vector<std::string>;

// A database in memory, and a session that has been open all along.
struct Side {
  explicit Side(std::string_view script = "") {
    if (!script.empty()) run(script);
  }

  void run(std::string_view script) {
    if (const auto error = sql.execute_script(script).error) throw *error;
  }

  // The rows, or the error.
  std::string ask(std::string_view query) try {
    std::string text;
    for (const Row& row : sql.query_rows(query))
      for (const Value& value : row) text += (text.empty() ? "" : " ") + value_to_display(value);
    return text;
  } catch (const SqlError& error) {
    return error.what();
  }

  std::shared_ptr<DatabaseCore> database =
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory();
  Connection sql{database};
};

std::string table_of(std::string_view name, int rows, size_t width = 40) {
  std::string script = fmt::format("CREATE TABLE {} (id INTEGER PRIMARY KEY, v TEXT); BEGIN;", name);
  for (int id = 0; id < rows; ++id)
    script += fmt::format("INSERT INTO {} VALUES ({}, '{}');", name, id, std::string(width, 'x'));
  return script + "COMMIT;";
}

// What a session has done, or why it failed.
std::string outcome_of(const std::function<std::vector<SyncedTable>()>& session) try {
  std::string text = "synced";
  for (const auto& [name, entries] : session()) text += fmt::format(" {}:{}", name, entries);
  return text;
} catch (const SyncError& error) {
  return error.into_database_error().what();
} catch (const StorageError& error) {
  return error.what();
}

struct Outcomes {
  std::string source, target;
};

Outcomes sync(Side& source, Side& target, std::pair<Socket, Socket> ends = socket_pair()) {
  auto served = std::async(std::launch::async, outcome_of, [&] {
    NoiseTransport peer = noise_accept(std::move(ends.second), Key32());
    return serve_sync_session(peer, *target.database);
  });
  const std::string pushed = outcome_of([&] {
    NoiseTransport peer = noise_connect(std::move(ends.first), Key32());
    return run_initiator_session(peer, *source.database, 1);
  });
  return {pushed, served.get()};
}

TEST(Session, SendsWhatDiffers) {
  Side source(table_of("big", 20'000, 200) + table_of("empty", 0) + table_of("long", 3, 20'000) +
              "CREATE VIEW few AS SELECT COUNT(*) FROM long");
  Side target;
  const Outcomes first = sync(source, target);
  EXPECT_EQ(first.source, "synced _schema:3 _views:1 big:20000 empty:0 long:3");
  EXPECT_EQ(first.target, first.source);
  EXPECT_EQ(target.ask("SELECT * FROM few"), "3");
  EXPECT_EQ(target.ask("SELECT * FROM long"), source.ask("SELECT * FROM long"));
  EXPECT_EQ(sync(source, target).source, "synced");

  source.run("UPDATE big SET v = UPPER(v) WHERE id = 12345");
  const std::string second = sync(source, target).source;
  EXPECT_LT(second.size(), std::string("synced big:100").size()) << second;
  EXPECT_EQ(sync(source, target).source, "synced");

  // Trees of other shapes. Nothing is deleted, and what is there already is not written.
  source.run("DELETE FROM big WHERE id >= 5");
  target.run(table_of("own", 1));
  const uint64_t generation = target.database->txn_manager().generation();
  EXPECT_EQ(sync(source, target).source, "synced _schema:3 big:5");
  EXPECT_EQ(target.database->txn_manager().generation(), generation);
  EXPECT_EQ(sync(target, source).source, "synced _schema:4 big:20000 own:1");
  EXPECT_EQ(source.ask("SELECT id FROM big WHERE v = UPPER(v)"), "12345");
}

// Hundreds of requests are under way when the limit is reached.
TEST(Session, TellsThePeerOfADifferenceThatIsTooLarge) {
  Side source, target;
  for (Side* side : {&source, &target}) {
    auto txn = side->database->begin_write();
    OpenTable& table = txn->create_table("t");
    for (int i = 0; i < 42'000; ++i)
      txn->insert(table, fmt::format("{:08}", i), std::string(1700, side == &source ? 's' : 't'));
    commit(std::move(txn));
  }
  const auto [pushed, served] = sync(source, target);
  EXPECT_EQ(pushed, "sync error: diff is 67109800 bytes, sync payload limit is 67108841");
  EXPECT_EQ(served, "sync error: remote error: " + pushed);
}

TEST(Session, RefusesIndexesHiddenTablesAndBusyTargets) {
  const std::string indexed = "CREATE TABLE t (id INTEGER PRIMARY KEY, v TEXT); CREATE INDEX i ON t (v)";
  const std::string reserved = "all-table sync does not support reserved table '__idx_t_i'";
  const std::string busy = "a write transaction is already active";
  const std::string view = "CREATE VIEW t AS SELECT 1";
  const std::string different = "sync error: table 't' is defined differently on the two sides";
  const std::string here = "sync error: ", there = "sync error: remote error: ";
  const struct {
    std::string source, target;
    Outcomes expected;
  } cases[] = {
      {indexed, "", {here + reserved, there + reserved}},
      {"", indexed, {there + reserved, here + reserved}},
      {view, table_of("t", 1), {there + different, different}},
      {table_of("t", 1), view, {there + different, different}},
      {"CREATE MATERIALIZED VIEW t AS SELECT 7 AS id, 'a' AS v",
       table_of("t", 1),
       {there + different, different}},
      {table_of("t", 1), "BEGIN; CREATE TABLE u (id INTEGER PRIMARY KEY)", {there + busy, busy}},
  };
  for (const auto& [source_script, target_script, expected] : cases) {
    Side source(source_script), target(target_script);
    const Outcomes outcomes = sync(source, target);
    EXPECT_EQ(outcomes.source, expected.source);
    EXPECT_EQ(outcomes.target, expected.target);
  }
}

// The names sort before those of the trees of definitions.
TEST(Session, TakesViewsThatLieOverThePushersOwnTables) {
  Side source(table_of("t", 2) + R"(
      CREATE MATERIALIZED VIEW _a AS SELECT id FROM t;
      CREATE VIEW _b AS SELECT 7;
      ALTER TABLE t RENAME TO _b)");
  Side target;
  EXPECT_EQ(sync(source, target).target, "synced _schema:2 _matviews:1 _views:1 _a:2 _b:2");
  source.run(table_of("u", 1));
  EXPECT_EQ(sync(source, target).target, "synced _schema:3 u:1");
  EXPECT_EQ(target.ask("SELECT * FROM _a") + target.ask("SELECT * FROM _b"), "0 17");
}

// What ALTER TABLE did on either side, and whether a push passes. Row 1 is the target's.
TEST(Session, TakesAnotherDefinitionOnlyWhereNoRowLosesByIt) {
  const std::string common = "CREATE TABLE _a (id INTEGER PRIMARY KEY, x TEXT);";  // before _schema
  const std::string row = "INSERT INTO _a VALUES (1, 'x');", own_row = "INSERT INTO _a VALUES (1, 'x', 'y');";
  const std::string add = "ALTER TABLE _a ADD COLUMN y TEXT;", drop = "ALTER TABLE _a DROP COLUMN y;";
  const std::string drop_x = "ALTER TABLE _a DROP COLUMN x;";
  const std::string add_a = "ALTER TABLE _a ADD COLUMN y TEXT DEFAULT 'a';";
  const std::string add_now = "ALTER TABLE _a ADD COLUMN y TIMESTAMP DEFAULT CURRENT_TIMESTAMP;";
  const struct {
    std::string source, target, rows;  // no rows: refused
  } cases[] = {
      {common + add_a, common + row, "1 x a 2 NULL a"},
      {common, common + row + add, "1 x 2 NULL"},
      {common + drop_x, common + "INSERT INTO _a VALUES (1, NULL);", "1 2"},
      {common + add, common + add + own_row + "UPDATE _a SET y = NULL;" + drop, "1 x NULL 2 NULL NULL"},

      {"CREATE TABLE _a (id INTEGER PRIMARY KEY, x INTEGER);", common + row, ""},
      {"CREATE TABLE _a (id REAL PRIMARY KEY, x TEXT);", common + row, ""},
      {"CREATE TABLE _a (id INTEGER, k INTEGER DEFAULT 0, x TEXT, PRIMARY KEY (id, k));", common + row, ""},
      {"CREATE TABLE _a (id INTEGER PRIMARY KEY, x TEXT NOT NULL DEFAULT 'a');",
       common + "INSERT INTO _a VALUES (1, NULL);", ""},
      {common + "ALTER TABLE _a RENAME COLUMN x TO y;", common + row, ""},
      {common + "ALTER TABLE _a ADD COLUMN z TEXT;", common + row + add, ""},
      {common + add + drop + add, common + row + add_a, ""},
      {common + add_a, common + row + add, ""},
      {common + add_now, common + row, ""},
      {common + drop_x, common + row, ""},
      {common, common + row + add_a, ""},
      {common, common + add + own_row, ""},
      {common, common + add + "INSERT INTO _a VALUES (1, 'x', NULL);", ""},  // a later DEFAULT would miss it
      {common + add, common + add + own_row + drop, ""},
      {common + add_a, common + add_a + own_row + "UPDATE _a SET y = NULL;" + drop, ""},
  };
  for (const auto& [source_script, target_script, rows] : cases) {
    SCOPED_TRACE(source_script + " -> " + target_script);
    Side source(source_script + "INSERT INTO _a (id) VALUES (2)"), target(target_script);
    const std::string passed = "synced _schema:1 _a:1", before = target.ask("SELECT * FROM _a");
    if (rows.empty()) {
      EXPECT_EQ(sync(source, target).target,
                "sync error: table '_a' is defined differently on the two sides: rename the target's table, "
                "push, and copy its rows into the new one");
      target.run("ALTER TABLE _a RENAME TO own");
      EXPECT_EQ(target.ask("SELECT * FROM own"), before);
    }
    EXPECT_EQ(sync(source, target).target, passed);
    EXPECT_EQ(target.ask("SELECT * FROM _a"), rows.empty() ? source.ask("SELECT * FROM _a") : rows);
  }
}

// Each row as its columns by name.
using Rows = std::map<std::string, std::map<std::string, std::string>>;

Rows rows_of(Side& side) {
  const QueryResult result = side.sql.query("SELECT * FROM t");
  Rows rows;
  for (const Row& row : result.rows.to_rows())
    for (size_t i = 0; i < row.size(); ++i)
      rows[value_to_display(row[0])][result.columns[i]] = value_to_display(row[i]);
  return rows;
}

// What the target has to have after a push: nothing where one of its rows would lose a value.
std::optional<Rows> merge(const TableSchema& pushed_table, const Rows& pushed, const Rows& own) {
  Rows merged = pushed;
  for (const auto& [id, row] : own) {
    if (pushed.contains(id)) continue;
    for (const auto& [column, value] : row)
      if (!pushed_table.find_column(column) && value != "NULL") return std::nullopt;
    for (const TableColumn& column : pushed_table.columns) {
      const std::string missing = column.default_value ? "d" : "NULL";
      merged[id][column.name] = row.contains(column.name) ? row.at(column.name) : missing;
    }
  }
  return merged;
}

TEST(Session, KeepsEachValueUnderItsColumnOrRefuses) {
  const std::string statements[] = {
      "ALTER TABLE t ADD COLUMN {0} TEXT", "ALTER TABLE t ADD COLUMN {0} TEXT DEFAULT 'd'",
      "ALTER TABLE t DROP COLUMN {0}",     "ALTER TABLE t RENAME COLUMN {0} TO {1}",
      "INSERT INTO t (id) VALUES ({2})",   "INSERT INTO t (id, {0}) VALUES ({2}, '{0}{2}')",
      "UPDATE t SET {0} = '{0}{2}'",       "UPDATE t SET {0} = NULL"};
  std::mt19937 random(1);
  const auto any_column = [&] { return std::string(1, static_cast<char>('a' + random() % 3)); };
  Side sides[2];
  int passed = 0, refused = 0;
  for (int round = 0; round < 500; ++round) {
    if (round % 5 == 0)
      for (Side& side : sides)
        side.run("DROP TABLE IF EXISTS t; CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)");
    for (int step = 0; step < 6; ++step) {
      const std::string& statement = statements[random() % std::size(statements)];
      sides[random() % 2].ask(
          fmt::format(fmt::runtime(statement), any_column(), any_column(), 6 * round + step));
    }
    const size_t pusher = random() % 2;
    Side &source = sides[pusher], &target = sides[1 - pusher];
    const Rows pushed = rows_of(source), own = rows_of(target);
    const bool passes = sync(source, target).target.starts_with("synced");
    (passes ? passed : refused) += 1;
    ASSERT_EQ(rows_of(target), passes ? merge(*source.sql.table_schema("t"), pushed, own) : own) << round;
  }
  EXPECT_GT(passed, 100);
  EXPECT_GT(refused, 100);
}

// A connection that is cut in the message of this number, when so many halves of it have passed.
class CutLine {
 public:
  CutLine(int number, size_t halves) : left_(number), halves_(halves) {}

  Outcomes run(Side& source, Side& target) {
    auto [initiator, left] = socket_pair();
    auto [right, responder] = socket_pair();
    const std::jthread up([&] { relay(left, right); }), down([&] { relay(right, left); });
    return sync(source, target, {std::move(initiator), std::move(responder)});
  }

  bool was_cut() const { return left_ < 0; }

 private:
  // Every message here is one chunk.
  void relay(Socket& from, Socket& to) {
    failure_of([&] {
      for (size_t header = 2;; header = 6) {
        std::string bytes(header, '\0');
        from.read(bytes);
        bytes.resize(header + load_le<uint16_t>(&bytes[header - 2]));
        from.read(std::span(bytes).subspan(header));
        const std::lock_guard lock(mutex_);
        if (--left_ >= 0) {
          to.write(bytes);
        } else {
          if (left_ == -1) to.write(bytes.substr(0, bytes.size() * halves_ / 2));
          return;
        }
      }
    });
    from.shut_down();
    to.shut_down();
  }

  std::mutex mutex_;
  int left_;
  const size_t halves_;
};

TEST(Session, LeavesWholeTablesWhereverItIsCut) {
  const std::string before = table_of("changed", 200) + table_of("own", 1);
  Side source(table_of("changed", 200) + table_of("fresh", 3) + "UPDATE changed SET v = UPPER(v)");
  const std::string changed = "SELECT COUNT(*) FROM changed WHERE v = UPPER(v)";
  Side target;
  for (int cut = 0;; ++cut) {
    SCOPED_TRACE(cut);
    target.run("DROP TABLE IF EXISTS changed; DROP TABLE IF EXISTS fresh; DROP TABLE IF EXISTS own;" +
               before);
    CutLine line(cut / 3, cut % 3);
    const auto [pushed, served] = line.run(source, target);
    if (!line.was_cut()) {
      EXPECT_GT(cut, 60);
      return;
    }

    const std::string fresh = target.ask("SELECT COUNT(*) FROM fresh");
    EXPECT_TRUE(fresh == "0" || fresh == "3" || target.sql.table_schema("fresh") == nullptr) << fresh;
    EXPECT_TRUE(target.ask(changed) == "0" || target.ask(changed) == "200");
    // Behind the last acknowledgement a cut may go unnoticed.
    if (fresh != "3") {
      EXPECT_FALSE(pushed.starts_with("synced") || served.starts_with("synced"));
    }

    if (cut % 2 == 0) target.run("DROP TABLE IF EXISTS fresh");
    EXPECT_TRUE(sync(source, target).target.starts_with("synced"));
    EXPECT_EQ(target.ask(changed) + target.ask("SELECT COUNT(*) FROM fresh"), "2003");
  }
}

// Made-up peers.

// Says its messages whatever it hears, and then goes away.
class ScriptedPeer final : public SyncTransport {
 public:
  explicit ScriptedPeer(Frames script) : script_(std::move(script)) {}

  void send(const SyncMessage& message) override {
    sync_message_encode(message);
    const auto* error = std::get_if<message::Error>(&message);
    heard.push_back(error != nullptr ? error->message : message_kind_name(message));
  }

  SyncMessage receive() override try {
    if (next_ == script_.size()) throw SyncError(SyncError::TransportClosed, {});
    if (next_ == 1) meanwhile();
    return sync_message_decode(script_[next_++]);
  } catch (const ProtocolError& error) {
    throw SyncError(SyncError::Protocol, {error.what()});
  }

  void shut_down() noexcept override {}

  std::vector<std::string> heard;           // of an error its text, else the name
  std::function<void()> meanwhile = [] {};  // after the first message

 private:
  const Frames script_;
  size_t next_ = 0;
};

Frames frames_of(const std::vector<SyncMessage>& messages) {
  Frames frames;
  for (const SyncMessage& message : messages) frames.push_back(sync_message_encode(message));
  return frames;
}

std::string serve(ScriptedPeer& peer, Side& target) {
  return outcome_of([&] { return serve_sync_session(peer, *target.database); });
}

TableSyncBegin begin(std::string name, PageId root = 1) { return {{std::move(name), root, {}}}; }

PageDigest root_of(Side& side, std::string_view table) {
  const auto txn = side.database->begin_read();
  return digest_of(*txn, txn->page(txn->open_tree(table).root));
}

// Of a tree that has one leaf.
std::string patch_of(Side& side, std::string_view table) {
  const auto txn = side.database->begin_read();
  const LeafEntries leaf(*txn, txn->load_checked_page(txn->open_tree(table).root));
  PatchWriter patch(PatchMode::Plain, 1);
  for (const DiffEntry& entry : leaf.entries()) patch.add({entry.key, entry.value});
  return std::string(patch.bytes());
}

TEST(Responder, AnswersWhatIsOutOfPlaceAndGoesOn) {
  Side target(table_of("t", 500));
  const PageDigest root = root_of(target, "t");
  const PageId leaf = root.children.at(0);
  const PatchWriter empty(PatchMode::Plain, 1);
  std::vector<SyncMessage> script;
  std::vector<std::string> answers;
  for (const auto& [message, answer] : std::vector<std::pair<SyncMessage, std::string>>{
           {TableListRequest{}, "TableListResponse"},
           {DigestRequest{{leaf}}, "digest request outside a table sync"},
           {EntriesRequest{{leaf}}, "entries request outside a table sync"},
           {PatchData{"x"}, "patch outside a table sync"},
           {TableSyncEnd{"t"}, "table sync end does not match the active table"},
           {begin("__t"), "reserved tables cannot be synchronized directly"},
           {begin("u", kNoPage), "table was advertised by neither peer"},
           {PullRequest{}, "unexpected message in table sync"},
           {begin("t", kNoPage), ""},
           {begin("u"), "nested table sync scope"},
           {DigestRequest{{leaf, leaf}}, "digest request must contain exactly one page"},
           {EntriesRequest{{kNoPage}}, "entries request must contain exactly one page"},
           {DigestRequest{{leaf}}, "database file is corrupted"},
           {EntriesRequest{{root.page_id}}, fmt::format("invalid page type 1 on page page:{}", root.page_id)},
           {DigestRequest{{root.page_id}}, "DigestResponse"},
           {EntriesRequest{{leaf}}, "database file is corrupted"},
           {DigestRequest{{leaf}}, "DigestResponse"},
           {EntriesRequest{{leaf}}, "EntriesResponse"},
           {TableSyncEnd{"t"}, ""},
           {begin("u"), ""},
           {DigestRequest{{leaf}}, "table 'u' was not advertised"},
           {PatchData{empty.bytes()}, "PatchAck"},
           {TableSyncEnd{"u"}, ""},
           {Done{}, ""},
       }) {
    script.push_back(message);
    if (!answer.empty()) answers.push_back(answer);
  }
  ScriptedPeer peer(frames_of(script));
  EXPECT_EQ(serve(peer, target), "synced u:0");
  EXPECT_EQ(peer.heard, answers);
}

TEST(Responder, EndsAtWhatLeavesDoubt) {
  Side target(table_of("t", 1)), indexed("CREATE TABLE u (id INTEGER PRIMARY KEY, v TEXT UNIQUE)");
  const std::string with_index = patch_of(indexed, "_schema"), rows = patch_of(target, "t");
  const PatchWriter crdt(PatchMode::Crdt, 1);
  const TableListRequest list{};
  const struct {
    std::vector<SyncMessage> script;
    std::string last_heard, outcome;  // how they begin
  } cases[] = {
      {{Done{}}, "", "synced"},
      {{message::Error{"no"}}, "", "sync error: remote error: no"},
      {{Hello{}}, "", "sync error: unexpected message: expected TableListRequest, got Hello"},
      {{TableListRequest{true}},
       "peers use different CRDT modes",
       "sync error: handshake failed: peer uses a different CRDT mode"},
      {{list, begin("t"), Done{}},
       "TableListResponse",
       "sync error: unexpected message: expected TableSyncEnd, got Done"},
      {{list, begin("t"), PatchData{"x"}},
       "patch data truncated",
       "sync error: patch error: patch data trunc"},
      {{list, begin("t"), PatchData{crdt.bytes()}},
       "patch CRDT mode differs from the negotiated session",
       "sync error: handshake failed: patch uses a different CRDT mode"},
      {{list, begin("_schema"), PatchData{with_index}},
       "sync error: table 'u' has an",
       "sync error: table 'u'"},
      {{list, begin("_triggers"), PatchData{rows}},
       "sync error: the definitions cannot",
       "sync error: the def"},
  };
  const uint64_t generation = target.database->txn_manager().generation();
  for (const auto& [script, last_heard, outcome] : cases) {
    ScriptedPeer peer(frames_of(script));
    EXPECT_EQ(serve(peer, target).substr(0, outcome.size()), outcome);
    EXPECT_TRUE(last_heard.empty() ? peer.heard.empty() : peer.heard.back().starts_with(last_heard))
        << outcome;
  }
  EXPECT_EQ(target.database->txn_manager().generation(), generation);

  ScriptedPeer late(frames_of({list, begin("t"), PatchData{rows}}));
  late.meanwhile = [&] { target.run("DELETE FROM t"); };
  EXPECT_EQ(serve(late, target), "sync error: sync target changed after its table list was advertised");
  EXPECT_EQ(target.ask("SELECT COUNT(*) FROM t"), "0");
}

TEST(Initiator, BelievesNoImpossibleTree) {
  Side source(table_of("t", 1));
  const auto listing = [](std::vector<TableInfo> tables) { return TableListResponse{std::move(tables)}; };
  const auto page = [](PageType type, std::vector<PageId> children) {
    return DigestResponse{{{7, type, {}, std::move(children)}}};
  };
  const SyncMessage schema = listing({{"_schema", 7}});
  for (const auto& [script, told] : std::vector<std::pair<std::vector<SyncMessage>, std::string>>{
           {{listing({{"a", 1}, {"a", kNoPage}})}, "table 'a' was advertised more than once"},
           {{listing({{"a", kNoPage}})}, "table 'a' advertised an invalid root page"},
           {{listing({{"a", 1}, {"_", 1}})}, "root page 1 was advertised for more than one table"},
           {{schema, message::Error{"no"}}, "I/O error: no"},
           {{schema, Done{}}, "I/O error: expected DigestResponse, got Done"},
           {{schema, DigestResponse{}}, "I/O error: digest response must contain exactly the requested page"},
           {{schema, page(PageType::Overflow, {})}, "invalid page type 3 on page page:7"},
           {{schema, page(PageType::Leaf, {8})}, "database file is corrupted"},
           {{schema, page(PageType::Branch, {})}, "database file is corrupted"},
           {{schema, page(PageType::Branch, {8, 7})}, "database file is corrupted"},
           {{schema, page(PageType::Branch, {8, 9, 8})}, "database file is corrupted"},
       }) {
    ScriptedPeer peer(frames_of(script));
    EXPECT_TRUE(outcome_of([&] { return run_initiator_session(peer, *source.database, 1); }).ends_with(told));
    EXPECT_EQ(peer.heard.back(), told);
  }
}

TEST(Responder, LeavesAUsableDatabaseWhateverALiarSays) {
  Side model(table_of("t", 5) + R"(
      CREATE TABLE u (a TEXT, b REAL DEFAULT 1.5 CHECK (b > 0), c JSONB, PRIMARY KEY (a));
      INSERT INTO u VALUES ('a', 2, '{"k": [1]}');
      CREATE VIEW v AS SELECT a FROM u;
      CREATE MATERIALIZED VIEW m AS SELECT id FROM t;
      CREATE TRIGGER g AFTER INSERT ON t FOR EACH ROW BEGIN DELETE FROM u; END)");
  Frames honest = frames_of({TableListRequest{}});
  for (const std::string& table : model.database->named_table_names()) {
    const std::string patch = patch_of(model, table);
    for (std::string& frame : frames_of({begin(table), PatchData{patch}, TableSyncEnd{table}}))
      honest.push_back(std::move(frame));
  }
  const Frames others =
      frames_of({Hello{}, HelloAck{}, DigestRequest{{3}}, DigestResponse{{{1, PageType::Leaf}}},
                 EntriesRequest{{3}}, EntriesResponse{{{"k", "v"}}}, PatchAck{}, Done{}, message::Error{"no"},
                 PullRequest{}, PullResponse{}, TableListRequest{}, TableListResponse{{{"t", 1}}}});
  std::mt19937 random(1);
  for (int database = 0; database < 10; ++database) {
    Side target(table_of("t", 300));
    for (int round = 0; round < 200; ++round) {
      Frames script = honest;
      const auto any = [&] { return script.begin() + 1 + random() % (script.size() - 1); };
      if (random() % 2 == 0) script.insert(any(), others[random() % others.size()]);
      if (random() % 2 == 0) std::iter_swap(any(), any());
      for (std::string& frame : script)
        if (random() % 8 == 0) frame[random() % frame.size()] ^= static_cast<char>(1 << random() % 8);
      ScriptedPeer liar(script);
      serve(liar, target);

      const auto txn = target.database->begin_read();
      for (const std::string& table : Connection(target.database).tables()) {
        ASSERT_TRUE(txn->find_tree(table)) << table;
        target.ask(fmt::format("SELECT * FROM \"{}\" LIMIT 6", table));
      }
    }
  }
}

// What no session reaches.

TEST(Apply, MergesStampedEntriesAndDeletesPlainOnes) {
  Side target;
  const auto apply = [&](const PatchWriter& patch) {
    const uint64_t generation = target.database->txn_manager().generation();
    const PatchCounts counts =
        apply_patch(*target.database, "t", Patch::decode(patch.bytes()), generation)->counts;
    return std::vector{counts.applied, counts.kept_local, counts.unchanged,
                       target.database->begin_read()->open_tree("t").entries};
  };
  PatchWriter stamped(PatchMode::Crdt, 1), plain(PatchMode::Plain, 1);
  for (const int64_t time : {5, 7, 6, 7, 4})
    stamped.add(
        {"k", CrdtValue{EntryKind::Tombstone, {time}}.encode(), EntryKind::Tombstone, CrdtMetadata{time}});
  plain.add({"k", "", EntryKind::Tombstone});
  EXPECT_EQ(apply(stamped), (std::vector<uint64_t>{2, 2, 1, 1}));
  EXPECT_EQ(apply(plain), (std::vector<uint64_t>{1, 0, 0, 0}));
}

TEST(NodeId, IsStoredOnce) {
  Side side;
  const uint64_t id = sync_node_id(*side.database);
  EXPECT_NE(id, sync_node_id(*Side().database));

  auto txn = side.database->begin_write();
  EXPECT_EQ(sync_node_id(*side.database), id);
  std::string stored;
  ASSERT_TRUE(txn->get(txn->default_table(), "__vorlane_node_id", stored));
  EXPECT_EQ(load_be<uint64_t>(stored.data()), id);
  txn->insert(txn->default_table(), "__vorlane_node_id", "short");
  commit(std::move(txn));
  EXPECT_EQ(failure_of([&] { sync_node_id(*side.database); }), "database file is corrupted");
}

}  // namespace
}  // namespace vorlane
