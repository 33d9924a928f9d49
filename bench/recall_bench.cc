// Recall of ten hits by text and vector, among atoms of 768 dimensions, 40 words and 100 bytes of payload, of
// which every twentieth is superseded. Beside it stand its two largest steps as others take them: faiss,
// where it is installed, finds 4,096 neighbours, and SQLite reads as many rows.
//
// A region has 100,000 atoms, or as many as RECALL_BENCH_ATOMS says.

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#ifdef VORLANE_BENCH_FAISS
#include <faiss/IndexFlat.h>
#endif

#include <cstdlib>
#include <random>

#include "../tests/support/temporary_folder.h"
#include "base/clock.h"
#include "core/builder.h"
#include "json/write.h"
#include "mem/edges/link.h"
#include "mem/erase/forget.h"
#include "mem/mocks.h"
#include "mem/open.h"
#include "mem/recall/recall.h"
#include "mem/region/create.h"
#include "mem/region/region_write.h"
#include "mem/write/remember.h"
#include "mem/write/update_payload.h"
#include "sqlite.h"

namespace vorlane {
namespace {

constexpr size_t kDim = 768;
constexpr int64_t kPool = 4096;

const int64_t atom_count = [] {
  const char* const wanted = std::getenv("RECALL_BENCH_ATOMS");
  return wanted != nullptr ? std::atoll(wanted) : 100'000;
}();

std::mt19937_64 dice(18);

Embedding some_vector() {
  Embedding vector(kDim);
  for (float& value : vector) value = std::uniform_real_distribution<float>(-1, 1)(dice);
  return vector;
}

// Of 5,000 words, in sentences of ten.
std::string some_text(int words) {
  std::string text;
  while (words-- > 0) {
    std::minstd_rand letters(1 + dice() % 5000);
    for (auto length = 2 + letters() % 8; length > 0; --length)
      text += static_cast<char>('a' + letters() % 26);
    text += words % 10 == 0 ? ". " : " ";
  }
  return text;
}

NewAtom some_atom() {
  return {.kind = "fact",
          .text = some_text(40),
          .payload = JsonObject{{"customer", dice() % 100}, {"source", std::string(72, 's')}},
          .embedding = some_vector()};
}

RecallQuery some_query() { return {.text = some_text(6), .embedding = some_vector()}; }

// A database with the region "atoms", and with an empty one of the same kind, "other".
struct Memories {
  explicit Memories(decltype(create_region) create) {
    for (const char* region : {"atoms", "other"})
      create(*engine, region, std::make_shared<MockEmbedder>(kDim));
    std::vector<NewAtom> atoms(1000);
    for (int64_t count = 0; count < atom_count; count += std::ssize(atoms)) {
      std::ranges::generate(atoms, some_atom);
      remember_batch(*engine, "atoms", atoms);
    }
    write_region(*database, *resolve_region(*engine, "atoms"), [](RegionWrite& write) {
      for (int64_t id = 1; id < atom_count; id += 20)
        link_upsert_edge(write, {id + 1, id, EdgeKind::Supersedes});
    });
  }

  const TemporaryFolder folder;
  const std::shared_ptr<DatabaseCore> database = DatabaseBuilder{.path = folder / "vorlane.db",
                                                                 .passphrase = to_secret("pass"),
                                                                 .region_keys = true,
                                                                 .sync_mode = SyncMode::Off,
                                                                 .argon2_profile = Argon2Profile::Iot}
                                                     .create();
  const std::shared_ptr<MemoryEngine> engine = open_memory_engine(database);
};

MemoryEngine& plain() {
  static const Memories memories(create_region);
  return *memories.engine;
}
MemoryEngine& sealed() {
  static const Memories memories(create_encrypted_region);
  return *memories.engine;
}

// What comes before each recall; its time does not count.
using Preparation = void (*)(MemoryEngine&, RecallQuery&);

int64_t next_victim() {
  static int64_t id = 0;
  return ++id;
}

void nothing(MemoryEngine&, RecallQuery&) {}
void filter_payloads(MemoryEngine&, RecallQuery& query) {
  query.payload_filter = JsonObject{{"customer", 7}};
}
void remember_one(MemoryEngine& engine, RecallQuery&) { remember(engine, "atoms", some_atom()); }
void forget_one(MemoryEngine& engine, RecallQuery&) { forget(engine, "atoms", {{next_victim()}}); }
void update_one(MemoryEngine& engine, RecallQuery&) {
  update_atom_payload(engine, "atoms", next_victim(), wall_clock_micros());
}
void write_elsewhere(MemoryEngine& engine, RecallQuery&) {
  for (int i = 0; i < 50; ++i) remember(engine, "other", some_atom());
}
void close_region(MemoryEngine& engine, RecallQuery&) { resolve_region(engine, "atoms")->ann_slot.take(); }

void recall_in(benchmark::State& state, MemoryEngine& (*memories)(), Preparation prepare) {
  MemoryEngine& engine = memories();
  recall(engine, "atoms", some_query());
  for (auto _ : state) {
    state.PauseTiming();
    RecallQuery query = some_query();
    prepare(engine, query);
    state.ResumeTiming();
    recall(engine, "atoms", query);
  }
}

void twenty_times(benchmark::internal::Benchmark* added) {
  added->Iterations(20)->UseRealTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(recall_in, plain, plain, nothing)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, plain_with_filter, plain, filter_payloads)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, plain_after_remember, plain, remember_one)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, plain_after_update, plain, update_one)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, sealed, sealed, nothing)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, sealed_with_filter, sealed, filter_payloads)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, sealed_after_remember, sealed, remember_one)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, sealed_after_forget, sealed, forget_one)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, sealed_after_update, sealed, update_one)->Apply(twenty_times);
BENCHMARK_CAPTURE(recall_in, sealed_after_writes_elsewhere, sealed, write_elsewhere)->Apply(twenty_times);

void twice(benchmark::internal::Benchmark* added) {
  added->Iterations(2)->UseRealTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(recall_in, plain_for_the_first_time, plain, close_region)->Apply(twice);
BENCHMARK_CAPTURE(recall_in, sealed_for_the_first_time, sealed, close_region)->Apply(twice);

#ifdef VORLANE_BENCH_FAISS
void flat_search_in_faiss(benchmark::State& state) {
  faiss::IndexFlatIP index(kDim);
  while (index.ntotal < atom_count) index.add(1, some_vector().data());
  std::vector<float> distances(kPool);
  std::vector<int64_t> ids(kPool);
  for (auto _ : state) index.search(1, some_vector().data(), kPool, distances.data(), ids.data());
}
BENCHMARK(flat_search_in_faiss)->Apply(twenty_times);
#endif

void read_rows_in_sqlite(benchmark::State& state) {
  const TemporaryFolder folder;
  SqliteConnection connection(SqliteLibrary::plain(), folder / "sqlite.db");
  connection.run(
      "PRAGMA synchronous = OFF; CREATE TABLE atoms (id INTEGER PRIMARY KEY, kind, embedding, payload, "
      "text_content);"
      "BEGIN");
  SqliteStatement insert(connection, "INSERT INTO atoms VALUES (NULL, 'fact', $1, $2, $3)");
  for (int64_t count = 0; count < atom_count; ++count) {
    const NewAtom atom = some_atom();
    const std::string payload = render_json_text(atom.payload);
    insert.bind(1, {reinterpret_cast<const char*>(atom.embedding->data()), kDim * sizeof(float)});
    insert.bind(2, payload);
    insert.bind(3, atom.text);
    insert.step();
    insert.reset();
  }
  connection.run("COMMIT; BEGIN");

  SqliteStatement select(connection, "SELECT kind, payload, text_content FROM atoms WHERE id = $1");
  for (auto _ : state) {
    for (int64_t count = 0; count < kPool; ++count) {
      select.bind(1, static_cast<int64_t>(1 + dice() % atom_count));
      select.step();
      for (int column = 0; column < select.columns(); ++column)
        benchmark::DoNotOptimize(select.column(column));
      select.reset();
    }
  }
}
BENCHMARK(read_rows_in_sqlite)->Apply(twenty_times);

}  // namespace
}  // namespace vorlane
