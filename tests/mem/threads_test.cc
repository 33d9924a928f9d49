#include <chrono>
#include <thread>

#include "mem/edges/link.h"
#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/recall/recall.h"
#include "mem/reembed/reembed.h"
#include "mem/region/drop.h"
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

// Callbacks that take as long as a small model does.
constexpr std::chrono::milliseconds kModelTime(5);

class SlowEmbedder final : public Embedder {
 public:
  explicit SlowEmbedder(size_t dim) : mock_(dim) {}

  size_t dim() const override { return mock_.dim(); }
  EmbeddingMetric metric() const override { return mock_.metric(); }
  std::string model_id() const override { return mock_.model_id(); }
  std::vector<Embedding> embed(std::span<const std::string_view> texts,
                               const std::shared_ptr<CancelFlag>& cancel) override {
    std::this_thread::sleep_for(kModelTime);
    return mock_.embed(texts, cancel);
  }

 private:
  MockEmbedder mock_;
};

class SlowReranker final : public Reranker {
 public:
  std::string model_id() const override { return "slow"; }
  std::vector<float> rerank(std::string_view, std::span<const std::string_view> passages,
                            const std::shared_ptr<CancelFlag>&) override {
    std::this_thread::sleep_for(kModelTime);
    return std::vector<float>(passages.size());
  }
};

class CallbackTest : public BothKindsTest {
 protected:
  // Threads that do nothing but recall. When the region is dropped or given another model they may fail.
  std::vector<std::jthread> recall_all_the_time() {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i)
      threads.emplace_back([this](const std::stop_token& stop) {
        while (!stop.stop_requested()) failure_of([&] { recall(engine(), "notes", {.text = "n"}); });
      });
    return threads;
  }
};
INSTANTIATE_TEST_SUITE_P(, CallbackTest, testing::Bool(), kind_of_region);

TEST_P(CallbackTest, ErasingWaitsForRerankers) {
  create("notes", encrypted());
  const std::vector<int64_t> ids = remember_batch(engine(), "notes", std::vector(40, note("n")));
  engine().set_reranking({.reranker = std::make_shared<SlowReranker>()});
  const auto readers = recall_all_the_time();
  for (const int64_t id : ids) {
    EXPECT_EQ(failure_of([&] { forget(engine(), "notes", {&id, 1}); }), "");
    EXPECT_EQ(failure_of([&] { remember_replacing_keyed(engine(), "notes", note(std::to_string(id)), "k"); }),
              "");
  }
}

TEST_P(CallbackTest, DroppingAndReembeddingWaitForEmbedders) {
  const std::shared_ptr<Embedder> large = std::make_shared<SlowEmbedder>(8),
                                  small = std::make_shared<SlowEmbedder>(4);
  embedder_ = large;
  const auto readers = recall_all_the_time();
  for (int i = 0; i < 10; ++i) {
    create("notes", encrypted());
    remember(engine(), "notes", note("n"));
    for (const auto& embedder : {small, large})
      EXPECT_EQ(failure_of([&] { reembed_region(engine(), "notes", embedder); }), "");
    EXPECT_EQ(failure_of([&] { drop_region(engine(), "notes"); }), "");
  }
}

TEST_F(MemoryTest, ErasingWaitsForOtherThreadsOnlyAndNotForLong) {
  create("notes", true);
  const int64_t id = remember(engine(), "notes", note("n"));
  const auto refused_after = [&] {
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(failure_of([&] { forget(engine(), "notes", {&id, 1}); }),
              "memory atom 1 is in use by an external callback");
    return std::chrono::steady_clock::now() - begin;
  };
  const AtomsInUseGuard in_use = database_->keys().mark_atoms_in_use({id});
  EXPECT_LT(refused_after(), std::chrono::milliseconds(500));
  std::jthread([&] { EXPECT_GT(refused_after(), std::chrono::milliseconds(900)); });
}

}  // namespace
}  // namespace vorlane
