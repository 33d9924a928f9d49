#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>

#include "core/atom_store.h"

namespace vorlane {
namespace {

// Opening checks every record: the goal is 100,000 keys in less than 100 ms.
void open_atom_store(benchmark::State& state) {
  std::string folder = std::filesystem::temp_directory_path() / "vorlane-bench-XXXXXX";
  const SlotFileIdentity identity{std::string(mkdtemp(folder.data())) + "/store", 7, HmacSha256(Key32())};
  std::vector<NewKey> keys(static_cast<size_t>(state.range(0)));
  for (size_t i = 0; i < keys.size(); ++i) keys[i].owner_id = static_cast<int64_t>(i);
  AtomKeyStore::open_or_create(identity).reserve(keys);
  for (auto _ : state) benchmark::DoNotOptimize(AtomKeyStore::open(identity));
  state.SetItemsProcessed(state.iterations() * state.range(0));
  std::filesystem::remove_all(folder);
}
BENCHMARK(open_atom_store)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
