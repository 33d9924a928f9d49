// The storage engine beside SQLite, which does not encrypt, and SQLCipher, which does: the same keys and
// values, each in a table without row ids, and a cache that holds all of them.

#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "base/byte_order.h"
#include "io/file_io.h"
#include "sqlite.h"
#include "txn/tree/cursor.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

constexpr size_t kRows = 1'000'000;
constexpr size_t kCacheBytes = size_t{256} << 20;

using Keys = std::vector<std::array<char, 8>>;

std::string_view view(const std::array<char, 8>& key) { return {key.data(), key.size()}; }

// Even numbers in order, or odd ones. Both are spread over the same range.
Keys make_keys(size_t count, bool odd = false) {
  Keys keys(count);
  for (size_t i = 0; i < count; ++i) store_be<uint64_t>(keys[i].data(), 2 * i * (kRows / count) + odd);
  return keys;
}

Keys shuffled(Keys keys) {
  std::shuffle(keys.begin(), keys.end(), std::mt19937_64(1));
  return keys;
}

const std::string kValue(100, 'v');

// Reads on one thread, which see what is committed when it begins. They return how many bytes of values there
// were.
class Reader {
 public:
  virtual ~Reader() = default;
  virtual size_t read(const Keys& keys) = 0;
  virtual size_t scan() = 0;
};

class Store {
 public:
  virtual ~Store() = default;
  virtual void insert(const Keys& keys) = 0;       // in one transaction
  virtual void insert_each(const Keys& keys) = 0;  // in a transaction of its own
  virtual std::unique_ptr<Reader> reader() = 0;
};

class VorlaneReader : public Reader {
 public:
  explicit VorlaneReader(std::unique_ptr<ReadTxn> txn) : txn_(std::move(txn)), tree_(*txn_->find_tree("t")) {}

  size_t read(const Keys& keys) override {
    std::string value;
    size_t bytes = 0;
    for (const auto& key : keys) {
      txn_->get(tree_, view(key), value);
      bytes += value.size();
    }
    return bytes;
  }

  size_t scan() override {
    Cursor cursor(*txn_, tree_.root);
    size_t bytes = 0;
    for (bool more = cursor.seek(""); more; more = cursor.next()) bytes += cursor.value().size();
    return bytes;
  }

 private:
  const std::unique_ptr<ReadTxn> txn_;
  const TreeInfo tree_;
};

class VorlaneStore : public Store {
 public:
  VorlaneStore(const std::string& path, bool sync) {
    const bool is_new = !std::filesystem::exists(path);
    auto io = std::make_unique<FileIo>(LockedFile(File::open(path, O_RDWR | O_CREAT)));
    const StorageOptions options{.cache_size = kCacheBytes / kPageSize,
                                 .sync_mode = sync ? SyncMode::Full : SyncMode::Off};
    manager_ = is_new ? TxnManager::create(std::move(io), {}, options, 1, {})
                      : TxnManager::open(std::move(io), {}, options);
    if (!is_new) return;
    auto txn = manager_->begin_write();
    txn->create_table("t");
    commit(std::move(txn));
  }

  void insert(const Keys& keys) override {
    auto txn = manager_->begin_write();
    OpenTable& table = txn->open_table("t");
    for (const auto& key : keys) txn->insert(table, view(key), kValue);
    commit(std::move(txn));
  }

  void insert_each(const Keys& keys) override {
    for (const auto& key : keys) {
      auto txn = manager_->begin_write();
      txn->insert(txn->open_table("t"), view(key), kValue);
      commit(std::move(txn));
    }
  }

  std::unique_ptr<Reader> reader() override {
    return std::make_unique<VorlaneReader>(manager_->begin_read());
  }

 private:
  std::unique_ptr<TxnManager> manager_;
};

class SqliteReader : public Reader {
 public:
  explicit SqliteReader(std::unique_ptr<SqliteConnection> connection) : connection_(std::move(connection)) {
    connection_->run("BEGIN");
  }

  size_t read(const Keys& keys) override {
    SqliteStatement select(*connection_, "SELECT v FROM t WHERE k = ?");
    size_t bytes = 0;
    for (const auto& key : keys) {
      select.bind(1, view(key));
      if (select.step()) bytes += select.column(0).size();
      select.reset();
    }
    return bytes;
  }

  size_t scan() override {
    SqliteStatement select(*connection_, "SELECT k, v FROM t");
    size_t bytes = 0;
    while (select.step()) bytes += select.column(1).size();
    return bytes;
  }

 private:
  const std::unique_ptr<SqliteConnection> connection_;
};

class SqliteStore : public Store {
 public:
  SqliteStore(const SqliteLibrary& library, const std::string& path, bool sync)
      : library_(library), path_(path), sync_(sync), connection_(connect()) {
    connection_->run("CREATE TABLE IF NOT EXISTS t (k BLOB PRIMARY KEY, v BLOB NOT NULL) WITHOUT ROWID");
  }

  void insert(const Keys& keys) override {
    connection_->run("BEGIN");
    insert_each(keys);
    connection_->run("COMMIT");
  }

  void insert_each(const Keys& keys) override {
    SqliteStatement insert(*connection_, "INSERT INTO t VALUES (?, ?)");
    insert.bind(2, kValue);
    for (const auto& key : keys) {
      insert.bind(1, view(key));
      insert.step();
      insert.reset();
    }
  }

  std::unique_ptr<Reader> reader() override { return std::make_unique<SqliteReader>(connect()); }

 private:
  std::unique_ptr<SqliteConnection> connect() const {
    auto connection = std::make_unique<SqliteConnection>(library_, path_);
    if (&library_ == &SqliteLibrary::encrypted())
      connection->run("PRAGMA key = \"x'" + std::string(64, '1') + "'\"");
    connection->run("PRAGMA cache_size = -" + std::to_string(kCacheBytes / 1024));
    connection->run(sync_ ? "PRAGMA synchronous = FULL" : "PRAGMA synchronous = OFF");
    return connection;
  }

  const SqliteLibrary& library_;
  const std::string path_;
  const bool sync_;
  const std::unique_ptr<SqliteConnection> connection_;
};

struct Engine {
  const char* name;
  std::function<std::unique_ptr<Store>(const std::string& path, bool sync)> open;
};

const Engine kEngines[] = {
    {"vorlane", [](auto& path, bool sync) { return std::make_unique<VorlaneStore>(path, sync); }},
    {"sqlite",
     [](auto& path, bool sync) { return std::make_unique<SqliteStore>(SqliteLibrary::plain(), path, sync); }},
    {"sqlcipher",
     [](auto& path, bool sync) {
       return std::make_unique<SqliteStore>(SqliteLibrary::encrypted(), path, sync);
     }},
};

// The databases of one run.
class Folder {
 public:
  Folder() {
    std::string name = std::filesystem::temp_directory_path() / "vorlane-bench-XXXXXX";
    path_ = mkdtemp(name.data());
  }
  ~Folder() { std::filesystem::remove_all(path_); }

  std::string new_file() { return path_ / std::to_string(++files_); }

  // A database of the engine that has every even key.
  const std::string& filled_file(const Engine& engine) {
    std::string& file = filled_[engine.name];
    if (file.empty()) {
      file = new_file();
      engine.open(file, false)->insert(make_keys(kRows));
    }
    return file;
  }

 private:
  std::filesystem::path path_;
  int files_ = 0;
  std::map<std::string, std::string> filled_;
};

Folder folder;

void insert(benchmark::State& state, const Engine& engine, const Keys& keys) {
  const std::string file = folder.new_file();
  const auto store = engine.open(file, true);
  for (auto _ : state) store->insert(keys);
  state.SetItemsProcessed(keys.size());
  std::filesystem::remove(file);
}

void insert_each(benchmark::State& state, const Engine& engine, const std::string& file, const Keys& keys) {
  const auto store = engine.open(file, false);
  for (auto _ : state) store->insert_each(keys);
  state.SetItemsProcessed(keys.size());
}

void read_warm(benchmark::State& state, const Engine& engine) {
  const auto store = engine.open(folder.filled_file(engine), false);
  const auto reader = store->reader();
  const Keys keys = shuffled(make_keys(kRows));
  reader->read(keys);
  for (auto _ : state) benchmark::DoNotOptimize(reader->read(keys));
  state.SetItemsProcessed(state.iterations() * keys.size());
}

void scan_warm(benchmark::State& state, const Engine& engine) {
  const auto store = engine.open(folder.filled_file(engine), false);
  const auto reader = store->reader();
  reader->scan();
  for (auto _ : state) benchmark::DoNotOptimize(reader->scan());
  state.SetItemsProcessed(state.iterations() * kRows);
}

// The operating system has the file in memory, the engine has nothing.
void scan_cold(benchmark::State& state, const Engine& engine) {
  const auto store = engine.open(folder.filled_file(engine), false);
  for (auto _ : state) benchmark::DoNotOptimize(store->reader()->scan());
  state.SetItemsProcessed(kRows);
}

void read_at_once(benchmark::State& state, const Engine& engine) {
  const auto store = engine.open(folder.filled_file(engine), false);
  Keys keys = shuffled(make_keys(kRows));
  keys.resize(kRows / 8);
  std::vector<std::unique_ptr<Reader>> readers(8);
  const auto run = [&] {
    std::vector<std::thread> threads;
    for (auto& reader : readers) threads.emplace_back([&] { reader->read(keys); });
    for (std::thread& thread : threads) thread.join();
  };
  for (auto& reader : readers) reader = store->reader();
  run();
  for (auto _ : state) run();
  state.SetItemsProcessed(state.iterations() * readers.size() * keys.size());
}

const bool registered = [] {
  const auto add = [](const std::string& name, auto run) {
    for (const Engine& engine : kEngines)
      benchmark::RegisterBenchmark((name + "/" + engine.name).c_str(),
                                   [run, &engine](benchmark::State& state) { run(state, engine); })
          ->Iterations(1)
          ->UseRealTime()
          ->Unit(benchmark::kMillisecond);
  };
  add("insert_ascending", [](auto& state, const Engine& engine) { insert(state, engine, make_keys(kRows)); });
  add("insert_random",
      [](auto& state, const Engine& engine) { insert(state, engine, shuffled(make_keys(kRows))); });
  add("read_warm", read_warm);
  add("read_by_8_threads", read_at_once);
  add("scan_warm", scan_warm);
  add("scan_cold", scan_cold);
  add("10000_transactions", [](auto& state, const Engine& engine) {
    insert_each(state, engine, folder.new_file(), make_keys(10'000));
  });
  add("10000_transactions_in_a_large_table", [](auto& state, const Engine& engine) {
    insert_each(state, engine, folder.filled_file(engine), shuffled(make_keys(10'000, true)));
  });
  return true;
}();

}  // namespace
}  // namespace vorlane
