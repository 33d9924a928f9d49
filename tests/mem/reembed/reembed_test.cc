#include "mem/reembed/reembed.h"

#include <cmath>
#include <filesystem>
#include <map>

#include "mem/edges/link.h"
#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/read/fetch.h"
#include "mem/recall/recall.h"
#include "mem/region/attach.h"
#include "mem/region/drop.h"
#include "mem/similarity/evolve.h"
#include "mem/write/remember_keyed.h"
#include "support/faults.h"

namespace vorlane {
namespace {

// The model "length", whose vector begins with 1 and the length of the text.
class LengthEmbedder final : public Embedder {
 public:
  LengthEmbedder(size_t dim, EmbeddingMetric metric) : dim_(dim), metric_(metric) {}

  size_t dim() const override { return dim_; }
  EmbeddingMetric metric() const override { return metric_; }
  std::string model_id() const override { return " length "; }
  std::vector<Embedding> embed(std::span<const std::string_view> texts,
                               const std::shared_ptr<CancelFlag>&) override {
    std::vector<Embedding> vectors;
    for (const std::string_view text : texts) vectors.push_back(vector_of(text));
    if (const auto once = at_call[++calls]) once(vectors);
    return vectors;
  }
  Embedding vector_of(std::string_view text) const {
    Embedding vector = {1, static_cast<float>(text.size())};
    vector.resize(dim_);
    return vector;
  }

  int calls = 0;
  std::map<int, std::function<void(std::vector<Embedding>&)>> at_call;

 private:
  const size_t dim_;
  const EmbeddingMetric metric_;
};

// The lengths of the texts make other neighbours than their words do. Atom 5 belongs to "other".
class SimilarityTest : public NotesTest {
 protected:
  SimilarityTest() {
    const auto atom = [](const char* text, float x, float y) {
      return NewAtom{
          .kind = "note", .text = text, .payload = text, .embedding = Embedding{x, y, 0, 0, 0, 0, 0, 0}};
    };
    remember_if_absent_keyed(engine(), "notes", atom("a", 1, 0), "key");
    remember_batch(engine(), "notes",
                   std::vector{atom("bbbbbbbb", 2, 0), atom("cccc", 0, 1), atom("dd", -1, 0)});
    remember(engine(), "other", atom("e", 1, 0));
  }

  std::string metadata() const { return sql("SELECT metadata FROM memory_regions WHERE name = 'notes'"); }
  std::string reembed(const std::shared_ptr<Embedder>& embedder) const {
    ReembedReport report;
    const std::string failure = failure_of([&] { report = reembed_region(engine(), "Notes", embedder); });
    return !failure.empty()
               ? failure
               : fmt::format("{}: {} atoms, {} edges, {} cleared", report.model_id, report.atoms_migrated,
                             report.similarity_edges_rewoven, report.similarity_edges_cleared);
  }

  // All that re-embedding must leave as it is.
  std::string lasting() const {
    return fmt::format(
        "{}; {}; {}; {}", atoms(), text_of(fetch_edges(engine(), "notes", {.kind = EdgeKind::Causes})),
        sql(fmt::format(
            "SELECT id, kind, score, confidence, access_count, immutable, created_at, accessed_at, "
            "expires_at{} FROM {} WHERE region_id = 1 ORDER BY id",
            encrypted() ? ", key_slot, key_gen" : "", notes()->atom_table)),
        sql("SELECT * FROM memory_idempotency"));
  }
  void expect_vectors_of(const LengthEmbedder& embedder) const {
    for (const AtomInRow& atom : atoms_in_rows(*database_, *notes()))
      ASSERT_EQ(atom.vector, embedder.vector_of(atom.text)) << atom.id;
  }

  const std::shared_ptr<LengthEmbedder> length_ = std::make_shared<LengthEmbedder>(2, EmbeddingMetric::L2);
};
INSTANTIATE_TEST_SUITE_P(, SimilarityTest, testing::Bool(), kind_of_region);

TEST_P(SimilarityTest, EvolveReplacesOnlyTheEdgesThatItMade) {
  remember(engine(), "notes", note(""));  // a zero vector, which is near nothing
  const std::tuple<uint64_t, float, const char*> cases[] = {
      {9, 2, "3: 1>2 similar_to, 1>3 similar_to 0.5, 1>4 similar_to 0.33333334"},
      {9, 1, "2: 1>2 similar_to, 1>3 similar_to 0.5"},
      {9, -0.0F, "1: 1>2 similar_to"},
      {1, 2, "1: 1>2 similar_to"},
      {0, 2, "0: "},
      {1, -1, "similarity distance ceiling must be finite and non-negative"},
      {UINT64_MAX, 1, "similarity neighbor count is out of range"},
  };
  const auto evolved = [&](int64_t id, uint64_t neighbors, float max_distance) {
    uint64_t added = 0;
    const std::string failure =
        failure_of([&] { added = evolve(engine(), "notes", id, neighbors, max_distance).links_added; });
    return failure.empty() ? fmt::format("{}: {}", added, edges({.kind = EdgeKind::SimilarTo})) : failure;
  };
  for (const auto& [neighbors, max_distance, expected] : cases)
    EXPECT_EQ(evolved(1, neighbors, max_distance), expected);
  EXPECT_EQ(sql("SELECT src_id, neighbors FROM memory_similarity_policies"), "1|0");

  link(engine(), "notes", {1, 3, EdgeKind::SimilarTo, 7});
  link(engine(), "notes", {4, 2, EdgeKind::Supersedes});
  EXPECT_EQ(evolved(1, 2, 2), "1: 1>3 similar_to 7, 1>4 similar_to 0.33333334");
  EXPECT_EQ(evolved(1, 0, 2), "0: 1>3 similar_to 7");
  EXPECT_EQ(evolved(5, 1, 1), "atom 5 is not live in region 'notes'");
}

TEST_P(SimilarityTest, EvolveWeighsAccessesAgainstAge) {
  sql(fmt::format(
      "UPDATE {} SET access_count = 10, created_at = created_at - INTERVAL '30 days' WHERE id = 3",
      notes()->atom_table));
  const float importance = evolve(engine(), "notes", 3, 1, 1).importance;
  EXPECT_NEAR(importance, 1.699, 0.001);
  EXPECT_EQ(fetch_one(engine(), "notes", 3)->importance, importance);
  EXPECT_EQ(recall(engine(), "notes", {.text = "cccc", .k = 1, .weights = {0, 0, 0, 1}}).at(0).importance,
            importance);
}

TEST_P(SimilarityTest, ReembeddingChangesVectorsAndNeighboursOnly) {
  sql(R"(UPDATE memory_regions SET metadata = '{"owner": "x"}')");
  const std::string before_metadata = metadata();
  link(engine(), "notes", {1, 2, EdgeKind::Causes});
  evolve(engine(), "notes", 1, 1, 5);
  evolve(engine(), "notes", 3, 2, 5);
  expire(3);
  const std::string before = lasting();

  // Within its table, then into another one.
  const auto same_table = std::make_shared<LengthEmbedder>(8, EmbeddingMetric::Cosine);
  EXPECT_EQ(reembed(same_table), "length: 4 atoms, 1 edges, 3 cleared");
  expect_vectors_of(*same_table);
  EXPECT_EQ(reembed(length_), "length: 4 atoms, 1 edges, 0 cleared");
  expect_vectors_of(*length_);
  EXPECT_EQ(reembed(length_), "length: 0 atoms, 0 edges, 0 cleared");

  EXPECT_EQ(lasting(), before);
  EXPECT_EQ(metadata(), before_metadata);
  EXPECT_EQ(edges(), "1>2 causes, 1>4 similar_to 0.5");
  EXPECT_EQ(sql("SELECT src_id FROM memory_similarity_policies"), "1");
  EXPECT_EQ(sql("SELECT id FROM " + resolve_region(engine(), "other")->atom_table), "5");
  EXPECT_EQ(recall(engine(), "notes", {.text = "1234567", .k = 1, .weights = kSemanticWeights}).at(0).id, 2);
}

TEST_P(SimilarityTest, ReembeddingStoresThePlaintextIndexIfThereAreVectors) {
  EXPECT_EQ(reembed_region(engine(), "notes", length_).ann_rebuilt, !encrypted());
  create("empty", encrypted());
  EXPECT_FALSE(reembed_region(engine(), "empty", std::make_shared<MockEmbedder>(3)).ann_rebuilt);

  // With those of another region there are so many that it would get a graph, which takes long.
  remember_batch(engine(), "other", std::vector(20'000, note("n")));
  EXPECT_FALSE(reembed_region(engine(), "notes", embedder_).ann_rebuilt);
}

TEST_P(SimilarityTest, ColumnsThatBothTablesHaveGoAlong) {
  const std::string from = notes()->atom_table;
  embedder_ = length_;
  const std::string to = create("target", encrypted())->atom_table;
  for (const std::string& table : {from, to}) {
    sql(fmt::format("ALTER TABLE {} ADD COLUMN \"my own\" TEXT", table));
    sql(fmt::format("ALTER TABLE {} ADD COLUMN twice INTEGER GENERATED ALWAYS AS (id * 2) VIRTUAL", table));
  }
  sql(fmt::format("UPDATE {} SET \"my own\" = 'x' || id", from));
  EXPECT_EQ(reembed(length_), "length: 4 atoms, 0 edges, 0 cleared");
  EXPECT_EQ(sql(fmt::format("SELECT \"my own\", twice FROM {} ORDER BY id", to)), "x1|2, x2|4, x3|6, x4|8");
}

TEST_P(SimilarityTest, FailureBeforeTheFirstPageLeavesTheRegionUsable) {
  const auto flag = std::make_shared<CancelFlag>();
  const std::pair<std::function<void(std::vector<Embedding>&)>, const char*> cases[] = {
      {[](auto&) { throw EmbedError::backend("down"); }, "embedding backend error: down"},
      {[](auto& vectors) { vectors.pop_back(); }, "embedder returned 3 vectors for 4 atoms"},
      {[](auto& vectors) { vectors[1][0] = NAN; }, "re-embedded"},
      {[&](auto&) { drop_region(engine(), "notes"); }, "memory region 1 is in use by another operation"},
      {[&](auto&) { reembed_region(engine(), "notes", length_); }, "is in use by another operation"},
      {[&](auto&) { forget(engine(), "notes", {{1}}); }, "stopped during re-embedding to 'length'"},
      {[&](auto&) { sql("UPDATE memory_regions SET metadata = NULL"); }, "advanced while its re-embedder"},
      {[&](auto&) { flag->trip(); }, "the operation was cancelled"},
  };
  const std::string before = lasting();
  for (const auto& [trouble, expected] : cases) {
    length_->at_call[length_->calls + 1] = trouble;
    {
      const WorkScope scope(*database_, {.cancel = flag});
      const std::string failure = reembed(length_);
      EXPECT_NE(failure.find(expected), std::string::npos) << failure;
    }
    EXPECT_EQ(lasting(), before);
  }
}

TEST_P(SimilarityTest, AtomWithoutTextNeverLocksItsRegion) {
  remember(engine(), "notes", note(""));
  close();
  const std::string prepared = keep_files("prepared");
  const auto prepare = [&] {
    close();
    set_files(prepared);
    builder_.sync_mode = SyncMode::Full;
    open();
  };
  const auto run = [&] {
    const std::string failure = reembed(length_);
    EXPECT_TRUE(failure.starts_with("region 'notes' has 1 atom(s) stored with a vector but no text"));
    EXPECT_TRUE(failure.ends_with("the first is atom 6, which you can forget"));
    close();
  };
  const auto inspect = [&] {
    open();
    EXPECT_EQ(fetch_without_model(*database_, "notes", {}).size(), 5U);
  };
  for_each_power_cut(prepare, run, inspect, {{}});

  // Even one that has a mark, as long as that has changed nothing.
  sql(R"(UPDATE memory_regions SET metadata = '{"reembed_done_through": 0, "reembed_phase": "vectors",
         "reembed_to_dim": 2, "reembed_to_metric": "l2", "reembed_to_model": "length"}' WHERE id = 1)");
  run();
  inspect();
}

TEST_P(SimilarityTest, AtomsThatWaitForTheirKeysAreNotLeftBehind) {
  if (!encrypted()) return;
  close();
  const std::string store = AtomKeyStore::path_beside(key_path()), right = folder_ / "right";
  std::filesystem::copy_file(store, right);
  std::filesystem::resize_file(store, 1024 + 1024);  // one slot
  open();
  const auto missing = [](int id) {
    return fmt::format(
        "the key of atom {} is missing: move the file of atom keys aside and put the right one in its place, "
        "or forget the atom",
        id);
  };
  EXPECT_EQ(reembed(length_), missing(2));
  forget_without_model(*database_, "notes", {{2}}, Force::No);
  EXPECT_EQ(reembed(length_), missing(3));

  close();
  std::filesystem::copy_file(right, store, std::filesystem::copy_options::overwrite_existing);
  open();
  EXPECT_EQ(reembed(length_), "length: 3 atoms, 0 edges, 0 cleared");
}

// Nothing else is allowed in the region then, not even to forget the atoms.
TEST_P(SimilarityTest, KeysThatAreLostBetweenTwoRunsHoldUpNoOtherAtom) {
  if (!encrypted()) return;
  remember_notes(600);
  for (const int64_t id : {9, 600}) evolve(engine(), "notes", id, 1, 9);
  close();
  const std::string prepared = keep_files("prepared"), store = AtomKeyStore::path_beside(key_path());

  const std::shared_ptr<LengthEmbedder> targets[] = {
      std::make_shared<LengthEmbedder>(8, EmbeddingMetric::Cosine), length_};
  for (const auto& target : targets)
    for (const size_t lost : {8, 596}) {  // the first slot in a block of four
      SCOPED_TRACE(testing::Message() << target->dim() << " dimensions, slot " << lost);
      close();
      set_files(prepared);
      open();
      target->at_call[target->calls + 2] = [](auto&) { throw EmbedError::interrupted(); };
      EXPECT_EQ(reembed(target), "the operation was cancelled");
      close();
      const std::string right = read_file(store);
      write_file(store, std::string(right).replace(1024 + lost * 1024, 4096, 4096, '\xFF'));

      open();
      EXPECT_EQ(reembed(target).substr(0, 7), "length:");
      EXPECT_EQ(sql("SELECT src_id FROM memory_similarity_policies"), "9, 600");
      for (const size_t readable : {600, 604}) {
        reopen();
        attach_existing_region(engine(), "notes", target);
        EXPECT_EQ(fetch(engine(), "notes", {.limit = 1000}).size(), readable);
        EXPECT_EQ(recall(engine(), "notes", {.text = "n", .k = 1000}).size(), readable);
        close();
        write_file(store, right);
      }
    }
}

TEST_P(SimilarityTest, StoppedRunGoesOnWithTheSameModelOnly) {
  remember_notes(600);
  length_->at_call[2] = [](auto&) { throw EmbedError::interrupted(); };
  EXPECT_EQ(reembed(length_), "the operation was cancelled");
  EXPECT_EQ(failure_of([&] { fetch(engine(), "notes", {}); }),
            "region 'notes' stopped during re-embedding to 'length'; resume reembed_region before using it");
  const std::shared_ptr<Embedder> new_one = std::make_shared<MockEmbedder>(4), old_one = embedder_;
  for (const auto& embedder : {new_one, old_one})
    EXPECT_EQ(reembed(embedder),
              "region 'notes' is part-way through a re-embed to model 'length' (2 dim, l2); finish that one "
              "before starting another");

  sql("INSERT INTO memory_similarity_policies VALUES (1, 1, 1, 9, '{}')");
  EXPECT_EQ(reembed(length_), "stored similarity kind filter is invalid: expected an array of strings");
  EXPECT_EQ(length_->calls, 4);
  // The edges still wait for this run when one for another model has failed.
  const auto other = std::make_shared<LengthEmbedder>(3, EmbeddingMetric::L2);
  other->at_call[1] = [](auto&) { throw EmbedError::backend("down"); };
  EXPECT_EQ(reembed(other), "embedding backend error: down");
  sql(R"(UPDATE memory_similarity_policies SET kinds = '["note"]')");
  EXPECT_EQ(reembed(length_), "length: 0 atoms, 1 edges, 0 cleared");
  expect_vectors_of(*length_);
}

// Every run loses the power a few file calls later than the last one.
TEST_P(SimilarityTest, RunsThatAreKilledEndWithTheSameAtoms) {
  remember_notes(600);
  link(engine(), "notes", {1, 2, EdgeKind::Causes});
  evolve(engine(), "notes", 2, 1, 5);
  const std::string before = lasting();
  const std::vector<int64_t> keys = key_owners(*database_);

  builder_.sync_mode = SyncMode::Full;
  int runs = 0;
  for (bool killed = true; killed; ++runs) {
    reopen();
    const PowerCut cut(runs, {.contents = runs % 2 == 0, .torn_write = runs % 3 == 0});
    reembed(length_);
    killed = PowerCut::happened();
    close();
  }
  EXPECT_GT(runs, 5);

  open();
  embedder_ = length_;
  create("notes", encrypted());
  EXPECT_EQ(lasting(), before);
  EXPECT_EQ(key_owners(*database_), keys);
  EXPECT_EQ(edges(), "1>2 causes, 2>3 similar_to 0.2");
  expect_vectors_of(*length_);
}

}  // namespace
}  // namespace vorlane
