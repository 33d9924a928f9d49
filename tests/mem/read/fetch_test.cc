#include "mem/read/fetch.h"

#include "mem/notes_test.h"
#include "mem/read/count.h"
#include "mem/read/summarize.h"
#include "mem/read/verify.h"
#include "mem/recall/recall.h"
#include "support/faults.h"

namespace vorlane {
namespace {

std::string ids_of(const std::vector<AtomHit>& hits) {
  std::string text;
  for (const AtomHit& hit : hits) text += fmt::format("{}{}", text.empty() ? "" : " ", hit.id);
  return text;
}

// Atom n was created at the time 10 n. Of "notes" 3 has expired and 6 is crippled; 9 belongs to "other".
class ReadTest : public NotesTest {
 protected:
  ReadTest() {
    int64_t id = 0;
    for (const char* kind : {"a", "ab", "a", "b", "a", "a", "ab", "A", "a"}) {
      ++id;
      remember(engine(), id == 9 ? "other" : "notes",
               {.kind = kind,
                .text = fmt::format("text {}", id),
                .payload = JsonObject{{"odd", id % 2}, {"tags", JsonArray{"t", id}}},
                .importance = static_cast<float>(id),
                .confidence = 0.5F,
                .created_at = 10 * id,
                .expires_at = id == 5 ? std::optional(kFarOff) : std::nullopt,
                .immutable = id == 5});
    }
    expire(3);
    cripple(6);
  }

  void update(int64_t id, std::string_view assignment) const {
    sql(fmt::format("UPDATE {} SET {} WHERE id = {}", notes()->atom_table, assignment, id));
  }

  static constexpr int64_t kFarOff = 9'000'000'000'000'000;
};
INSTANTIATE_TEST_SUITE_P(, ReadTest, testing::Bool(), kind_of_region);

TEST_P(ReadTest, FetchGivesTheLiveAtomsThatMatch) {
  const JsonValue odd = JsonObject{{"odd", 1}};
  const std::pair<FetchQuery, const char*> cases[] = {
      {{}, "1 2 4 5 7 8"},
      {{.limit = 0}, ""},
      {{.limit = UINT64_MAX}, "1 2 4 5 7 8"},
      {{.after_id = 2, .limit = 3}, "4 5 7"},
      {{.after_id = 5, .limit = 1}, "7"},
      {{.limit = 3, .newest = true}, "5 7 8"},
      {{.after_id = 4, .newest = true}, "5 7 8"},
      {{.kind = "a"}, "1 5"},
      {{.kind = "a", .limit = 1, .newest = true}, "5"},
      {{.created_from = 20, .created_before = 50}, "2 4"},
      {{.payload_filter = odd}, "1 5 7"},
      {{.payload_filter = odd, .created_from = 50, .created_before = 70}, "5"},
      {{.payload_filter = odd, .limit = 2}, "1 5"},
      {{.payload_filter = odd, .limit = 2, .newest = true}, "5 7"},
      {{.payload_filter = *read_json(R"({"tags": [8]})"), .limit = 1}, "8"},
      {{.kind = "b", .payload_filter = odd}, ""},
  };
  for (const bool is_opened : {false, true}) {
    if (is_opened) recall(engine(), "notes", {.text = "text"});  // from then on some are answered from memory
    for (const auto& [query, ids] : cases) {
      EXPECT_EQ(ids_of(fetch(engine(), "Notes", query)), ids);
      EXPECT_EQ(ids_of(fetch_without_model(*database_, "Notes", query)), ids);
    }
    EXPECT_EQ(ids_of(fetch_by_kind(engine(), "notes", "ab", odd, 5)), "7");
    EXPECT_EQ(fetch_last(engine(), "notes", "a")->id, 5);
    EXPECT_FALSE(fetch_last(engine(), "notes", "B"));
    EXPECT_EQ(count(engine(), "notes"), 6U);
    EXPECT_EQ(count(engine(), "notes", "a"), 2U);
  }

  reopen();
  EXPECT_EQ(count_without_model(*database_, "other"), 1U);
  EXPECT_EQ(failure_of([&] { fetch_without_model(*database_, "None", {.limit = 0}); }),
            "region 'none' not found (call create_region first)");
}

TEST_P(ReadTest, AtomsComeInTheOrderOfTheirRequest) {
  const std::vector<int64_t> ids = {7, 3, 6, 9, -1, 100, 5};
  for (const auto& hits :
       {fetch_by_ids(engine(), "notes", ids), fetch_by_ids_without_model(*database_, "notes", ids)}) {
    std::string found;
    for (const std::optional<AtomHit>& hit : hits) found += hit ? std::to_string(hit->id) : "-";
    EXPECT_EQ(found, "7-----5");
  }
  const AtomHit hit = *fetch_one(engine(), "notes", 5);
  EXPECT_EQ(
      fmt::format("{}|{}|{}|{}|{}|{}|{}", hit.kind.view(), hit.text.view(), render_json_text(hit.payload),
                  hit.importance, hit.confidence, hit.created_at, hit.immutable),
      R"(a|text 5|{"odd":1,"tags":["t",5]}|5|0.5|50|true)");
  EXPECT_EQ(hit.expires_at, kFarOff);

  EXPECT_TRUE(fetch_by_ids(engine(), "none", {}).empty());
  EXPECT_EQ(failure_of([&] { fetch_by_ids(engine(), "none", {{5, 9, 5}}); }),
            "atom ids must be unique; duplicate id 5");
  update(1, "immutable = 2");
  EXPECT_EQ(failure_of([&] { fetch_one(engine(), "notes", 1); }),
            "stored boolean must be INTEGER 0 or 1, got Integer(2)");
}

TEST_P(ReadTest, ReadsGoOnOverSeveralStatements) {
  remember_notes(4200);
  const int64_t last = remember(engine(), "notes", note("last", R"({"odd": 1})"));
  EXPECT_EQ(count(engine(), "notes"), 4207U);
  EXPECT_EQ(ids_of(fetch(engine(), "notes", {.payload_filter = JsonObject{{"odd", 1}}, .after_id = 5})),
            fmt::format("7 {}", last));

  std::vector<int64_t> ids;
  for (const AtomHit& hit : fetch(engine(), "notes", {.limit = 4205, .newest = true})) ids.push_back(hit.id);
  ASSERT_EQ(ids.size(), 4205U);
  EXPECT_EQ(ids.front(), 4);
  std::ranges::reverse(ids);
  EXPECT_TRUE(std::ranges::equal(fetch_by_ids(engine(), "notes", ids), ids, {},
                                 [](const auto& hit) { return hit.value().id; }));
  EXPECT_TRUE(std::ranges::equal(verify(engine(), "notes", ids), ids, {}, &AtomAttestation::atom_id));
}

TEST_P(ReadTest, WhatIsReturnedMustFitTheLimitOfTheRequest) {
  const std::string text(3000, 'x');
  const std::vector<int64_t> ids = remember_batch(engine(), "notes", std::vector(2, note(text)));
  const auto within_limit = [&](const std::function<void()>& read) {
    const ReadLimitScope scope(10'000);
    return failure_of(read);
  };
  const char* refusal =
      "memory read limit exceeded: item is 3024 bytes, per-item limit is 5000 bytes, 1976 bytes remain";
  EXPECT_EQ(within_limit([&] { fetch(engine(), "notes", {.kind = "note"}); }), refusal);
  EXPECT_EQ(within_limit([&] { fetch_by_ids(engine(), "notes", ids); }), refusal);
  EXPECT_EQ(within_limit([&] { fetch_atoms(engine(), "notes", {.kind = "note"}); }), "");
}

TEST_P(ReadTest, SummaryComesInPagesOfKinds) {
  const std::pair<SummaryRequest, const char*> cases[] = {
      {{}, "6: A 1 80-80 8 0.5, a 2 10-50 3 0.5, ab 2 20-70 4.5 0.5, b 1 40-40 4 0.5, "},
      {{.limit = 1}, "6: A 1 80-80 8 0.5, then A"},
      {{.after_kind = "A", .limit = 2}, "6: a 2 10-50 3 0.5, ab 2 20-70 4.5 0.5, then ab"},
      {{.after_kind = "a", .limit = 2}, "6: ab 2 20-70 4.5 0.5, b 1 40-40 4 0.5, "},
      {{.since_micros = 50}, "2: A 1 80-80 8 0.5, ab 1 70-70 7 0.5, "},
      {{.since_micros = INT64_MAX}, "0: "},
      {{.limit = 4097}, "summary limit must be in 1..=4096, got 4097"},
  };
  for (const bool is_opened : {false, true}) {
    if (is_opened) recall(engine(), "notes", {.text = "text"});
    for (const auto& [request, expected] : cases) {
      std::string text;
      const std::string failure = failure_of([&] {
        const SummaryPage page = summarize(engine(), "notes", request);
        text = fmt::format("{}: ", page.total);
        for (const KindSummary& kind : page.kinds)
          text += fmt::format("{} {} {}-{} {} {}, ", kind.kind.view(), kind.count, kind.earliest, kind.latest,
                              kind.avg_importance, kind.avg_confidence);
        if (page.next_after_kind) text += "then " + page.next_after_kind->str();
      });
      EXPECT_EQ(text + failure, expected);
    }
  }
}

TEST_P(ReadTest, VerifyTellsWhatBecameOfEachAtom) {
  const auto verdicts = [](const std::vector<AtomAttestation>& attestations) {
    std::string text;
    for (const AtomAttestation& found : attestations)
      text += fmt::format("{} {}{}{}{}, ", found.atom_id, verdict_name(found.verdict),
                          found.aad_bound ? " bound" : "", found.key_slot ? " slot" : "",
                          found.key_gen ? " gen" : "");
    return text;
  };
  if (!encrypted()) {
    EXPECT_EQ(verdicts(verify(engine(), "notes", {{3, 9, 3}})),
              "3 plaintext_unattested, 9 missing, 3 plaintext_unattested, ");
    return;
  }
  update(1, fmt::format("sealed = (SELECT sealed FROM {} WHERE id = 2)", notes()->atom_table));
  update(4, "key_slot = 4294967296");
  update(5, "key_slot = 4294967295");
  update(9, "region_id = 1");
  EXPECT_EQ(verdicts(verify(engine(), "notes", {{3, 1, 4, 5, 6, 9, 10}})),
            "3 authentic bound slot gen, 1 tampered bound slot gen, 4 tampered, 5 tampered slot, "
            "6 key_erased slot gen, 9 tampered slot gen, 10 missing, ");
  // It fails, but calls no atom tampered with.
  for (int after = 0; after == 0 || FailingReads::happened(); ++after) {
    const FailingReads disk_is_away({.path = AtomKeyStore::path_beside(key_path()), .after = after});
    failure_of([&] { EXPECT_EQ(verify(engine(), "notes", {{3}})[0].verdict, AtomVerdict::Authentic); });
  }

  close();
  for (const auto& file : std::filesystem::directory_iterator(folder_ / "live"))
    if (file.path().extension() == ".vorlane-atomkeys") std::filesystem::remove(file);
  database_ = builder_.open();
  EXPECT_EQ(verdicts(verify_without_model(*database_, "notes", {{2}})), "2 key_erased slot, ");
  EXPECT_EQ(failure_of([&] { fetch_without_model(*database_, "notes", {.limit = 1}); }),
            "atom key store is missing for a non-empty encrypted region");
}

}  // namespace
}  // namespace vorlane
