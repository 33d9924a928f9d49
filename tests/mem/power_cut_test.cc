#include <map>

#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/read/fetch.h"
#include "mem/recall/recall.h"
#include "mem/write/remember_keyed.h"
#include "mem/write/update_payload.h"
#include "support/faults.h"

namespace vorlane {
namespace {

struct SealedWrite {
  const char* name;
  void (*run)(MemoryEngine&);
  const char* after;
};

constexpr const char* kBefore = "1 old, 2 kept;  bound 1";

const SealedWrite kWrites[] = {
    {"Remember", [](MemoryEngine& engine) { remember(engine, "notes", note("new"), {{2}}); },
     "1 old, 2 kept, 3 new; 3>2 derived_from bound 1"},
    {"Batch",
     [](MemoryEngine& engine) { remember_batch(engine, "notes", std::vector{note("a"), note("b")}); },
     "1 old, 2 kept, 3 a, 4 b;  bound 1"},
    {"IfAbsent",
     [](MemoryEngine& engine) { remember_if_absent_keyed(engine, "notes", note("new"), "other"); },
     "1 old, 2 kept, 3 new;  bound 1, 3"},
    {"Replace", [](MemoryEngine& engine) { remember_replacing_keyed(engine, "notes", note("new"), "key"); },
     "2 kept, 3 new;  bound 3"},
    {"UpdatePayload", [](MemoryEngine& engine) { update_atom_payload(engine, "notes", 2, 7); },
     "1 old, 2 kept 7;  bound 1"},
    {"Forget", [](MemoryEngine& engine) { forget(engine, "notes", std::vector<int64_t>{2}, Force{false}); },
     "1 old;  bound 1"},
};

class SealedWriteTest : public MemoryTest, public testing::WithParamInterface<SealedWrite> {
 protected:
  SealedWriteTest() {
    create("notes", true);
    remember_replacing_keyed(engine(), "notes", note("old"), "key");
    remember(engine(), "notes", note("kept"));
    close();
    prepared_ = keep_files("prepared");
  }

  void open_prepared(SyncMode mode) {
    close();
    set_files(prepared_);
    builder_.sync_mode = mode;
    open();
    create("notes", true);
  }

  // What a new opening finds. Every row must open with its key, and no key may be left over.
  std::string contents() {
    builder_.sync_mode = SyncMode::Off;
    reopen();
    const std::vector<AtomInRow> atoms = atoms_in_rows(*database_, *create("notes", true));
    EXPECT_TRUE(std::ranges::equal(key_owners(*database_), atoms, {}, {}, &AtomInRow::id));
    return fmt::format("{}; {} bound {}", text_of(atoms), text_of(fetch_edges(engine(), "notes", {})),
                       sql("SELECT atom_id FROM memory_idempotency ORDER BY atom_id"));
  }

  void expect_recall_to_know_the_rows() {
    const auto known = [](const std::vector<AtomHit>& hits) {
      std::map<int64_t, JsonValue> payloads;
      for (const AtomHit& hit : hits) payloads[hit.id] = hit.payload;
      return payloads;
    };
    EXPECT_TRUE(known(recall(engine(), "notes", {.text = "old"})) == known(fetch(engine(), "notes", {})));
  }

 private:
  std::string prepared_;
};
INSTANTIATE_TEST_SUITE_P(, SealedWriteTest, testing::ValuesIn(kWrites),
                         [](const auto& info) { return info.param.name; });

TEST_P(SealedWriteTest, IsWholeOrAbsentWheneverThePowerGoes) {
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal}) {
    bool promised = false;
    const auto run = [&] {
      promised = failure_of([&] { GetParam().run(engine()); }).empty() && mode == SyncMode::Full;
      close();
    };
    const auto inspect = [&] {
      const std::string found = contents();
      EXPECT_TRUE(found == GetParam().after || (found == kBefore && !promised)) << found;
      EXPECT_EQ(contents(), found);
      EXPECT_EQ(database_->begin_read()->generation(), 0) << "commits of the second opening";
    };
    for_each_power_cut([&] { open_prepared(mode); }, run, inspect, {{.contents = true}});
  }
}

// Unlike after a power cut, the clean-up goes on here, and must not erase the key of a row that was
// committed.
TEST_P(SealedWriteTest, IsWholeOrAbsentWhicheverCallFails) {
  for (const SyncMode mode : {SyncMode::Full, SyncMode::Normal}) {
    bool happened = true;
    for (int n = 0; happened && !HasFailure(); ++n) {
      open_prepared(mode);
      expect_recall_to_know_the_rows();
      std::string failure;
      {
        const FailingCall failing(n);
        failure = failure_of([&] { GetParam().run(engine()); });
        happened = FailingCall::happened();
      }
      if (!database_->txn_manager().reopen_required()) expect_recall_to_know_the_rows();
      const std::string found = contents();
      EXPECT_TRUE(found == GetParam().after || (found == kBefore && !failure.empty()))
          << found << " after call " << n << ": " << failure;
    }
  }
}

}  // namespace
}  // namespace vorlane
