#include <filesystem>
#include <set>

#include "mem/erase/forget.h"
#include "mem/frame_test.h"
#include "mem/read/count.h"
#include "mem/read/list_regions.h"
#include "mem/region/drop.h"
#include "mem/region/stored_region.h"
#include "support/faults.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;

class RepairTest : public FrameTest {
 protected:
  // What an opening leaves, after which another one writes nothing.
  std::string repaired() {
    reopen();
    const std::string first = contents();
    reopen();
    EXPECT_EQ(database_->begin_read()->generation(), 0) << "commits since the opening";
    EXPECT_EQ(contents(), first);
    return first;
  }

  std::string keep() {
    close();
    return keep_files("kept");
  }
  void restore(const std::string& kept) {
    close();
    set_files(kept);
    open();
  }

  // Whatever comes before the keys of the first region are back, such as an erasure before anybody has
  // compared the stores with the database.
  void work_beside_damage() {
    database_ = builder_.open();
    failure_of([&] { forget_without_model(*database_, "notes", {{2}}, Force::No); });
    repaired();
    EXPECT_EQ(operational_regions(*database_).size(), 1);
    write_region(*database_, *create("other", true), add_atom);
    close();
  }

  // All that the database can hold after the power went during an operation.
  std::set<std::string> outcomes_of_power_cuts(const std::function<void()>& operation) {
    const std::string kept = keep();
    std::set<std::string> outcomes;
    for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal})
      for_each_power_cut(
          [&] {
            builder_.sync_mode = mode;
            restore(kept);
          },
          [&] {
            failure_of(operation);
            close();
          },
          [&] {
            builder_.sync_mode = SyncMode::Off;
            outcomes.insert(repaired());
          },
          {{.contents = true}});
    return outcomes;
  }
};

TEST_F(RepairTest, PowerCutsWhileARegionIsCreated) {
  EXPECT_EQ(outcomes_of_power_cuts([&] { create("notes", true); }),
            (std::set<std::string>{"", "regions 1; region keys 1"}));
}

TEST_F(RepairTest, PowerCutsWhileARegionIsDropped) {
  create_filled("notes", true);
  EXPECT_EQ(outcomes_of_power_cuts([&] { drop_region(engine(), "notes"); }),
            (std::set<std::string>{kFilledEncrypted, ""}));
}

TEST_F(RepairTest, MendsWhatDisagrees) {
  create_filled("notes", true);
  const std::string kept = keep();
  const std::string both_atoms = "regions 1; region keys 1; atoms 1, 2; keys 1, 2";
  const std::string no_segment = both_atoms + "; edges 1|causes, 1|similar_to; policies 1; pairs 1; keyed 1";
  const std::string segment = "; bindings annseg_id:1; tree 1";
  const std::pair<std::string, std::string> cases[] = {
      {"SELECT 1", kFilledEncrypted},
      {"DELETE FROM memory_regions", ""},
      {"UPDATE memory_regions SET rsk_gen = 2", kFilledEncrypted},
      {"UPDATE memory_regions SET rsk_gen = NULL", "regions 1"},
      {"UPDATE memory_atoms_d8_cosine_enc SET key_gen = 0 WHERE id = 1",
       "regions 1; region keys 1; atoms 2; keys 2"},
      {"UPDATE memory_atoms_d8_cosine_enc SET key_slot = -1 WHERE id = 2",
       "regions 1; region keys 1; atoms 1; keys 1; policies 1; keyed 1"},
      {"DELETE FROM memory_atoms_d8_cosine_enc WHERE id = 1",
       "regions 1; region keys 1; atoms 2; keys 2, 3; edges 1|causes" + segment},
      {"DELETE FROM memory_atoms_d8_cosine_enc WHERE id = 2",
       "regions 1; region keys 1; atoms 1; keys 1, 3; edges 1|causes; policies 1; keyed 1" + segment},
      {"DELETE FROM memory_similarity_policies",
       both_atoms + ", 3; edges 1|causes, 1|similar_to; keyed 1" + segment},
      {"DELETE FROM memory_meta WHERE key = 'annseg_gen:1'", no_segment},
      {"DELETE FROM memory_meta WHERE key LIKE 'annseg%'", no_segment},
      {"UPDATE memory_meta SET value = -1 WHERE key = 'annseg_slot:1'", no_segment},
      {"DROP INDEX memory_atoms_d8_cosine_enc_ri", kFilledEncrypted},
  };
  for (const auto& [damage, expected] : cases) {
    restore(kept);
    sql(damage);
    EXPECT_EQ(repaired(), expected) << damage;
  }

  restore(kept);
  write_region(*database_, *stored_region(*database_, "notes"), [](RegionWrite& write) {
    WriteTxn& txn = *write.connection().txn().writer();
    txn.remove(txn.open_table(segment_tree_name(write.region().atoms())), chunk_key(1));
  });
  EXPECT_EQ(repaired(), no_segment);
}

TEST_F(RepairTest, AtomsMayLieInTheTableThatAReembeddingMovesThemTo) {
  create_filled("notes", true);
  create_encrypted_region(engine(), "other", std::make_shared<MockEmbedder>(4));
  drop_region(engine(), "other");
  sql("INSERT INTO memory_atoms_d4_cosine_enc SELECT * FROM memory_atoms_d8_cosine_enc WHERE id = 1");
  EXPECT_EQ(
      repaired(),
      "regions 1; region keys 1; atoms 1, 2; keys 1, 2; edges 1|causes, 1|similar_to; policies 1; pairs 1; "
      "keyed 1");

  sql("INSERT INTO memory_atoms_d4_cosine_enc SELECT * FROM memory_atoms_d8_cosine_enc WHERE id = 1");
  sql("DELETE FROM memory_atoms_d8_cosine_enc WHERE id = 1");
  sql(R"(UPDATE memory_regions SET metadata = '{"reembed_to_model":"b","reembed_to_dim":4,)"
      R"("reembed_to_metric":"cosine","reembed_done_through":1,"reembed_phase":"vectors"}')");
  EXPECT_EQ(
      repaired(),
      "regions 1; region keys 1; atoms 1; atoms 2; keys 1, 2; edges 1|causes, 1|similar_to; policies 1; "
      "pairs 1; keyed 1");
  drop_region(engine(), "notes");
  EXPECT_EQ(contents(), "");
}

TEST_F(RepairTest, DestroysNothingWhenItRefuses) {
  create_filled("notes", true);
  const std::string kept = keep();
  const std::pair<std::string, std::string> cases[] = {
      {"UPDATE memory_regions SET rsk_slot = 4294967296", "rsk_slot out of range"},
      {"UPDATE memory_regions SET rsk_gen = -1", "key generation out of range"},
      {"UPDATE memory_regions SET rsk_gen = 2, metadata = '1'",
       "memory region metadata must be a JSON object"},
      {"DROP INDEX memory_atoms_d8_cosine_enc_ri; "
       "CREATE INDEX memory_atoms_d8_cosine_enc_ri ON memory_atoms_d8_cosine_enc (id, region_id)",
       "atom cursor index 'memory_atoms_d8_cosine_enc_ri' must cover (region_id, id) without a predicate"},
  };
  for (const auto& [damage, failure] : cases) {
    restore(kept);
    if (const auto error = Connection(database_).execute_script(damage).error) FAIL() << error->what();
    EXPECT_EQ(failure_of([&] { reopen(); }), failure);
    EXPECT_EQ(contents(), kFilledEncrypted);
  }

  sql("DROP TABLE memory_regions");
  sql("CREATE TABLE memory_regions (id INTEGER PRIMARY KEY, name TEXT)");
  EXPECT_TRUE(failure_of([&] { reopen(); }).starts_with("incompatible memory schema (pre-region-erasure)"));
}

TEST_F(RepairTest, AMissingKeyStoreIsNoErasure) {
  create_filled("notes", true);
  close();
  const std::string store = RegionKeyStore::path_beside(key_path()), away = folder_ / "away";
  fs::rename(store, away);

  open();
  EXPECT_EQ(failure_of([&] { create("notes", true); }),
            "region 'notes' has been forgotten: its content key was cryptographically erased");
  drop_region(engine(), create("takes no slot of another", true)->name);
  reopen();
  create("begins another store", true);
  reopen();
  const std::string without_store = keep();
  fs::rename(away, store);
  open();
  drop_region(engine(), "begins another store");
  EXPECT_EQ(contents(), kFilledEncrypted);
  EXPECT_EQ(create("notes", true)->id, 1);

  close();
  set_files(without_store);
  fs::remove(store);
  open();
  drop_region(engine(), "notes");
  EXPECT_EQ(contents(), "regions 3");
}

TEST_F(RepairTest, AnOlderOrCutKeyStoreIsNoErasure) {
  create_filled("notes", true);
  close();
  const std::string store = AtomKeyStore::path_beside(key_path()), right = folder_ / "right",
                    older = folder_ / "older";
  fs::copy_file(store, older);
  open();
  for (int i = 0; i < 2; ++i) write_region(*database_, *create("notes", true), add_atom);
  forget(engine(), "notes", {{5}}, Force::No);
  close();
  fs::copy_file(store, right);

  const std::string rest = "; edges 1|causes, 1|similar_to; policies 1; pairs 1; keyed 1";
  fs::copy_file(older, store, fs::copy_options::overwrite_existing);
  EXPECT_EQ(repaired(), "regions 1; region keys 1; atoms 1, 2, 4; keys 1, 2" + rest);
  // What comes and goes meanwhile takes no slot of another. What stays waits for this file in its turn.
  for (int i = 0; i < 2; ++i) write_region(*database_, *create("notes", true), add_atom);
  forget(engine(), "notes", {{6}}, Force::No);
  reopen();
  close();
  fs::copy_file(store, older, fs::copy_options::overwrite_existing);
  fs::copy_file(right, store, fs::copy_options::overwrite_existing);
  fs::resize_file(store, 1024 + 1024);  // one slot
  open();
  write_region(*database_, *create("notes", true), add_atom);  // makes the file grow
  forget(engine(), "notes", {{8}}, Force::No);
  EXPECT_EQ(repaired(), "regions 1; region keys 1; atoms 1, 2, 4, 7; keys 1" + rest);
  close();
  fs::copy_file(right, store, fs::copy_options::overwrite_existing);
  EXPECT_EQ(repaired(), "regions 1; region keys 1; atoms 1, 2, 4, 7; keys 1, 2, 4" + rest);
  close();
  fs::copy_file(older, store, fs::copy_options::overwrite_existing);
  EXPECT_EQ(repaired(), "regions 1; region keys 1; atoms 1, 2, 4, 7; keys 1, 2, 7" + rest);
}

TEST_F(RepairTest, DamagedKeysAreNoErasure) {
  create_filled("notes", true);
  const std::string kept = keep();
  const std::pair<size_t, size_t> kBlock(0, 4096), kFirstKey(1536, 1);
  const std::string rest =
      "; edges 1|causes, 1|similar_to; policies 1; pairs 1; keyed 1; bindings annseg_id:1";
  const std::pair<std::string (*)(const std::string&), std::string> stores[] = {
      {RegionKeyStore::path_beside,
       "regions 1, 2; region keys 1; atoms 1, 2, 4; keys 1, 2, 3, 4" + rest + "; tree 1"},
      {AtomKeyStore::path_beside, "regions 1, 2; region keys 1, 2; atoms 1, 4; keys 1; policies 1; keyed 1"},
  };
  for (const auto& [path_beside, expected] : stores)
    for (const auto& [begin, size] : {kBlock, kFirstKey}) {
      close();
      set_files(kept);
      const std::string store = path_beside(key_path()), right = read_file(store);
      write_file(store, std::string(right).replace(begin, size, size, '\xFF'));
      work_beside_damage();
      write_file(store, right);
      EXPECT_EQ(repaired(), expected) << begin;
    }
}

// An older database does not name a slot that is damaged. The newer one does.
TEST_F(RepairTest, ASlotThatWasDamagedWhileNobodyNeededItIsNoErasure) {
  create_filled("notes", true);
  close();
  const std::string store = AtomKeyStore::path_beside(key_path()), older = read_file(builder_.path);
  open();
  write_region(*database_, *create("notes", true), add_atom);
  const std::string expected = contents();
  close();
  const std::string newer = read_file(builder_.path), right = read_file(store);
  write_file(builder_.path, older);
  write_file(store, std::string(right).replace(1024 + 3 * 1024, 1024, 1024, '\xFF'));
  open();
  close();
  write_file(builder_.path, newer);
  open();
  close();
  write_file(store, right);
  EXPECT_EQ(repaired(), expected);
}

// Only one of the two copies has the key. What is left in the other one would say that there is none.
TEST_F(RepairTest, AKeyThatIsDamagedWhileTheDatabaseIsOpenIsNoErasure) {
  create_filled("notes", true);
  const std::string kept = keep();
  for (const auto path_beside : {RegionKeyStore::path_beside, AtomKeyStore::path_beside})
    for (const size_t damaged_copies : {1, 2}) {
      restore(kept);
      const std::string store = path_beside(key_path());
      const size_t size = damaged_copies * 512;
      write_file(store, read_file(store).replace(2048 - size, size, size, '\xFF'));
      const std::string failure = failure_of([&] {
        create("notes", true);
        count(engine(), "notes");
      });
      EXPECT_NE(failure.find("no valid copy"), std::string::npos) << failure;
    }
}

TEST_F(RepairTest, ARegionWhoseKeyIsDamagedLetsOthersBegin) {
  create("damaged", true);
  create("notes", true);
  close();
  const std::string store = RegionKeyStore::path_beside(key_path());
  write_file(store, read_file(store).replace(1024, 1024, 1024, '\xFF'));
  open();
  EXPECT_NO_THROW(write_region(*database_, *create("notes", true), add_atom));
}

// It is away for a moment, at any time and for any length. What somebody does then succeeds, or fails and has
// been done or not. Nothing else is lost, and no answer lacks anything.
TEST_F(RepairTest, ADiskThatIsAwayErasesNothing) {
  create_filled("notes", true);
  const std::string kept = keep();
  const std::string store_names[] = {RegionKeyStore::path_beside(key_path()),
                                     AtomKeyStore::path_beside(key_path()), builder_.path};
  const std::string rest = "; edges 1|causes, 1|similar_to; policies 1; pairs 1; keyed 1";
  const std::string segment = "; bindings annseg_id:1; tree 1";
  const std::pair<std::function<void()>, std::string> cases[] = {
      {[&] { EXPECT_EQ(count(engine(), "notes"), 2); }, kFilledEncrypted},
      {[&] { forget(engine(), "notes", {{2}}); },
       "regions 1; region keys 1; atoms 1; keys 1; policies 1; keyed 1"},
      {[&] { write_region(*database_, *create("notes", true), add_atom); },
       "regions 1; region keys 1; atoms 1, 2, 4; keys 1, 2, 3, 4" + rest + segment},
      {[&] { create("other", true); },
       "regions 1, 2; region keys 1, 2; atoms 1, 2; keys 1, 2, 3" + rest + segment},
      {[&] { drop_region(engine(), "notes"); }, ""},
  };
  for (const std::string& store : store_names)
    for (const auto& [work, done] : cases)
      for (const int count : {2, 1000})
        for (int after = 0;; ++after) {
          SCOPED_TRACE(testing::Message() << store << ": " << count << " reads fail after " << after);
          close();
          set_files(kept);
          std::string failure;
          {
            const FailingReads failing({.path = store, .after = after, .count = count});
            failure = failure_of([&] {
              open();
              create("notes", true);
              work();
            });
            close();
            if (!FailingReads::happened()) break;
          }
          const std::string left = repaired();
          if (left != done) {
            EXPECT_EQ(left, failure.empty() ? done : kFilledEncrypted) << failure;
          }
          if (HasFailure()) return;
        }
}

// Whoever repeats the call finds no atom any more, but the key.
TEST_F(RepairTest, WhoForgetsHearsOfAKeyThatStays) {
  create_filled("notes", true);
  {
    const FailingReads failing({.path = AtomKeyStore::path_beside(key_path()), .end = 4096});
    for (int i = 0; i < 2; ++i) try {
        forget(engine(), "notes", {{2}});
        FAIL();
      } catch (const MemError& error) {
        EXPECT_NE(error.storage()->remedy().find("keys of it may still be on the disk"), std::string::npos);
      }
  }
  const std::string done = "regions 1; region keys 1; atoms 1; keys 1; policies 1; keyed 1";
  EXPECT_EQ(forget(engine(), "notes", {{2}}).rows_deleted, 0);
  EXPECT_EQ(contents(), done);
  EXPECT_EQ(repaired(), done);
}

// The part may come back, as after another cable. Until then only who needs a key there fails.
TEST_F(RepairTest, ALostPartOfAKeyStoreIsNoErasure) {
  create_filled("notes", true);
  const std::string kept = keep();
  const std::pair<std::string (*)(const std::string&), std::string> stores[] = {
      {RegionKeyStore::path_beside,
       "regions 1, 2; region keys 1, 2; atoms 1, 2, 4; keys 1, 2, 3, 4; edges 1|causes, 1|similar_to; "
       "policies 1; pairs 1; keyed 1; bindings annseg_id:1; tree 1"},
      {AtomKeyStore::path_beside,
       "regions 1, 2; region keys 1, 2; atoms 1, 4; keys 1, 4; policies 1; keyed 1"},
  };
  for (const auto& [path_beside, expected] : stores) {
    close();
    set_files(kept);
    {
      const FailingReads failing({.path = path_beside(key_path()), .end = 4096});
      work_beside_damage();
    }
    EXPECT_EQ(repaired(), expected);
  }
}

// Only who needs the page fails. But nobody knows which keys its atoms have, so none passes for a stray one,
// and no new one is made: it might take the slot of one that an older file lacks.
TEST_F(RepairTest, ADamagedPageShutsNobodyElseOut) {
  const std::string table = create_filled("notes", true)->atom_table;
  const PageId page = database_->begin_read()->open_tree(table).root;
  close();
  std::string bytes = read_file(builder_.path);
  bytes[page_offset(page) + 100] ^= 1;
  write_file(builder_.path, bytes);
  open();
  EXPECT_EQ(database_->keys().scan_atom_slots().size(), 3);
  EXPECT_NO_THROW(create_filled("others", false));
  EXPECT_NE(failure_of([&] { sql("SELECT id FROM " + table); }), "");

  create_encrypted_region(engine(), "sealed", std::make_shared<MockEmbedder>(4));
  EXPECT_EQ(failure_of([&] { write_region(*database_, *resolve_region(engine(), "sealed"), add_atom); }),
            "I/O error: encrypted regions get no new keys, since the memories could not be checked when they "
            "were opened");
}

}  // namespace
}  // namespace vorlane
