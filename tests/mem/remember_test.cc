#include <cmath>

#include "core/atom_store.h"
#include "core/work_scope.h"
#include "mem/notes_test.h"
#include "mem/write/insert_atoms.h"
#include "mem/write/update_payload.h"

namespace vorlane {
namespace {

using RememberTest = NotesTest;
INSTANTIATE_TEST_SUITE_P(, RememberTest, testing::Bool(), kind_of_region);

using Ids = std::vector<int64_t>;

// Too deep for the reader.
JsonValue deep_document() {
  JsonValue document;
  for (int depth = 0; depth < 128; ++depth) document = JsonArray{document};
  return document;
}

TEST_P(RememberTest, StoresAllThatItIsToldAcrossAnOpening) {
  const Embedding own_vector{1, 2, 3, 4, 5, 6, 7, 8};
  const NewAtom full{"Fact",
                     "",
                     *read_json(R"({"b":1.0,"a":["ä"]})"),
                     -5,
                     0.25,
                     own_vector,
                     1'000'000,
                     4'000'000'000'000'000,
                     true};
  EXPECT_EQ(remember_batch(engine(), "NOTES", std::vector{note("one"), full, note("three")}), (Ids{1, 2, 3}));
  EXPECT_EQ(remember(engine(), "other", note("four"), {.evidence = JsonValue("for nothing")}), 4);
  reopen();
  attach();
  EXPECT_EQ(remember(engine(), "Notes", note("five"), {{3, 1, 3}, JsonValue("why")}), 5);

  EXPECT_EQ(watched_->calls, "(one three)(four)(five)");
  EXPECT_EQ(atoms(), R"(1 one, 2  {"a":["ä"],"b":1.0}, 3 three, 5 five)");
  for (const AtomInRow& atom : atoms_in_rows(*database_, *notes())) {
    const std::string_view text = atom.text;
    EXPECT_EQ(atom.vector, atom.id == 2 ? own_vector : embedder_->embed({&text, 1}, nullptr).front());
  }
  EXPECT_EQ(edges(), R"(5>1 derived_from "why", 5>3 derived_from "why")");
  const std::string from = " FROM " + notes()->atom_table;
  EXPECT_EQ(
      sql("SELECT kind, score, confidence, access_count, immutable, expires_at" + from + " WHERE id < 3"),
      "note|0.0|1.0|0|0|NULL, Fact|-5.0|0.25|0|1|2096-10-02 07:06:40");
  EXPECT_EQ(sql("SELECT id, created_at" + from + " WHERE created_at < accessed_at - INTERVAL '1 hour'"),
            "2|1970-01-01 00:00:01");
  EXPECT_EQ(remember_batch(engine(), "missing", {}), Ids{});
}

TEST_P(RememberTest, RefusesBadAtomsAndLeavesNothing) {
  const auto with_own_vector = [](JsonValue payload) {
    return NewAtom{.payload = payload, .embedding = Embedding(8, 1)};
  };
  const std::pair<NewAtom, const char*> cases[] = {
      {{.importance = NAN, .confidence = 2}, "atom importance must be finite"},
      {{.confidence = INFINITY}, "atom confidence must be finite"},
      {{.confidence = 1.0000001F}, "atom confidence must be between 0 and 1"},
      {{.confidence = -0.5F}, "atom confidence must be between 0 and 1"},
      {{.embedding = Embedding(3)}, "region 'notes' exists with dim 8, embedder has dim 3"},
      {{.embedding = Embedding{0, NAN, INFINITY, 0, 0, 0, 0, 0}},
       "passage embedding for region 'notes' has a non-finite component at index 1"},
      {{.embedding = Embedding{0, 0, -3e38F, 0, 0, 0, 0, 0}},
       "passage embedding for region 'notes' has a component that is too large to be compared at index 2"},
      {with_own_vector(deep_document()),
       "payload not serializable: recursion limit exceeded at line 1 column 128"},
  };
  for (const auto& [bad, failure] : cases) {
    const std::vector batch{with_own_vector({}), bad};
    EXPECT_EQ(failure_of([&] { remember(engine(), "notes", batch[1]); }), failure);
    EXPECT_EQ(failure_of([&] { remember_batch(engine(), "notes", batch); }), failure);
  }
  EXPECT_EQ(watched_->calls, "");
  EXPECT_EQ(remember(engine(), "notes", note("first")), 1);
}

TEST_P(RememberTest, DoesNotTrustTheEmbedder) {
  using Vectors = std::vector<Embedding>;
  std::shared_ptr<CancelFlag> flag;
  const struct {
    std::function<void(Vectors&)> fault;
    const char *of_one, *of_two;
  } cases[] = {
      {[](Vectors& vectors) { vectors.pop_back(); }, "embedder returned no vector",
       "embedder returned 1 vectors for 2 texts"},
      {[](Vectors& vectors) { vectors.emplace_back(); }, "", "embedder returned 3 vectors for 2 texts"},
      {[](Vectors& vectors) { vectors.back().pop_back(); },
       "region 'notes' exists with dim 8, embedder has dim 7"},
      {[](Vectors&) { throw EmbedError::backend("down"); }, "embedding backend error: down"},
      {[](Vectors&) { throw EmbedError::interrupted(); }, "the operation was cancelled"},
      {[&](Vectors&) { flag->trip(); }, "the operation was cancelled"},
  };
  for (const auto& [fault, of_one, of_two] : cases) {
    const auto failure_with = [&, &fault = fault](const std::function<void()>& call) {
      const WorkScope scope(*database_, {.cancel = flag = std::make_shared<CancelFlag>()});
      watched_->next_call = fault;
      return failure_of(call);
    };
    EXPECT_EQ(failure_with([&] { remember(engine(), "notes", note("a")); }), of_one);
    EXPECT_EQ(failure_with([&] { remember_notes(2); }), of_two ? of_two : of_one);
  }
  EXPECT_EQ(atoms(), "1 a");
}

TEST_P(RememberTest, NeedsLiveSourcesAndTakesBackWhatFails) {
  remember_notes(3);
  remember(engine(), "other", note("elsewhere"));
  expire(2);
  cripple(3);
  const Ids keys_before = key_owners(*database_);
  for (const int64_t dead : {2, 3, 4, 5})
    EXPECT_EQ(failure_of([&] { remember(engine(), "notes", note("x"), {{9, dead, 1}}); }),
              fmt::format("atom {} is not live in region 'notes'", dead));

  // By then the row is written, and its key.
  EXPECT_EQ(failure_of([&] { remember(engine(), "notes", note("x"), {{1}, deep_document()}); }),
            "evidence_ref not serializable: recursion limit exceeded at line 1 column 128");
  EXPECT_EQ(key_owners(*database_), keys_before);
  EXPECT_EQ(remember(engine(), "notes", note("x")), 5);
}

TEST_P(RememberTest, UpdatesOnlyThePayloadOfLiveMutableAtoms) {
  remember_batch(engine(), "notes",
                 std::vector{note("a", R"({"n":1,"m":2})"), note("b"), note("c"), {.immutable = true}});
  remember(engine(), "other", note("e"));
  const std::string select =
      "SELECT id, kind, score, access_count, created_at, accessed_at FROM " + notes()->atom_table;
  const std::string facts = sql(select);
  const Embedding vector = atoms_in_rows(*database_, *notes())[0].vector;

  EXPECT_FALSE(update_atom_payload(engine(), "NOTES", 1, *read_json(R"({"m":2,"n":1})")));
  EXPECT_TRUE(update_atom_payload(engine(), "notes", 1, *read_json(R"({"m":2,"n":1.0})")));
  reopen();
  attach();
  EXPECT_EQ(atoms(), R"(1 a {"m":2,"n":1.0}, 2 b, 3 c, 4 )");
  EXPECT_EQ(atoms_in_rows(*database_, *notes())[0].vector, vector);
  EXPECT_EQ(sql(select), facts);

  expire(2);
  cripple(3);
  for (const int64_t id : {2, 3, 4, 5, 6})
    EXPECT_EQ(failure_of([&] { update_atom_payload(engine(), "Notes", id, 7); }),
              fmt::format("atom {} is not live and mutable in region 'notes'", id));
}

TEST_P(RememberTest, OneWriteTakesSeveralStepsAndOutlivesARefusal) {
  NewAtom atom = note("a");
  const PreparedAtom prepared = prepare_atom(*database_, *notes(), atom);
  write_region(*database_, *notes(), [&](RegionWrite& write) {
    atom.payload = 1;
    const int64_t first = insert_atom(write, prepared);
    EXPECT_THROW(insert_atom(write, prepared, {{99}}), MemError);
    EXPECT_THROW(update_payload(write, 99, 0), MemError);
    update_payload(write, insert_atom(write, prepared, {{first}}), 2);
  });
  EXPECT_EQ(atoms(), "1 a 1, 2 a 2");
  EXPECT_EQ(edges(), "2>1 derived_from");
}

TEST_F(MemoryTest, MissingAtomKeyStoreIsNoErasure) {
  create("notes", true);
  remember(engine(), "notes", note("a"));
  close();
  const std::string store = AtomKeyStore::path_beside(key_path());
  std::filesystem::rename(store, store + ".away");
  open();
  create("notes", true);
  create("other", true);
  const std::string missing = "atom key store is missing for a non-empty encrypted region";
  EXPECT_EQ(failure_of([&] { update_atom_payload(engine(), "notes", 1, 7); }), missing);
  for (const char* region : {"notes", "other"})
    EXPECT_EQ(failure_of([&] { remember(engine(), region, note("b")); }), missing);
  reopen();

  close();
  std::filesystem::rename(store + ".away", store);
  open();
  EXPECT_EQ(text_of(atoms_in_rows(*database_, *create("notes", true))), "1 a");
}

}  // namespace
}  // namespace vorlane
