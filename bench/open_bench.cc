#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "core/builder.h"
#include "core/database_files.h"

namespace vorlane {
namespace {

// A database in a folder of its own.
class BenchDatabase {
 public:
  BenchDatabase() {
    std::string folder = std::filesystem::temp_directory_path() / "vorlane-bench-XXXXXX";
    folder_ = mkdtemp(folder.data());
    builder_.path = folder_ / "data.db";
    builder_.passphrase = to_secret("passphrase");
    builder_.create();
  }
  ~BenchDatabase() { std::filesystem::remove_all(folder_); }

  void open() const { builder_.open(); }

  void derive_key() const {
    std::string bytes(KeyFile::kSize, '\0');
    std::ifstream(key_file_path(builder_.path), std::ios::binary).read(bytes.data(), KeyFile::kSize);
    const KeyFile file = KeyFile::decode(bytes);
    benchmark::DoNotOptimize(derive_kek(file.kdf, view(*builder_.passphrase), file.salt));
  }

 private:
  std::filesystem::path folder_;
  DatabaseBuilder builder_{.argon2_profile = Argon2Profile::Iot};
};

// What of an opening goes to the passphrase.
void derive_key(benchmark::State& state) {
  const BenchDatabase database;
  for (auto _ : state) database.derive_key();
}
BENCHMARK(derive_key)->Unit(benchmark::kMillisecond);

void open_and_close_database(benchmark::State& state) {
  const BenchDatabase database;
  for (auto _ : state) database.open();
}
BENCHMARK(open_and_close_database)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
