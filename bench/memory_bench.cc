// Reading and writing memories, the latter beside SQLite with the same rows and B-tree indexes. Neither
// flushes its commits; the keys of sealed atoms are flushed all the same.

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "../tests/support/temporary_folder.h"
#include "base/clock.h"
#include "core/builder.h"
#include "json/write.h"
#include "mem/edges/fetch_edges.h"
#include "mem/edges/link.h"
#include "mem/mocks.h"
#include "mem/open.h"
#include "mem/read/fetch.h"
#include "mem/region/create.h"
#include "mem/region/region_write.h"
#include "mem/write/remember.h"
#include "mem/write/remember_keyed.h"
#include "mem/write/update_payload.h"
#include "sql/program/kept_result.h"
#include "sqlite.h"

namespace vorlane {
namespace {

constexpr size_t kDim = 768;
constexpr int64_t kAtoms = 100'000;  // in each region of the large database
constexpr int64_t kScattered = 7919;

std::vector<NewAtom> make_atoms(int64_t count) {
  std::vector<NewAtom> atoms;
  for (int64_t i = 0; i < count; ++i)
    atoms.push_back(
        {.kind = "fact",
         .text = fmt::format("the customer with the number {} prefers to be called in the morning", i),
         .payload = JsonObject{{"customer", i}},
         .embedding = Embedding(kDim, static_cast<float>(i + 1))});
  return atoms;
}

// A database with the regions "plain" and "sealed".
struct Memories {
  Memories() { attach(); }

  void attach() {
    KeptResults::of(*database).switch_off();
    engine = open_memory_engine(database);
    create_region(*engine, "plain", std::make_shared<MockEmbedder>(kDim));
    create_encrypted_region(*engine, "sealed", std::make_shared<MockEmbedder>(kDim));
  }

  const TemporaryFolder folder;
  const DatabaseBuilder builder{.path = folder / "vorlane.db",
                                .passphrase = to_secret("pass"),
                                .region_keys = true,
                                .cache_size = 32'768,
                                .sync_mode = SyncMode::Off,
                                .argon2_profile = Argon2Profile::Iot};
  std::shared_ptr<DatabaseCore> database = builder.create();
  std::shared_ptr<MemoryEngine> engine;
};

void store(benchmark::State& state, const char* region) {
  const Memories memories;
  const std::vector<NewAtom> atoms = make_atoms(state.range(0));
  for (auto _ : state) {
    if (atoms.size() == 1)
      remember(*memories.engine, region, atoms.front());
    else
      remember_batch(*memories.engine, region, atoms);
  }
}

void store_in_sqlite(benchmark::State& state) {
  const TemporaryFolder folder;
  SqliteConnection connection(SqliteLibrary::plain(), folder / "sqlite.db");
  connection.run(
      "PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF; PRAGMA cache_size = -262144;"
      "CREATE TABLE meta (key TEXT PRIMARY KEY, value INTEGER); INSERT INTO meta VALUES ('next_atom_id', 1);"
      "CREATE TABLE atoms (id INTEGER PRIMARY KEY, region_id, kind, embedding, payload, text_content, score, "
      "confidence, access_count, immutable, created_at, accessed_at, expires_at);"
      "CREATE INDEX by_kind ON atoms (region_id, kind); CREATE INDEX by_id ON atoms (region_id, id);"
      "CREATE INDEX by_payload ON atoms (payload)");
  SqliteStatement begin(connection, "BEGIN"), commit(connection, "COMMIT");
  SqliteStatement count(connection, "UPDATE meta SET value = value + $1 WHERE key = 'next_atom_id'");
  SqliteStatement insert(connection,
                         "INSERT INTO atoms VALUES ($1, 1, $2, $3, $4, $5, 0.0, 1.0, 0, 0, $6, $6, NULL)");
  const auto run = [](SqliteStatement& statement) {
    statement.step();
    statement.reset();
  };

  const std::vector<NewAtom> atoms = make_atoms(state.range(0));
  int64_t id = 0;
  for (auto _ : state) {
    run(begin);
    count.bind(1, state.range(0));
    run(count);
    for (const NewAtom& atom : atoms) {
      const std::string payload = render_json_text(atom.payload);
      insert.bind(1, ++id);
      insert.bind(2, atom.kind);
      insert.bind(3, {reinterpret_cast<const char*>(atom.embedding->data()), kDim * sizeof(float)});
      insert.bind(4, payload);
      insert.bind(5, atom.text);
      insert.bind(6, wall_clock_micros());
      run(insert);
    }
    run(commit);
  }
}

void one_atom(benchmark::internal::Benchmark* added) {
  added->Arg(1)->Iterations(2000)->Unit(benchmark::kMicrosecond);
}
void a_batch(benchmark::internal::Benchmark* added) {
  added->Arg(1000)->Iterations(20)->Unit(benchmark::kMicrosecond);
}

BENCHMARK_CAPTURE(store, plain, "plain")->Apply(one_atom);
BENCHMARK_CAPTURE(store, sealed, "sealed")->Apply(one_atom);
BENCHMARK(store_in_sqlite)->Apply(one_atom);
BENCHMARK_CAPTURE(store, plain, "plain")->Apply(a_batch);
BENCHMARK_CAPTURE(store, sealed, "sealed")->Apply(a_batch);
BENCHMARK(store_in_sqlite)->Apply(a_batch);

// The atoms of "plain" come first, and each of them has two edges.
Memories& large() {
  static Memories memories;
  [[maybe_unused]] static const bool filled = [] {
    const std::vector<NewAtom> atoms = make_atoms(1000);
    for (const char* region : {"plain", "sealed"})
      for (int64_t count = 0; count < kAtoms; count += std::ssize(atoms))
        remember_batch(*memories.engine, region, atoms);
    write_region(*memories.database, *resolve_region(*memories.engine, "plain"), [](RegionWrite& write) {
      for (int64_t id = 1; id <= kAtoms; ++id) {
        link_upsert_edge(write, {id, id % kAtoms + 1, EdgeKind::Precedes});
        link_upsert_edge(write, {id, id * kScattered % kAtoms + 1, EdgeKind::Causes});
      }
    });
    return true;
  }();
  return memories;
}

// Each run gets another atom of "plain".
void in_large(benchmark::State& state, void (*run)(MemoryEngine&, int64_t)) {
  MemoryEngine& engine = *large().engine;
  int64_t id = 1;
  for (auto _ : state) run(engine, id = (id + kScattered) % (kAtoms - 1) + 1);
}

void page_of_1024_edges(MemoryEngine& engine, int64_t id) {
  edge_page(engine, "plain", {.after = EdgeCursor{id, 0, EdgeKind::Causes}, .limit = 1024});
}
void edges_from_atom(MemoryEngine& engine, int64_t id) {
  fetch_edges(engine, "plain", {.src = std::vector{id}});
}
void edges_to_atom(MemoryEngine& engine, int64_t id) {
  fetch_edges(engine, "plain", {.dst = std::vector{id}});
}
void provenance_of_ten(MemoryEngine& engine, int64_t id) {
  std::vector<int64_t> ids;
  while (ids.size() < 10) ids.push_back(id = id * kScattered % kAtoms);
  provenance_edges(engine, "plain", ids);
}
void link_without_cycle(MemoryEngine& engine, int64_t id) {
  link(engine, "plain", {id, id + 1, EdgeKind::DependsOn});
}
void new_payload(MemoryEngine& engine, int64_t id) {
  update_atom_payload(engine, "plain", id, wall_clock_micros());
}
void replace_under_key(MemoryEngine& engine, int64_t id) {
  remember_replacing_keyed(engine, "plain", {.kind = "fact", .payload = id}, "key");
}

const bool added = [] {
  const std::pair<const char*, void (*)(MemoryEngine&, int64_t)> operations[] = {
      {"page of 1024 edges", page_of_1024_edges},
      {"edges from an atom", edges_from_atom},
      {"edges to an atom", edges_to_atom},
      {"provenance of ten", provenance_of_ten},
      {"link", link_without_cycle},
      {"update payload", new_payload},
      {"replace", replace_under_key},
  };
  for (const auto& [name, run] : operations)
    benchmark::RegisterBenchmark(name, in_large, run)->Iterations(200)->Unit(benchmark::kMicrosecond);
  return true;
}();

// Each run gets another atom of the region, whose first one has that id.
using Read = void (*)(MemoryEngine&, const char* region, int64_t id);
void read_in_large(benchmark::State& state, Read read, const char* region, int64_t first_id) {
  MemoryEngine& engine = *large().engine;
  int64_t offset = 0;
  for (auto _ : state) read(engine, region, first_id + (offset = (offset + kScattered) % kAtoms));
}
void page_of_100(MemoryEngine& engine, const char* region, int64_t id) {
  fetch(engine, region, {.after_id = id});
}
void page_of_100_of_a_kind(MemoryEngine& engine, const char* region, int64_t id) {
  fetch(engine, region, {.kind = "fact", .after_id = id});
}
void newest_ten(MemoryEngine& engine, const char* region, int64_t) {
  fetch(engine, region, {.limit = 10, .newest = true});
}
void last_of_a_kind(MemoryEngine& engine, const char* region, int64_t) { fetch_last(engine, region, "fact"); }
void last_of_no_kind(MemoryEngine& engine, const char* region, int64_t) {
  fetch_last(engine, region, "none");
}
void one_by_id(MemoryEngine& engine, const char* region, int64_t id) { fetch_one(engine, region, id); }

const bool reads_added = [] {
  const std::pair<std::string, Read> reads[] = {
      {"page of 100", page_of_100},
      {"page of 100 of a kind", page_of_100_of_a_kind},
      {"newest ten", newest_ten},
      {"last of a kind", last_of_a_kind},
      {"last of a kind without atoms", last_of_no_kind},
      {"one by id", one_by_id},
  };
  for (const auto& [name, read] : reads)
    for (const auto& [region, first_id] :
         {std::pair<const char*, int64_t>("plain", 1), {"sealed", kAtoms + 1}})
      benchmark::RegisterBenchmark(("fetch/" + name + "/" + region).c_str(), read_in_large, read, region,
                                   first_id)
          ->Iterations(200)
          ->Unit(benchmark::kMicrosecond);
  return true;
}();

// Within a transaction, without its commit.
void delete_one_atom(benchmark::State& state) {
  write_region(*large().database, *resolve_region(*large().engine, "plain"), [&](RegionWrite& write) {
    int64_t id = 0;
    for (auto _ : state) {
      id = (id + kScattered) % kAtoms;
      delete_atoms(write.connection(), write.region().atoms(), {&id, 1});
    }
  });
}
BENCHMARK(delete_one_atom)->Iterations(200)->Unit(benchmark::kMicrosecond);

// With an empty page cache; the derivation of the key does not count.
void open_engine(benchmark::State& state) {
  Memories& memories = large();
  for (auto _ : state) {
    state.PauseTiming();
    memories.engine.reset();
    memories.database.reset();
    memories.database = memories.builder.open();
    state.ResumeTiming();
    memories.attach();
  }
}
BENCHMARK(open_engine)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
