#include <chrono>
#include <thread>

#include "mem/edges/link.h"
#include "mem/notes_test.h"
#include "mem/write/remember_keyed.h"
#include "mem/write/update_payload.h"

namespace vorlane {
namespace {

constexpr const char* kRegions[] = {"plain", "sealed"};

// Every kind of write once. Adds the new ids; those that replacing gives may be gone at any time.
void write_round(MemoryEngine& engine, const char* region, std::vector<int64_t>& ids) {
  const int64_t first = remember(engine, region, note("one"));
  const std::string unique = std::to_string(first);
  const std::vector<int64_t> batch = remember_batch(engine, region, std::vector(5, note("many")));
  link(engine, region, {first, batch.front(), EdgeKind::DependsOn});
  EXPECT_TRUE(update_atom_payload(engine, region, first, 1));
  ids.push_back(first);
  ids.insert(ids.end(), batch.begin(), batch.end());
  ids.push_back(remember_if_absent_keyed_batch(engine, region, std::vector<KeyedAtom>{{note("own"), unique}})
                    .front()
                    .id);
  ids.push_back(remember_replacing_keyed(engine, region, note(unique), "shared").id);
}

TEST_F(MemoryTest, WritersWaitForEachOtherAndForABackup) {
  constexpr size_t kWriters = 8;
  create(kRegions[0], false);
  create(kRegions[1], true);

  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  std::vector<std::jthread> threads;
  const auto repeat = [&](std::function<void(size_t)> work) {
    threads.emplace_back([=] {
      size_t round = 0;
      do ASSERT_EQ(failure_of([&] { work(round++); }), "");
      while (round < 2 || std::chrono::steady_clock::now() < end);
    });
  };
  std::vector<int64_t> ids_of[kWriters];
  for (size_t i = 0; i < kWriters; ++i)
    repeat([&, i](size_t round) { write_round(engine(), kRegions[(i + round) % 2], ids_of[i]); });
  repeat([&](size_t round) { fetch_edges(engine(), kRegions[round % 2], {.limit = 10}); });
  repeat([&](size_t round) {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    database_->backup(folder_ / fmt::format("backup{}.db", round));
  });
  threads.clear();

  std::vector<int64_t> ids;
  for (const auto& own : ids_of) ids.insert(ids.end(), own.begin(), own.end());
  std::ranges::sort(ids);
  EXPECT_EQ(std::ranges::adjacent_find(ids), ids.end());

  // Seven atoms of each round stay, and in each region one under the shared key.
  const auto plain = atoms_in_rows(*database_, *resolve_region(engine(), kRegions[0]));
  const auto sealed = atoms_in_rows(*database_, *resolve_region(engine(), kRegions[1]));
  EXPECT_EQ(plain.size() + sealed.size(), ids.size() / 8 * 7 + 2);
  EXPECT_TRUE(std::ranges::equal(key_owners(*database_), sealed, {}, {}, &AtomInRow::id));
}

}  // namespace
}  // namespace vorlane
