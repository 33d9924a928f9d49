#include <atomic>
#include <thread>

#include "base/byte_order.h"
#include "crypto/content_cipher.h"
#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/opened/opened_region.h"
#include "mem/opened/scan_atoms.h"
#include "mem/read/count.h"
#include "mem/read/fetch.h"
#include "mem/recall/candidates.h"
#include "mem/recall/persist_index.h"
#include "mem/recall/recall_test.h"
#include "mem/region/region_read.h"
#include "mem/tables/sealed_segment.h"
#include "mem/write/update_payload.h"
#include "support/faults.h"
#include "txn/write_txn.h"
#include "vector/chunked_tree.h"

namespace vorlane {
namespace {

// The encrypted region "notes" with the atoms 1 to 3, and "other" in the same table.
class OpenedRegionTest : public MemoryTest {
 protected:
  OpenedRegionTest() {
    attach();
    add("a", 10, "fact");
    add("b", 20);
    add("c", 30, "fact");
  }

  void attach() {
    create("notes", true);
    create("other", true);
  }
  void restart() {
    reopen();
    attach();
  }

  RegionHandle notes() const { return resolve_region(engine(), "notes"); }
  int64_t add(const char* text, double degrees, const char* kind = "note") const {
    return remember(engine(), "notes", {.kind = kind, .text = text, .embedding = turned(degrees)});
  }
  void add_random(size_t count) {
    std::vector<NewAtom> atoms(count, note("random"));
    for (NewAtom& atom : atoms) atom.embedding = random_vector(random_);
    remember_batch(engine(), "notes", atoms);
  }
  std::string recalled() const { return names_of(recall(engine(), "notes", nearest_to(turned(0)))); }

  std::string status() const {
    const std::optional<AnnCacheStatus> source = ann_cache_status(engine(), "notes");
    return !source ? "none" : source->segment_b3 ? "loaded" : source->refusal.value_or("built");
  }

  std::optional<KeyRef> binding() const {
    Connection connection(database_);
    return read_segment_binding(connection, notes()->id);
  }

  void put_chunk(uint32_t number, std::string_view bytes) const {
    write_region(*database_, *notes(), [&](RegionWrite& write) {
      WriteTxn& txn = *write.connection().txn().writer();
      txn.insert(txn.open_table(segment_tree_name(notes()->atoms())), chunk_key(number), bytes);
    });
  }

  // Seals the stored segment again after a change, as only somebody with its key can.
  void forge(void (*change)(SecretBytes&)) const {
    const KeyRef key = *binding();
    const ContentKeys keys = derive_content_keys(
        aes_kw_unwrap(notes()->keys->atom_wrap_key, *read_atom_key_records(*database_, {&key, 1}).front()));
    std::string sealed;
    const auto txn = database_->begin_read();
    txn->get(txn->open_tree(segment_tree_name(notes()->atoms())), chunk_key(1), sealed);
    SecretBytes plaintext = content_cipher::open(keys, key.owner_id, sealed);
    change(plaintext);
    put_chunk(1, content_cipher::seal(keys, key.owner_id, view(plaintext)));
  }

  std::mt19937 random_{18};
};

TEST_F(OpenedRegionTest, OnlyPlainSqlMakesItReadAnew) {
  EXPECT_EQ(status(), "none");
  EXPECT_EQ(recalled(), "a b c");
  const auto is_known = [&] { return OpenedRegion::find(RegionRead(*database_, *notes())) != nullptr; };

  for (int i = 0; i < 20; ++i) {
    const int64_t id = remember(engine(), "other", note("other"));
    update_atom_payload(engine(), "other", id, i);
    if (i % 2 == 0) forget(engine(), "other", {{id}});
  }
  EXPECT_EQ(status(), "built");
  EXPECT_EQ(recalled(), "a b c");

  add("d", 15);
  EXPECT_EQ(status(), "built");
  EXPECT_EQ(recalled(), "a d b c");

  update_atom_payload(engine(), "notes", 1, "new");
  EXPECT_EQ(status(), "none");
  EXPECT_EQ(recall(engine(), "notes", nearest_to(turned(0))).front().payload, "new");
  EXPECT_EQ(status(), "built");

  forget(engine(), "notes", {{2}});
  EXPECT_EQ(status(), "none");
  EXPECT_TRUE(is_known());
  EXPECT_EQ(recalled(), "a d c");

  sql(fmt::format("UPDATE {} SET expires_at = created_at WHERE id = 3", notes()->atom_table));
  EXPECT_EQ(status(), "none");
  add("e", 40);
  EXPECT_FALSE(is_known());
  EXPECT_EQ(recalled(), "a d e");
}

TEST_F(OpenedRegionTest, AScanSeesTheStateOfItsFrame) {
  add_random(2500);
  const RegionRead read(*database_, *notes());
  sql(fmt::format("DELETE FROM {} WHERE id % 2 = 0", notes()->atom_table));
  int64_t last = 0;
  scan_atoms(read, ids_to_scan(read), [&](StoredAtom& atom) { EXPECT_EQ(atom.id(), ++last); });
  EXPECT_EQ(last, 2503);
}

// Nothing keeps writers from a plaintext region while it is read.
TEST_F(OpenedRegionTest, EachReadOfAPlaintextRegionSeesItsOwnState) {
  const RegionHandle region = create("plain", false);
  const auto seen_by = [&](const RegionRead& read) {
    const auto opened = OpenedRegion::of(read);
    std::string texts;
    for (const OpenedAtoms::Ref atom : opened->live_atoms(0)) texts += atom.text();
    return texts;
  };
  const auto add = [&](const char* text) { return remember(engine(), "plain", note(text)); };
  const int64_t a = add("a");
  add("b");
  const RegionRead first(*database_, *region);
  EXPECT_EQ(seen_by(first), "ab");
  const std::weak_ptr<RegionAnnState> kept = region->ann_slot.peek();

  add("c");
  forget(engine(), "plain", {{a}});
  const RegionRead second(*database_, *region);
  add("d");
  EXPECT_EQ(seen_by(RegionRead(*database_, *region)), "bcd");
  EXPECT_EQ(seen_by(second), "bc");
  EXPECT_EQ(seen_by(first), "ab");
  EXPECT_EQ(seen_by(RegionRead(*database_, *region)), "bcd");
  EXPECT_TRUE(kept.expired());

  sql(fmt::format("DELETE FROM {} WHERE text_content = 'b'", region->atom_table));
  EXPECT_EQ(OpenedRegion::find(RegionRead(*database_, *region)), nullptr);
  EXPECT_EQ(seen_by(RegionRead(*database_, *region)), "cd");
}

// They would only lie in memory twice, and put out what others want.
TEST_F(OpenedRegionTest, TheAtomsOfAPlaintextRegionArePutIntoNoCache) {
  create("plain", false);
  const std::string text(6000, 'x');
  remember_batch(engine(), "plain", std::vector<NewAtom>(200, note(text)));
  restart();
  create("plain", false);
  EXPECT_EQ(recall(engine(), "plain", nearest_to(turned(0), 200)).size(), 200U);
  PagePool& pages = database_->txn_manager().pages();
  for (PageId id = 1; id < 1000; ++id) {
    if (const PagePtr page = pages.find_page(id)) {
      EXPECT_NE(page->page_type(), PageType::Overflow);
    }
  }
}

TEST_F(OpenedRegionTest, ADamagedRowFailsOnlyWhoWouldGetIt) {
  for (const bool encrypted : {false, true}) {
    const RegionHandle region = create(encrypted ? "sealed" : "plain", encrypted);
    const int64_t id = remember(engine(), region->name, note("damaged"));
    remember(engine(), region->name, {.kind = "fact", .text = "sound", .embedding = turned(0)});
    sql(fmt::format("UPDATE {} SET immutable = 7 WHERE id = {}", region->atom_table, id));
    const auto failure = [&](std::vector<std::string> kinds) {
      return failure_of(
          [&] { EXPECT_EQ(recall(engine(), region->name, {.text = "x", .kinds = kinds}).size(), 1U); });
    };
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(failure({"fact"}), "");
      EXPECT_EQ(failure({}), "stored boolean must be INTEGER 0 or 1, got Integer(7)");
      remember(engine(), region->name, note("another, for which layers are merged"));
    }
    EXPECT_EQ(count(engine(), region->name), 5U);
  }
}

TEST_F(OpenedRegionTest, RecallsGoOnBesideWritersAndNeverMissAnAtom) {
  for (const char* name : {"notes", "plain"}) {
    const RegionHandle region = create(name, name == std::string("notes"));
    if (!region->encrypted())
      for (const auto& [text, degrees] : {std::pair("a", 10), {"b", 20}, {"c", 30}})
        remember(engine(), name, {.kind = "note", .text = text, .embedding = turned(degrees)});
    const int64_t first = fetch(engine(), name, {}).front().id;
    std::atomic<bool> is_done = false;
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i)
      readers.emplace_back([&] {
        while (!is_done)
          EXPECT_TRUE(names_of(recall(engine(), name, nearest_to(turned(0)))).starts_with("a b c"));
      });
    for (int i = 0; i < 60; ++i) {
      const int64_t id =
          remember(engine(), name, {.kind = "note", .text = "later", .embedding = turned(40 + i)});
      update_atom_payload(engine(), name, first + 1, i);
      if (i % 3 == 0) forget(engine(), name, {{id}});
      if (i % 10 == 0) persist_ann_index(engine(), name);
      if (i % 7 == 0)
        sql(fmt::format("UPDATE {} SET confidence = 0.5 WHERE id = {}", region->atom_table, first));
    }
    is_done = true;
  }
}

TEST_F(OpenedRegionTest, AStoredSegmentIsLoadedUntilAnAtomGoes) {
  EXPECT_EQ(failure_of([&] { persist_ann_index(engine(), "other"); }),
            "nothing to persist: the sealed region has no live atoms");
  const AnnManifest first = persist_ann_index(engine(), "notes"),
                    second = persist_ann_index(engine(), "notes");
  EXPECT_EQ(first.content_fingerprint, second.content_fingerprint);
  EXPECT_NE(first.segment_b3, second.segment_b3);
  EXPECT_EQ(std::tie(second.n, second.dim, second.metric_tag, second.chunk_count), std::tuple(3U, 8, 2, 1U));
  EXPECT_EQ(key_owners(*database_), (std::vector<int64_t>{1, 2, 3, 5}));

  restart();
  EXPECT_EQ(recalled(), "a b c");
  EXPECT_EQ(ann_cache_status(engine(), "notes").value().segment_b3, second.segment_b3);

  restart();
  EXPECT_EQ(recalled(), "a b c");
  const AnnManifest third = persist_ann_index(engine(), "notes");
  EXPECT_EQ(ann_cache_status(engine(), "notes").value().segment_b3, third.segment_b3);

  forget(engine(), "notes", {{1}});
  EXPECT_EQ(recalled(), "b c");
  EXPECT_EQ(status(), "built");
  EXPECT_EQ(key_owners(*database_), (std::vector<int64_t>{2, 3}));
}

TEST_F(OpenedRegionTest, ASegmentThatDoesNotFitIsRefusedAndEnded) {
  const auto count = [](uint32_t chunks) {
    std::string bytes;
    append_le<uint32_t>(bytes, chunks);
    return bytes;
  };
  const auto change_rows = [&](const char* pattern) {
    sql(fmt::format(fmt::runtime(pattern), notes()->atom_table));
  };
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"slot mismatch: state=Live owner=4 (want 99)",
       [&] { sql("UPDATE memory_meta SET value = 99 WHERE key = 'annseg_id:1'"); }},
      {"chunk count malformed", [&] { put_chunk(0, "abc"); }},
      {"chunk count implausible", [&] { put_chunk(0, count(65'537)); }},
      {"chunk missing", [&] { put_chunk(0, count(2)); }},
      {"authenticated decryption failed", [&] { put_chunk(1, std::string(100, 'x')); }},
      {"inner parse/decode failed", [&] { forge([](SecretBytes& bytes) { bytes.resize(67); }); }},
      {"inner parse/decode failed",
       [&] { forge([](SecretBytes& bytes) { bytes[76] = 1; }); }},  // a kind's code
      {"inner segment decode failed: ", [&] { forge([](SecretBytes& bytes) { bytes.pop_back(); }); }},
      {"fennox config changed since the segment was built",
       [&] { forge([](SecretBytes& bytes) { ++bytes[32]; }); }},
      {"stale: unknown=false fp_match=false filled=3/3", [&] { change_rows("UPDATE {} SET score = 1"); }},
      {"stale: unknown=true fp_match=false filled=3/3", [&] { add("d", 40); }},
      {"stale: unknown=false fp_match=false filled=3/4", [&] { change_rows("DELETE FROM {} WHERE id > 3"); }},
  };
  for (const auto& [refusal, damage] : cases) {
    persist_ann_index(engine(), "notes");
    damage();
    notes()->ann_slot.take();
    EXPECT_TRUE(recalled().starts_with("a b c"));
    EXPECT_TRUE(status().starts_with(refusal)) << status();
    EXPECT_FALSE(binding()) << refusal;
  }
}

TEST_F(OpenedRegionTest, ARefusedSegmentStaysWhileSomebodyWrites) {
  persist_ann_index(engine(), "notes");
  add("d", 40);
  restart();
  {
    const auto writer = database_->begin_write();
    EXPECT_EQ(recalled(), "a b c d");
    EXPECT_TRUE(status().starts_with("stale: ")) << status();
    EXPECT_TRUE(binding());
  }
  restart();
  EXPECT_EQ(recalled(), "a b c d");
  EXPECT_TRUE(status().starts_with("stale: ")) << status();
  EXPECT_FALSE(binding());
  EXPECT_EQ(key_owners(*database_), (std::vector<int64_t>{1, 2, 3, 5}));
}

TEST_F(OpenedRegionTest, OneWholeSegmentIsLeftWheneverThePowerGoes) {
  persist_ann_index(engine(), "notes");
  close();
  const std::string prepared = keep_files("prepared");
  const auto prepare = [&] {
    close();
    set_files(prepared);
    builder_.sync_mode = SyncMode::Full;
    restart();
  };
  const auto run = [&] {
    failure_of([&] { persist_ann_index(engine(), "notes"); });
    close();
  };
  const auto inspect = [&] {
    builder_.sync_mode = SyncMode::Off;
    restart();
    EXPECT_EQ(recalled(), "a b c");
    EXPECT_EQ(status(), "loaded");
    EXPECT_EQ(key_owners(*database_), (std::vector<int64_t>{1, 2, 3, binding().value().owner_id}));
  };
  for_each_power_cut(prepare, run, inspect, {{.contents = true}});
}

// Whether it goes before the segment is stored or after, its vector must not stay in the file.
TEST_F(OpenedRegionTest, NoSegmentKeepsWhatIsForgottenWhileItIsBuilt) {
  add_random(5000);
  const uint64_t generation = database_->txn_manager().generation();
  std::atomic<bool> is_done = false;
  std::jthread thread([&] {
    EXPECT_EQ(failure_of([&] { persist_ann_index(engine(), "notes"); }), "");
    is_done = true;
  });
  // The segment gets its id when its atoms have been read.
  while (!is_done && database_->txn_manager().generation() == generation) std::this_thread::yield();
  forget(engine(), "notes", {{2}});
  thread.join();
  notes()->ann_slot.take();
  recalled();
  EXPECT_FALSE(status().starts_with("stale")) << status();
}

TEST_F(OpenedRegionTest, ALargeRegionGetsAGraph) {
  add_random(21'000);
  const AnnManifest manifest = persist_ann_index(engine(), "notes");
  EXPECT_GT(manifest.chunk_count, 1U);

  const RegionHandle region = notes();
  for (int i = 0; i < 480; ++i) {
    if (i == 470) forget(engine(), "notes", {{2}});
    const auto found = similarity_candidates(RegionRead(*database_, *region), {.k = 1}, turned(19));
    ASSERT_EQ(found.nearest.at(0).id, i < 470 ? 2 : 1);
    EXPECT_EQ(status(), i < 470 ? "loaded" : "built");
  }
}

}  // namespace
}  // namespace vorlane
