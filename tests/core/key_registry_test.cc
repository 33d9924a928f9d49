#include "core/key_registry.h"

#include <fmt/format.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <functional>
#include <future>
#include <optional>
#include <thread>

#include "support/failure.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Compared with a database that names no key.
struct ComparedRegistry : KeyRegistry {
  explicit ComparedRegistry(const std::string& path)
      : KeyRegistry(path, path + ".vorlane-keys", 7, RegionStoreKeys()) {
    repair_region_store({});
    repair_atom_store({});
  }
};

class KeyRegistryTest : public testing::Test {
 protected:
  ComparedRegistry make() { return ComparedRegistry(folder_ / "data.db"); }

  const TemporaryFolder folder_;
  const WrappedKey wrapped_ = aes_kw_wrap(Key32(), Key32());
};

TEST_F(KeyRegistryTest, KeepsKeysBesideTheKeyFile) {
  for (const auto& [name, permissions] : {std::pair("data.db", 0664), {"data.db.vorlane-keys", 0440}}) {
    write_file(folder_ / name, "");
    fs::permissions(folder_ / name, fs::perms(permissions));
  }
  {
    ComparedRegistry registry = make();
    EXPECT_EQ(registry.reserve_atom_key(10, wrapped_), (KeyRef{10, 0, 1}));
    EXPECT_EQ(registry.reserve_region_key(20, Key32()), (KeyRef{20, 0, 1}));
  }
  for (const char* store : {"data.db.vorlane-atomkeys", "data.db.vorlane-regions"})  // for who can use both
    EXPECT_EQ(fs::status(folder_ / store).permissions(), fs::perms(0660));

  ComparedRegistry registry = make();
  EXPECT_EQ(registry.unwrap_region_key(*registry.find_region_key({20, 0, 1})), Key32());
  EXPECT_EQ(registry.scan_region_slots(), (std::vector<KeyRef>{{20, 0, 1}}));
  EXPECT_EQ(registry.scan_atom_slots(), (std::vector<KeyRef>{{10, 0, 1}}));
  EXPECT_EQ(registry.live_atom_keys({{{10, 0, 1}, {10, 0, 2}, {11, 0, 1}, {10, 1, 1}}}),
            (std::vector<KeyRef>{{10, 0, 1}}));

  const auto outcomes = registry.read_atom_slot_records({{0, 256}});
  EXPECT_EQ(std::get<SlotRecord>(outcomes[0]).owner_id, 10);
  EXPECT_STREQ(std::get<StorageError>(outcomes[1]).what(),
               "region key store is corrupt: atom slot 256 out of bounds");
}

// Root makes the stores of a database whose key file is somebody else's. Whoever could use both files goes
// on, and only the owner of the database may get a store whose keys he cannot read. While the key file is
// moved away, nobody knows who can: then all may who write to the database.
TEST_F(KeyRegistryTest, ShutsNobodyOutWhenRootMakesAStore) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  constexpr uid_t kOwner = 4711, kOwnerOfKeys = 4712, kOther = 4713;
  constexpr gid_t kGroup = 4714, kOtherGroup = 4715;
  const std::string database = folder_ / "data.db", keys = folder_ / "data.db.vorlane-keys",
                    store = folder_ / "data.db.vorlane-regions";
  const auto give = [](const std::string& path, mode_t permissions, uid_t owner, gid_t group) {
    write_file(path, "");
    fs::permissions(path, fs::perms(permissions));
    ASSERT_EQ(chown(path.c_str(), owner, group), 0);
  };
  const auto may = [](const std::string& path, int access) { return eaccess(path.c_str(), access) == 0; };
  const auto check = [&](uid_t user, const std::vector<gid_t>& groups, bool were_keys_away) {
    SCOPED_TRACE(testing::Message() << "user " << user << " in " << testing::PrintToString(groups));
    ASSERT_EQ(setgroups(groups.size(), groups.data()) + setegid(user) + seteuid(user), 0);
    const bool reads_keys = may(keys, R_OK), writes = may(database, R_OK | W_OK);
    const bool reads_store = may(store, R_OK), can_work = may(store, R_OK | W_OK);
    ASSERT_EQ(seteuid(0) + setegid(0) + setgroups(0, nullptr), 0);
    EXPECT_TRUE(can_work || !reads_keys || !writes);
    EXPECT_TRUE(reads_keys || !reads_store || user == kOwner || (were_keys_away && writes));
  };
  fs::permissions(folder_ / "", fs::perms(0755));
  for (const mode_t of_database : {0600, 0640, 0644, 0660, 0664, 0666})
    for (const mode_t of_keys : {0400, 0640, 0644})
      for (const gid_t group_of_keys : {kGroup, kOtherGroup})
        for (const bool are_keys_away : {false, true}) {
          SCOPED_TRACE(fmt::format("{:o}, keys {:o} of group {}{}", of_database, of_keys, group_of_keys,
                                   are_keys_away ? ", moved away" : ""));
          give(database, of_database, kOwner, kGroup);
          give(keys, of_keys, kOwnerOfKeys, group_of_keys);
          if (are_keys_away) fs::rename(keys, keys + ".moved");
          make().reserve_region_key(1, {});
          if (are_keys_away) fs::rename(keys + ".moved", keys);
          for (const uid_t user : {kOwner, kOwnerOfKeys, kOther})
            for (const std::vector<gid_t>& groups :
                 {{}, {kGroup}, {kOtherGroup}, std::vector{kGroup, kOtherGroup}})
              check(user, groups, are_keys_away);
          fs::remove(store);
        }
}

TEST_F(KeyRegistryTest, NeedsKeysAndAStore) {
  KeyRegistry without_keys("", folder_ / "keys", 7, std::nullopt);
  const std::string disabled = "per-region cryptographic erasure is not enabled for this database";
  ComparedRegistry registry = make();
  const std::string atoms =
      "I/O error: atom key store '" + (folder_ / "data.db.vorlane-atomkeys") + "' is missing";
  const std::string missing =
      "I/O error: No such file or directory (os error 2): " + (folder_ / "data.db.vorlane-");
  const struct {
    std::function<void(KeyRegistry&)> call;
    std::string message;  // when no key was ever reserved
  } cases[] = {
      {[](KeyRegistry& keys) {
         KeyLifecycleGuard guard(keys, {});
         keys.erase_atom_keys(guard, {{{1, 0, 1}}});
       },
       atoms},
      {[](KeyRegistry& keys) { keys.read_atom_keys({{0}}); }, missing + "atomkeys"},
      {[](KeyRegistry& keys) { keys.read_region_keys({{0}}); }, missing + "regions"},
  };
  for (const auto& [call, message] : cases) {
    EXPECT_EQ(failure_of([&] { call(without_keys); }), disabled);
    EXPECT_EQ(failure_of([&] { call(registry); }), message);
  }
  EXPECT_EQ(folder_.count_files(), 0);
  try {
    registry.scan_region_slots();
    ADD_FAILURE();
  } catch (const StorageError& error) {
    EXPECT_EQ(error.io_error().code, ENOENT);
  }
}

// Notes what it is told, and hands out values that note when they end.
class Witness : public AtomObserver, public RegionObserver {
 public:
  explicit Witness(std::string& notes) : notes_(notes) {}

  void atoms_changed(std::span<const int64_t> atom_ids) override {
    for (const int64_t id : atom_ids) notes_ += fmt(id, "erased");
  }
  Deferred region_changed(int64_t region_id) override {
    notes_ += fmt(region_id, "changed");
    return value(region_id);
  }

 private:
  static std::string fmt(int64_t id, const char* what) { return std::to_string(id) + " " + what + ", "; }
  Deferred value(int64_t id) {
    return Deferred(this, [id, notes = &notes_](void*) { *notes += fmt(id, "ended"); });
  }

  std::string& notes_;
};

TEST_F(KeyRegistryTest, TellsObserversAndDefersTheirValues) {
  std::string notes;
  ComparedRegistry registry = make();
  const auto witness = std::make_shared<Witness>(notes);
  registry.add_atom_observer(witness);
  registry.add_region_observer(witness);
  registry.add_atom_observer(std::make_shared<Witness>(notes));  // gone at once
  const std::vector<KeyRef> atoms = {registry.reserve_atom_key(1, wrapped_),
                                     registry.reserve_atom_key(2, wrapped_)};
  const KeyRef region = registry.reserve_region_key(3, Key32());
  {
    KeyLifecycleGuard guard(registry, {});
    registry.erase_atom_keys(guard, atoms);
    registry.erase_region_key(guard, region);
    EXPECT_NE(failure_of([&] { registry.erase_region_key(guard, {4, 1, 1}); }), "");
    EXPECT_EQ(notes, "1 erased, 2 erased, 3 changed, 4 changed, ");
    notes.clear();
  }
  EXPECT_EQ(notes, "3 ended, 4 ended, ");
}

TEST_F(KeyRegistryTest, CountsWhatIsInUse) {
  ComparedRegistry registry = make();
  {
    const AtomsInUseGuard first = registry.mark_atoms_in_use({1, 2});
    const RegionInUseGuard second = registry.mark_region_in_use(3);
    {
      const AtomsInUseGuard again = registry.mark_atoms_in_use({1});
    }
    EXPECT_EQ(failure_of([&] { registry.check_atoms_not_in_use({{4, 1}}); }),
              "memory atom 1 is in use by an external callback");
    EXPECT_EQ(failure_of([&] { registry.check_region_not_in_use(3); }),
              "memory region 3 is in use by another operation");
  }
  registry.check_atoms_not_in_use({{1, 2}});
  registry.check_region_not_in_use(3);
}

TEST_F(KeyRegistryTest, ALongReadKeepsOnlyThoseWaitingWhoChangeKeys) {
  ComparedRegistry registry = make();
  std::timed_mutex memory_graph;
  const auto change_keys = [&] { KeyLifecycleGuard(registry, MemoryGraphLock(memory_graph)); };
  const auto run = [](auto work) { return std::async(std::launch::async, work); };
  {
    std::optional long_read = registry.share_lifecycle();
    const auto writer = run(change_keys);
    std::this_thread::sleep_for(100ms);
    const auto others = run([&] {
      const MemoryGraphLock plain_write(memory_graph);
      const SharedKeyLifecycle short_read = registry.share_lifecycle();
    });
    EXPECT_EQ(others.wait_for(10s), std::future_status::ready);
    EXPECT_EQ(writer.wait_for(0s), std::future_status::timeout);
    long_read.reset();
  }

  // Beside long reads that overlap it has its turn as well.
  std::atomic<bool> is_done = false;
  std::vector<std::future<void>> readers;
  for (int i = 0; i < 3; ++i)
    readers.push_back(run([&, i] {
      std::this_thread::sleep_for(i * 40ms);
      while (!is_done) {
        const SharedKeyLifecycle read = registry.share_lifecycle();
        std::this_thread::sleep_for(120ms);
      }
    }));
  const auto writer = run(change_keys);
  EXPECT_EQ(writer.wait_for(10s), std::future_status::ready);
  is_done = true;
}

}  // namespace
}  // namespace vorlane
