#include <cmath>
#include <map>
#include <thread>

#include "base/clock.h"
#include "mem/access_log.h"
#include "mem/edges/link.h"
#include "mem/erase/erase_atoms.h"
#include "mem/erase/evict.h"
#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/recall/recall.h"
#include "mem/region/drop.h"
#include "mem/region/stored_region.h"
#include "mem/write/remember_keyed.h"
#include "support/faults.h"
#include "support/refused_allocation.h"

namespace vorlane {
namespace {

// "2 rows, keys 1 2, kept 4"
std::string text_of(const ErasureReceipt& receipt) {
  std::string text = fmt::format("{} rows", receipt.rows_deleted);
  if (!receipt.slots_erased.empty()) text += ", keys";
  for (const SlotErasure& erasure : receipt.slots_erased) {
    EXPECT_EQ(erasure.new_gen, erasure.old_gen + 1);
    text += fmt::format(" {}", erasure.atom_id);
  }
  if (!receipt.immutable_skipped.empty())
    text += fmt::format(", kept {}", fmt::join(receipt.immutable_skipped, " "));
  EXPECT_EQ(receipt.erased_count, receipt.slots_erased.size());
  EXPECT_EQ(receipt.fsync, receipt.erased_count > 0);
  EXPECT_EQ(receipt.readback_confirmed, receipt.erased_count > 0);
  return text;
}

// Four ways to erase the atoms 1 and 2 of "notes". Each tells how many atoms it took, keys included.
uint64_t erased(const ErasureReceipt& receipt) {
  return receipt.cryptographic_erasure ? receipt.erased_count : receipt.rows_deleted;
}
uint64_t (*const kWays[])(MemoryEngine&) = {
    [](MemoryEngine& engine) { return erased(forget(engine, "notes", {{1, 2}})); },
    [](MemoryEngine& engine) { return erased(forget_without_model(engine.database(), "notes", {{1, 2}})); },
    [](MemoryEngine& engine) { return erased(forget_with_dependents(engine, "notes", {{1}})); },
    [](MemoryEngine& engine) { return evict(engine, "notes", EvictPredicateMatch{"old"}); },
};

// 2 was derived from 1, and 4, which is immutable, from 3. 5 belongs to "other".
class EraseTest : public NotesTest {
 protected:
  EraseTest() {
    remember_if_absent_keyed(engine(), "notes", note("a", R"("old")"), "key");
    remember(engine(), "notes", note("b", R"("old")"), {{1}});
    remember(engine(), "notes", note("c"));
    remember(engine(), "notes", {.kind = "rule", .text = "d", .immutable = true}, {{3}});
    remember(engine(), "other", note("e"));
    link(engine(), "notes", {3, 1, EdgeKind::DependsOn});
    close();
    prepared_ = keep_files("prepared");
    open_prepared();
  }

  void open_prepared() {
    close();
    set_files(prepared_);
    open();
    attach();
  }

  // Every row that is left must open, and no key may be left over.
  std::string ids() const {
    std::vector<int64_t> ids;
    for (const char* region : {"notes", "other"})
      for (const AtomInRow& atom : atoms_in_rows(*database_, *resolve_region(engine(), region)))
        ids.push_back(atom.id);
    std::ranges::sort(ids);
    EXPECT_EQ(key_owners(*database_), encrypted() ? ids : std::vector<int64_t>());
    return fmt::format("{}", fmt::join(ids, " "));
  }

  static std::string with_keys(std::string rows, std::string_view keys) {
    return encrypted() ? rows.append(", keys ").append(keys) : rows;
  }

 private:
  std::string prepared_;
};
INSTANTIATE_TEST_SUITE_P(, EraseTest, testing::Bool(), kind_of_region);

TEST_P(EraseTest, ReceiptSaysWhatForgetDid) {
  expire(1);
  const ErasureReceipt receipt = forget(engine(), "Notes", {{4, 1, 5, 99, 1, 4}});
  EXPECT_EQ(text_of(receipt), with_keys("1 rows", "1") + ", kept 4");
  EXPECT_EQ(receipt.cryptographic_erasure, encrypted());
  EXPECT_EQ(receipt.algorithm, encrypted() ? "AES-256-KW(RFC3394)" : "");
  EXPECT_EQ(receipt.wrapped_key_size, encrypted() ? 40U : 0U);
  EXPECT_EQ(receipt.scope_caveat.size(), 447U);
  EXPECT_EQ(ids(), "2 3 4 5");
  EXPECT_EQ(sql("SELECT src_id, dst_id FROM memory_edges"), "4|3");
  EXPECT_EQ(sql("SELECT atom_id FROM memory_idempotency"), "");

  cripple(2);
  EXPECT_EQ(text_of(forget(engine(), "notes", {{2, 4}}, Force::Yes)),
            encrypted() ? "2 rows, keys 4" : "1 rows");
  EXPECT_EQ(ids(), "3 5");
}

TEST_P(EraseTest, CascadeTakesAllDependentsOrNone) {
  const auto cascade = [&](std::vector<int64_t> roots, Force force = Force::No) {
    std::string text;
    const std::string failure =
        failure_of([&] { text = text_of(forget_with_dependents(engine(), "notes", roots, force)); });
    return text + failure;
  };
  EXPECT_EQ(cascade({1, 3}), "atom 4 is not live and mutable in region 'notes'");
  EXPECT_EQ(cascade({1, 5}), "cascade root 5 belongs to region 'other', not 'notes'");
  EXPECT_EQ(ids(), "1 2 3 4 5");

  sql("INSERT INTO memory_edges VALUES (1, 2, 'derived_from', 1, NULL), (5, 2, 'derived_from', 1, NULL)");
  EXPECT_EQ(cascade({2, 99}), with_keys("2 rows", "1 2"));
  EXPECT_EQ(cascade({3}, Force::Yes), with_keys("2 rows", "3 4"));
  EXPECT_EQ(ids(), "5");
}

TEST_F(MemoryTest, CascadeIsBounded) {
  const RegionHandle region = create("notes", false);
  remember_batch(engine(), "notes", std::vector(kMaxCascadeAtoms + 1, note("n")));
  sql(fmt::format("INSERT INTO memory_edges SELECT id, id / 2, 'derived_from', 1, NULL FROM {} WHERE id > 1",
                  region->atom_table));
  EXPECT_EQ(failure_of([&] { forget_with_dependents(engine(), "notes", {{1}}); }),
            "dependent forget exceeds the work limit of 10000");
  forget(engine(), "notes", {{10'001}});
  EXPECT_EQ(forget_with_dependents(engine(), "notes", {{1}}).rows_deleted, kMaxCascadeAtoms);
}

TEST_P(EraseTest, ForgetWithoutModelLooksAtTheTablesFirst) {
  const auto forget_failure = [&](int64_t id) {
    return failure_of([&] { forget_without_model(*database_, "notes", {&id, 1}); });
  };
  sql("DROP TABLE memory_similarity_edges");
  EXPECT_EQ(forget_failure(1), "");
  sql("CREATE TABLE memory_similarity_edges (id INTEGER PRIMARY KEY)");
  EXPECT_EQ(
      forget_failure(2),
      "memory maintenance cannot safely erase atoms: table 'memory_similarity_edges' lacks src_id, dst_id");
  sql("DROP TABLE memory_edges");
  EXPECT_EQ(forget_failure(2),
            "memory maintenance cannot safely erase atoms: required table 'memory_edges' is missing");
  EXPECT_EQ(forget_failure(4), "");
  EXPECT_EQ(ids(), "2 3 4 5");
}

TEST_P(EraseTest, EachPolicyEvictsItsAtoms) {
  const char* bad_fraction = "LRU keep fraction must be finite and in (0, 1]";
  const char* bad_thresholds =
      "low-importance eviction thresholds must be finite and confidence must be between 0 and 1";
  const std::pair<EvictionPolicy, std::string> cases[] = {
      {EvictStale{1'000'000'000}, "1: 2 3 4 5"},
      {EvictStale{INT64_MAX}, "0: 1 2 3 4 5"},
      {EvictLru{1}, "0: 1 2 3 4 5"},
      {EvictLru{0.5F}, "1: 1 2 4 5"},
      {EvictLru{0.3F}, "2: 1 4 5"},
      {EvictLru{2 / 3.F}, "1: 1 2 4 5"},  // as floats, 1 - 2/3 is less than 1/3
      {EvictExpired{}, "1: 1 3 4 5"},
      {EvictLowImportance{1, 0.75F}, "1: 2 3 4 5"},
      {EvictLowImportance{0, 1}, "0: 1 2 3 4 5"},
      {EvictPurgeRegion{}, "4: 5"},
      {EvictPredicateMatch{"old"}, "2: 3 4 5"},
      {EvictPredicateMatch{nullptr}, "1: 1 2 4 5"},
      {EvictStale{0}, "stale eviction age must be greater than zero"},
      {EvictLru{0}, bad_fraction},
      {EvictLru{NAN}, bad_fraction},
      {EvictLowImportance{INFINITY, 1}, bad_thresholds},
      {EvictLowImportance{0, 1.5F}, bad_thresholds},
  };
  for (const auto& [policy, expected] : cases) {
    open_prepared();
    sql(fmt::format("UPDATE {} SET created_at = '2001-01-01', accessed_at = '2001-01-01'",
                    notes()->atom_table));
    for (const char* change :
         {"access_count = 4 - id WHERE id IN (2, 3)", "confidence = 0.5 WHERE id IN (1, 4)"})
      sql(fmt::format("UPDATE {} SET {}", notes()->atom_table, change));
    expire(2);
    expire(4);
    AccessLog::of(*database_).note(notes()->id, {{1, 1, 1, 1, 2}}, wall_clock_micros());
    uint64_t evicted = 0;
    const std::string failure = failure_of([&] { evicted = evict(engine(), "notes", policy); });
    EXPECT_EQ(failure.empty() ? fmt::format("{}: {}", evicted, ids()) : failure, expected);
  }
}

TEST_P(EraseTest, RefusedCallErasesNothing) {
  for (const auto erase : kWays) {
    open_prepared();
    if (encrypted()) {
      const AtomsInUseGuard in_use = database_->keys().mark_atoms_in_use({2});
      EXPECT_EQ(failure_of([&] { erase(engine()); }), "memory atom 2 is in use by an external callback");
    }
    {
      Connection other(database_);
      const Transaction writing = Transaction::write(other);
      EXPECT_TRUE(failure_of([&] { erase(engine()); }).ends_with("a write transaction is already active"));
      EXPECT_EQ(ids(), "1 2 3 4 5");

      // With nothing to erase there is nothing to wait for.
      EXPECT_EQ(text_of(forget(engine(), "notes", {{4}})), "0 rows, kept 4");
      EXPECT_EQ(text_of(forget_with_dependents(engine(), "notes", {{99}})), "0 rows");
      EXPECT_EQ(evict(engine(), "notes", EvictExpired{}), 0U);
    }
    EXPECT_EQ(erase(engine()), 2U);
    EXPECT_EQ(ids(), "3 4 5");
  }
}

class SealedEraseTest : public EraseTest {
 protected:
  bool has_rows() const { return !sql("SELECT id FROM memory_atoms_d8_cosine_enc WHERE id = 1").empty(); }
  bool has_keys() const { return key_owners(*database_).front() == 1; }

  // Lets the n-th call of the system, or allocation, fail while atom 1 is erased, for every n.
  template <class Failure>
  void fail_everywhere(const std::function<void()>& erase) {
    open_prepared();
    for (int n = 0;; ++n) {
      SCOPED_TRACE(n);
      std::string failure;
      {
        const Failure failing(n);
        failure = failure_of(erase);
        if (!Failure::happened()) {
          EXPECT_EQ(failure, "");
          return;
        }
      }
      if (has_rows()) {
        EXPECT_NE(failure, "");
        EXPECT_TRUE(has_keys());
      } else if (has_keys()) {
        EXPECT_TRUE(failure.starts_with("I/O error")) << failure;
        if (!database_->txn_manager().reopen_required()) {
          // Whoever repeats the call may meet other atoms, and other keys in the old places.
          create("third", true);
          attach();
          remember(engine(), "notes", note("f", R"("old")"));
          EXPECT_EQ(failure_of(erase), "");
          EXPECT_FALSE(has_keys());
        } else {
          EXPECT_NE(failure_of(erase), "");
        }
        reopen();
        EXPECT_FALSE(has_keys());
      }
      if (HasFailure()) return;
      if (!has_rows() || database_->txn_manager().reopen_required()) open_prepared();
    }
  }
};
INSTANTIATE_TEST_SUITE_P(, SealedEraseTest, testing::Values(true), kind_of_region);

TEST_P(SealedEraseTest, TakesAllOrNothingWheneverThePowerGoes) {
  // By the atoms that are left: their edges, and the atoms that have an idempotency key.
  const std::map<std::string, std::string> whole = {{"1 2 3 4 5", "2|1, 3|1, 4|3; 1"}, {"3 4 5", "4|3; "}};
  bool normal = false;
  for (const auto erase : kWays) {
    normal = !normal;
    bool promised = false;
    const auto prepare = [&] {
      builder_.sync_mode = normal ? SyncMode::Normal : SyncMode::Full;
      open_prepared();
    };
    const auto run = [&] {
      promised = failure_of([&] { erase(engine()); }).empty();
      close();
    };
    const auto inspect = [&] {
      builder_.sync_mode = SyncMode::Off;
      open();
      attach();
      const std::string left = ids();
      EXPECT_TRUE(!promised || left == "3 4 5") << left;
      EXPECT_EQ(sql("SELECT src_id, dst_id FROM memory_edges") + "; " +
                    sql("SELECT atom_id FROM memory_idempotency"),
                whole.at(left));
    };
    for_each_power_cut(prepare, run, inspect, {{.contents = true}});
  }
}

// Who repeats a call that failed behind its commit finds no atom any more, or others. That alone is no
// success.
TEST_P(SealedEraseTest, SuccessMeansThatTheKeysAreGone) {
  int version = 0;
  std::vector<std::function<void()>> ways = {
      [&] { drop_region(engine(), "notes"); },
      [&] { remember_replacing_keyed(engine(), "notes", note(std::to_string(++version)), "key"); },
  };
  for (const auto erase : kWays) ways.push_back([&, erase] { erase(engine()); });
  builder_.sync_mode = SyncMode::Normal;
  for (size_t way = 0; way < ways.size(); ++way) {
    SCOPED_TRACE(way);
    fail_everywhere<FailingCall>(ways[way]);
    fail_everywhere<FailingAllocation>(ways[way]);
  }
}

// The disk goes away within a remember, and cannot erase its key. That key is gone after the next success,
// and the atom that has got its id is not.
TEST_P(SealedEraseTest, SuccessTakesTheKeysOfFailedWritesAlong) {
  int left = 0;
  for (int n = 0;; ++n) {
    SCOPED_TRACE(n);
    {
      const PowerCut away(n, {});
      failure_of([&] { remember(engine(), "notes", note("lost")); });
      if (!PowerCut::happened()) break;
    }
    if (!database_->txn_manager().reopen_required()) {
      left += key_owners(*database_).size() > 5;
      const int64_t id = remember(engine(), "notes", note("new"));
      EXPECT_FALSE(recall(engine(), "notes", {.text = "new"}).empty());
      forget(engine(), "notes", {{4711}});
      EXPECT_EQ(key_owners(*database_), (std::vector<int64_t>{1, 2, 3, 4, 5, id}));
      EXPECT_EQ(recall(engine(), "notes", {.text = "new"}).front().id, id);
    }
    open_prepared();
  }
  EXPECT_GT(left, 0);
}

// Another thread writes between the choice and the erasure.
TEST_P(EraseTest, ChoosesAnewWhenAtomsHaveChanged) {
  if (GetParam()) return;  // there the writer would wait for the end of the choice
  int choices = 0;
  const auto choose = [&](const RegionView&) {
    if (++choices == 1) std::jthread([&] { remember(engine(), "notes", note("f"), {{1}}); });
    return Selection{{1}};
  };
  erase_selected(engine().database(), *stored_region(engine().database(), "notes"), choose);
  EXPECT_EQ(choices, 2);
}

}  // namespace
}  // namespace vorlane
