#include <chrono>
#include <future>

#include "mem/erase/forget.h"
#include "mem/frame_test.h"
#include "mem/read_limits.h"
#include "mem/region/atom_history.h"
#include "mem/region/attach.h"
#include "mem/region/drop.h"
#include "mem/region/region_read.h"
#include "mem/region/stored_region.h"

namespace vorlane {
namespace {

using namespace std::chrono_literals;

class NamedEmbedder : public Embedder {
 public:
  NamedEmbedder(std::string id, size_t dim, EmbeddingMetric metric)
      : id_(std::move(id)), mock_(dim, metric) {}

  size_t dim() const override { return mock_.dim(); }
  EmbeddingMetric metric() const override { return mock_.metric(); }
  std::string model_id() const override { return id_; }
  std::vector<Embedding> embed(std::span<const std::string_view> texts,
                               const std::shared_ptr<CancelFlag>& cancel) override {
    return mock_.embed(texts, cancel);
  }

 private:
  const std::string id_;
  MockEmbedder mock_;
};

std::shared_ptr<Embedder> named(std::string id, size_t dim = 8,
                                EmbeddingMetric metric = EmbeddingMetric::Cosine) {
  return std::make_shared<NamedEmbedder>(std::move(id), dim, metric);
}

class RegionTest : public FrameTest, public testing::WithParamInterface<bool> {
 protected:
  static bool encrypted() { return GetParam(); }
  static std::string filled() { return encrypted() ? kFilledEncrypted : kFilledPlaintext; }

  std::string read_failure(const Region& region) const {
    return failure_of([&] { RegionRead(*database_, region); });
  }
};
INSTANTIATE_TEST_SUITE_P(, RegionTest, testing::Bool(), kind_of_region);

const std::string kNotFound = "region 'notes' not found (call create_region first)";

TEST_P(RegionTest, IsCreatedOnceAndAttachedAfterwards) {
  const RegionHandle first = create("Notes", encrypted());
  EXPECT_EQ(create("NOTES", encrypted()), first);
  EXPECT_EQ(failure_of([&] { create("notes", !encrypted()); }),
            fmt::format("region 'notes' already attached with encrypted={}", encrypted()));
  EXPECT_EQ(open_memory_engine(database_), engine_);

  reopen();
  EXPECT_EQ(failure_of([&] { resolve_region(engine(), "Notes"); }),
            "region 'notes' exists but is not attached to an embedder in this engine (call "
            "attach_existing_region first)");
  EXPECT_EQ(failure_of([&] { create("notes", !encrypted()); }),
            fmt::format("region 'notes' exists with encrypted={}, requested encrypted={}", encrypted(),
                        !encrypted()));
  EXPECT_EQ(region_identity(*database_, "Notes")->model, first->model);
  EXPECT_FALSE(region_identity(*database_, "other"));
  EXPECT_EQ(attach_existing_region(engine(), "Notes", named(" mock-fnv1a-bow-v1\n")), first->id);
  if (encrypted()) {
    EXPECT_EQ(stored_region(*database_, "notes")->keys->atom_wrap_key, first->keys->atom_wrap_key);
  }
}

TEST_P(RegionTest, RefusesOtherEmbedders) {
  (encrypted() ? create_encrypted_region : create_region)(engine(), "notes", named("a"));
  const std::pair<std::shared_ptr<Embedder>, std::string> cases[] = {
      {named("a", 0), "embedding dimension must be at least 1, got 0"},
      {named("a", 65536), "embedding dimension must be between 1 and 65535, got 65536"},
      {named(" \n"), "model id must not be empty"},
      {named(" DEFAULT "), "model id 'DEFAULT' is a placeholder; supply the embedder's stable model id"},
      {named("b", 65535, EmbeddingMetric::L2), "region 'notes' exists with dim 8, embedder has dim 65535"},
      {named("b", 8, EmbeddingMetric::Inner), "region 'notes' exists with metric cosine, embedder has inner"},
      {named("b"),
       "region 'notes' exists for model 'a', requested 'b'; if its vectors really came from 'b' and only the "
       "label is wrong, call reclassify_region, and if they came from 'a' and you want 'b', call "
       "reembed_region"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(failure_of([&] { attach_existing_region(engine(), "notes", c.first); }), c.second);
}

TEST_P(RegionTest, FramesReadTheRowAgain) {
  const auto mark = [](std::string_view model, std::string_view dim, std::string_view phase) {
    return fmt::format(
        R"(metadata = '{{"reembed_to_model":"{}","reembed_to_dim":{},"reembed_to_metric":"cosine",)"
        R"("reembed_done_through":0,"reembed_phase":"{}"}}')",
        model, dim, phase);
  };
  const std::string bad_mark = "memory region 1 has an incomplete or invalid re-embed mark ";
  const std::pair<std::string, std::string> cases[] = {
      {R"(metadata = '{"other":1}')", ""},
      {"metadata = '[]'", "memory region metadata must be a JSON object"},
      {R"(metadata = '{"reembed_phase":"vectors"}')", bad_mark + "(reembed_to_model)"},
      {mark("b", "65536", "vectors"), bad_mark + "(reembed_to_dim)"},
      {mark("b", "8", "Repair"), bad_mark + "(reembed_phase)"},
      {mark("b", "4", "vectors"),
       "region 'notes' stopped during re-embedding to 'b'; resume reembed_region before using it"},
      {mark("b", "8", "repair"),
       "memory region 1 has a repair mark that disagrees with its stored provenance"},
      {"model_id = 'b'",
       "region 'notes' was re-embedded to 'b' (8 dim) while this handle was in use; re-attach it before "
       "reading or writing again"},
      {"embedding_metric = 'Cosine'", "unknown stored metric 'Cosine'"},
      {"encrypted = 2", "stored encrypted must be INTEGER 0 or 1, got Integer(2)"},
      {"name = 'other'", kNotFound},
  };
  const RegionHandle region = create("notes", encrypted());
  for (const auto& [change, failure] : cases) {
    sql(fmt::format(
        "UPDATE memory_regions SET encrypted = {:d}, embedding_metric = 'cosine', model_id = '{}', "
        "metadata = NULL",
        encrypted(), region->model.id));
    sql("UPDATE memory_regions SET " + change);
    EXPECT_EQ(read_failure(*region), failure);
    EXPECT_EQ(failure_of([&] { write_region(*database_, *region, [](RegionWrite&) {}); }), failure);
  }
  EXPECT_EQ(failure_of([&] { resolve_region(engine(), "notes"); }), kNotFound);
}

TEST_P(RegionTest, DropTakesAllOfItsOwnAndNothingElse) {
  create_filled("stays", encrypted());
  const RegionHandle region = create_filled("notes", encrypted());
  const std::string atom = sql("SELECT MAX(id) FROM " + region->atom_table);
  sql(fmt::format(
      "INSERT INTO memory_edges VALUES (1, {0}, 'refines', 1, NULL), ({0}, 1, 'refines', 1, NULL)", atom));
  const std::string before = contents();
  {
    const RegionInUseGuard pin = pin_region(*database_, *region);
    EXPECT_EQ(failure_of([&] { drop_region(engine(), "notes"); }),
              StorageError(StorageError::RegionInUse, 2).what());
  }
  if (encrypted()) {
    const AtomsInUseGuard use = database_->keys().mark_atoms_in_use({std::stoll(atom)});
    EXPECT_EQ(failure_of([&] { drop_region(engine(), "notes"); }),
              "memory atom 5 is in use by an external callback");
  }
  EXPECT_EQ(contents(), before);

  drop_region(engine(), "Notes");
  drop_region(engine(), "Notes");
  EXPECT_EQ(contents(), filled());
  EXPECT_EQ(failure_of([&] { resolve_region(engine(), "notes"); }), kNotFound);
  EXPECT_EQ(create("notes", encrypted())->id, 3);
  EXPECT_EQ(read_failure(*region), kNotFound);
}

TEST_P(RegionTest, AWriteThatFailsLeavesNothing) {
  const RegionHandle region = create_filled("notes", encrypted());
  const auto work = [&](RegionWrite& write) {
    add_atom(write);
    write.end_sealed_segment();
    if (encrypted()) write.erase_after_commit(all_atom_key_refs(write.connection(), region->atoms()));
    throw invalid("no");
  };
  EXPECT_EQ(failure_of([&] { write_region(*database_, *region, work); }), "no");
  EXPECT_EQ(contents(), filled());
}

TEST_P(RegionTest, OnlyWritesWaitForAWriterOfSql) {
  create_filled("notes", encrypted());
  engine_.reset();
  Connection writer(database_);
  writer.execute("BEGIN");
  engine_ = open_memory_engine(database_);
  const RegionHandle region = create("notes", encrypted());
  drop_region(engine(), "other");
  EXPECT_EQ(failure_of([&] { drop_region(engine(), "notes"); }),
            "storage error: a write transaction is already active");

  auto write = std::async(std::launch::async, [&] { write_region(*database_, *region, add_atom); });
  EXPECT_EQ(write.wait_for(20ms), std::future_status::timeout);
  EXPECT_EQ(read_failure(*region), "");
  writer.execute("COMMIT");
  write.get();
}

TEST_P(RegionTest, ThreadsThatCreateItAgree) {
  std::vector<std::future<int64_t>> ids;
  for (int i = 0; i < 4; ++i)
    ids.push_back(std::async(std::launch::async, [&] {
      const RegionHandle region = create("notes", encrypted());
      write_region(*database_, *region, add_atom);
      return region->id;
    }));
  for (auto& id : ids) EXPECT_EQ(id.get(), 1);
}

struct Listener : RegionAnnState {
  void wipe(std::span<const int64_t> ids) override { wiped += fmt::format("[{}] ", fmt::join(ids, ",")); }

  std::string wiped;
};

TEST_P(RegionTest, TellsRecallWhatChanged) {
  const RegionHandle region = create("notes", encrypted()), other = create("other", encrypted());
  const auto table_state = [&] { return RegionRead(*database_, *region).atom_table_state(); };
  const TreeState first = table_state();
  const auto changed_since = [&](TreeState state) {
    const auto changed =
        AtomHistory::of(*database_, region->atom_table).difference(region->id, table_state(), state);
    return changed ? fmt::to_string(fmt::join(*changed, " ")) : "all";
  };
  const auto listener = std::make_shared<Listener>();
  region->ann_slot.keep(listener, 1);

  const KeyRef key = write_region(*database_, *region, add_atom);
  const TreeState second = table_state();
  write_region(*database_, *other, add_atom);
  EXPECT_EQ(changed_since(first), "1");
  EXPECT_EQ(changed_since(second), "");
  write_region(*database_, *region, add_atom);
  forget(engine(), "notes", {{key.owner_id}});
  drop_region(engine(), "other");
  EXPECT_EQ(changed_since(first), "1 3");
  EXPECT_EQ(listener->wiped, encrypted() ? "[1] [2] [3] [1] [1] [2] " : "");

  EXPECT_EQ(failure_of([&] {
              write_region(*database_, *region, [](RegionWrite& write) {
                add_atom(write);
                throw invalid("no");
              });
            }),
            "no");
  write_region(*database_, *region, add_atom);
  EXPECT_EQ(changed_since(second), "1 3 4");
  sql("UPDATE " + region->atom_table + " SET score = 1");
  EXPECT_EQ(changed_since(first), "all");

  drop_region(engine(), "notes");
  EXPECT_EQ(region->ann_slot.peek(), nullptr);
}

TEST_F(FrameTest, ACreationThatFailsLeavesNoKey) {
  sql("CREATE TABLE memory_atoms_d8_cosine_enc (id INTEGER PRIMARY KEY, region_id INTEGER)");
  EXPECT_EQ(failure_of([&] { create("notes", true); }),
            "encrypted atoms table 'memory_atoms_d8_cosine_enc' is missing key_slot/key_gen columns "
            "(pre-per-atom-erasure schema); recreate the database");
  EXPECT_EQ(contents(), "");
  EXPECT_EQ(create("notes", false)->id, 2);
}

TEST_F(FrameTest, ReadLimitsAreOneErrorWhereverTheyAreMet) {
  create(std::string(40, 'n'), false);
  for (const uint64_t frame : {20, 100}) {
    const ReadLimitScope limits(frame);
    EXPECT_TRUE(failure_of([&] {
                  region_identity(*database_, std::string(40, 'n'));
                }).starts_with("memory read limit exceeded: item is "));
  }
  EXPECT_TRUE(region_identity(*database_, std::string(40, 'n')));
}

}  // namespace
}  // namespace vorlane
