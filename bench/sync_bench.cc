#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <future>

#include "core/builder.h"
#include "sync/initiator.h"
#include "sync/noise_transport.h"
#include "sync/responder.h"
#include "txn/tree/cursor.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

constexpr uint64_t kRows = 700'000;  // 45 MB in a patch

// A database that ends with its folder.
class BenchDatabase {
 public:
  BenchDatabase() {
    std::string folder = std::filesystem::temp_directory_path() / "vorlane-bench-XXXXXX";
    folder_ = mkdtemp(folder.data());
    database_ = DatabaseBuilder{.path = folder_ / "data.db",
                                .passphrase = to_secret("passphrase"),
                                .argon2_profile = Argon2Profile::Iot}
                    .create();
  }
  ~BenchDatabase() {
    database_.reset();
    std::filesystem::remove_all(folder_);
  }

  DatabaseCore& operator*() const { return *database_; }

 private:
  std::filesystem::path folder_;
  std::shared_ptr<DatabaseCore> database_;
};

DatabaseCore& source() {
  static const BenchDatabase database;
  if ((*database).named_table_names().empty()) {
    auto txn = (*database).begin_write();
    OpenTable& table = txn->create_table("t");
    for (uint64_t row = 0; row < kRows; ++row) {
      std::string key;
      append_be<uint64_t>(key, row);
      txn->insert(table, key, std::string(49, static_cast<char>('a' + row % 26)));
    }
    commit(std::move(txn));
  }
  return *database;
}

void copy_without_network(DatabaseCore& from, DatabaseCore& to) {
  const auto reading = from.begin_read();
  auto writing = to.begin_write();
  OpenTable& table = writing->create_table("t");
  Cursor cursor(*reading, reading->open_tree("t").root);
  for (bool more = cursor.seek(""); more; more = cursor.next())
    writing->insert(table, cursor.key(), cursor.value());
  commit(std::move(writing));
}

void sync_over_loopback(DatabaseCore& from, DatabaseCore& to) {
  Listener listener("127.0.0.1:0", nullptr);
  Socket socket = Socket::connect(listener.address(), nullptr);
  auto served = std::async(std::launch::async, [&] {
    NoiseTransport peer = noise_accept(listener.accept().socket, Key32());
    serve_sync_session(peer, to);
  });
  NoiseTransport peer = noise_connect(std::move(socket), Key32());
  run_initiator_session(peer, from, 1);
  served.get();
}

void fill_empty_database(benchmark::State& state, void (*transfer)(DatabaseCore& from, DatabaseCore& to)) {
  DatabaseCore& from = source();
  for (auto _ : state) {
    const BenchDatabase target;
    const auto start = std::chrono::steady_clock::now();
    transfer(from, *target);
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
}
BENCHMARK_CAPTURE(fill_empty_database, without_network, copy_without_network)
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(fill_empty_database, over_loopback, sync_over_loopback)
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
