#include "mem/write/remember_keyed.h"

#include "base/bytes.h"
#include "crypto/blake3.h"
#include "mem/edges/link.h"
#include "mem/notes_test.h"
#include "mem/write/idempotency.h"
#include "support/hex.h"

namespace vorlane {
namespace {

using Outcomes = std::vector<RememberOutcome>;

TEST(IdempotencyMacs, CoverTheirFieldsInTheStoredLayout) {
  const auto mac_of = [](const Key32* key, const std::string& bytes) {
    return to_hex(view(SecretBlake3(key).add(bytes).finish<32>()));
  };
  const auto counted = [](std::string_view text) {
    std::string bytes;
    append_le<uint64_t>(bytes, text.size());
    return bytes.append(text);
  };
  const NewAtom atom{"k", "text", JsonArray{1}, -0.0F, 1, Embedding{2}, std::nullopt, 3, true};
  const Key32 region_key;
  EXPECT_NE(mac_of(&region_key, ""), mac_of(nullptr, ""));

  for (const Key32* key : {&region_key, static_cast<const Key32*>(nullptr)}) {
    const KeyedRequest request = make_keyed_request(key, "key", atom, {{9, 4, 9}, JsonValue(true)});
    EXPECT_EQ(request.key_mac.view(),
              mac_of(key, counted("vorlane binding mac 1") + counted("k") + counted("key")));
    EXPECT_EQ(
        request.request_mac.view(),
        mac_of(key, counted("vorlane request mac 1") + counted(request.key_mac) + counted("k") +
                        counted("text") + counted("[1]") +
                        from_hex("00000080 0000803f 00 01 0300000000000000 01 01 0100000000000000 00000040 "
                                 "0200000000000000 0400000000000000 0900000000000000") +
                        counted("true")));
  }
}

class KeyedTest : public NotesTest {
 protected:
  Outcomes if_absent(const std::vector<KeyedAtom>& entries) const {
    return remember_if_absent_keyed_batch(engine(), "notes", entries);
  }
  Outcomes replacing(const std::vector<KeyedAtom>& entries) const {
    return remember_replacing_keyed_batch(engine(), "notes", entries);
  }
};
INSTANTIATE_TEST_SUITE_P(, KeyedTest, testing::Bool(), kind_of_region);

TEST_P(KeyedTest, EveryFormMeetsEveryStateOfItsKey) {
  using Call = std::function<RememberOutcome(const KeyedAtom&)>;
  const struct {
    const char* name;
    bool replaces;
    Call call;
  } forms[] = {
      {"if absent", false,
       [&](auto& entry) { return remember_if_absent_keyed(engine(), "notes", entry.atom, entry.key); }},
      {"batch if absent", false, [&](auto& entry) { return if_absent({entry}).at(0); }},
      {"replacing", true,
       [&](auto& entry) { return remember_replacing_keyed(engine(), "notes", entry.atom, entry.key); }},
      {"batch replacing", true, [&](auto& entry) { return replacing({entry}).at(0); }},
  };
  // The first call has stored "old" as atom 1. What the second one gives, and the ids of the rows afterwards:
  const struct {
    const char* name;
    std::function<void()> between;
    KeyedAtom second;
    std::string if_absent, replacing = if_absent;
  } cases[] = {
      {"replay", [] {}, {note("old"), "key"}, "1 found; 1"},
      {"other key", [] {}, {note("old"), "Key"}, "2 new; 1, 2"},
      {"other kind", [] {}, {{"fact", "old"}, "key"}, "2 new; 1, 2"},
      {"other request",
       [] {},
       {note("new"), "key"},
       "idempotency key is already bound to atom 1 with a different request; 1",
       "2 new; 2"},
      {"expired atom", [&] { expire(1); }, {note("new"), "key"}, "2 new; 1, 2"},
      {"erased key",
       [&] { cripple(1); },
       {note("old"), "key"},
       encrypted() ? "2 new; 1, 2" : "2 new; 2",
       "2 new; 2"},
  };

  close();
  const std::string empty = keep_files("empty");
  for (const auto& form : forms) {
    for (const auto& test : cases) {
      SCOPED_TRACE(testing::Message() << form.name << ", " << test.name);
      set_files(empty);
      open();
      attach();
      EXPECT_EQ(form.call({note("old"), "key"}), (RememberOutcome{1, true}));
      reopen();
      attach();
      test.between();

      std::string result;
      const std::string failure = failure_of([&] {
        const RememberOutcome outcome = form.call(test.second);
        result = fmt::format("{} {}", outcome.id, outcome.inserted ? "new" : "found");
        EXPECT_EQ(form.call(test.second), (RememberOutcome{outcome.id, false}));
      });
      EXPECT_EQ(result + failure + "; " + sql("SELECT id FROM " + notes()->atom_table),
                form.replaces ? test.replacing : test.if_absent);
      close();
    }
  }
}

TEST_P(KeyedTest, BatchesAreWholeAndInOrder) {
  const KeyedAtom a{note("a"), "1"}, b{note("b"), "2"}, c{note("c"), "3"}, other_b{note("B"), "2"};
  EXPECT_EQ(if_absent({b}), (Outcomes{{1, true}}));
  EXPECT_EQ(failure_of([&] { if_absent({a, other_b}); }),
            "idempotency key is already bound to atom 1 with a different request");
  EXPECT_EQ(if_absent({a, b}), (Outcomes{{2, true}, {1, false}}));
  EXPECT_EQ(if_absent({b, a}), (Outcomes{{1, false}, {2, false}}));
  EXPECT_EQ(watched_->calls, "(b)(a b)");

  link(engine(), "notes", {2, 1, EdgeKind::Causes});
  EXPECT_EQ(replacing({other_b, a, c}), (Outcomes{{3, true}, {2, false}, {4, true}}));
  EXPECT_EQ(atoms(), "2 a, 3 B, 4 c");
  EXPECT_EQ(sql("SELECT * FROM memory_edges"), "");
  if (encrypted()) {
    EXPECT_EQ(key_owners(*database_), (std::vector<int64_t>{2, 3, 4}));
  }

  for (const auto store : {remember_if_absent_keyed_batch, remember_replacing_keyed_batch}) {
    EXPECT_EQ(store(engine(), "missing", {}), Outcomes{});
    EXPECT_EQ(failure_of([&] { store(engine(), "notes", std::vector{a, {note("x"), ""}, a}); }),
              "empty idempotency key");
    EXPECT_EQ(failure_of([&] { store(engine(), "notes", std::vector{a, b, {{"fact", "x"}, "1"}}); }),
              "idempotency key \"1\" appears twice in one batch");
  }
  EXPECT_EQ(failure_of([&] { remember_if_absent_keyed(engine(), "missing", a.atom, ""); }),
            "empty idempotency key");
}

TEST_P(KeyedTest, LooksAgainAfterTheEmbedder) {
  remember_notes(2);
  const auto store = [&](std::vector<int64_t> sources) {
    return remember_if_absent_keyed(engine(), "notes", note("a"), "key", {sources});
  };
  EXPECT_EQ(failure_of([&] { store({1, 7}); }), "atom 7 is not live in region 'notes'");
  watched_->next_call = [&](auto&) { store({2, 1, 2}); };
  EXPECT_EQ(store({1, 2}), (RememberOutcome{3, false}));
  EXPECT_EQ(edges(), "3>1 derived_from, 3>2 derived_from");

  watched_->next_call = [&](auto&) { if_absent({{note("first"), "raced"}}); };
  EXPECT_EQ(failure_of([&] { if_absent({{note("second"), "raced"}}); }),
            "idempotency key is already bound to atom 4 with a different request");
}

TEST_P(KeyedTest, KeepsASealedAtomThatIsInUse) {
  replacing({{note("old"), "key"}});
  const AtomsInUseGuard in_use = database_->keys().mark_atoms_in_use({1});
  EXPECT_EQ(replacing({{note("old"), "key"}}), (Outcomes{{1, false}}));
  EXPECT_EQ(failure_of([&] { replacing({{note("new"), "key"}}); }),
            encrypted() ? "memory atom 1 is in use by an external callback" : "");
  EXPECT_EQ(atoms(), encrypted() ? "1 old" : "2 new");
}

}  // namespace
}  // namespace vorlane
