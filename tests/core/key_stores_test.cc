#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <numeric>
#include <set>

#include "base/byte_order.h"
#include "core/atom_store.h"
#include "core/region_store.h"
#include "support/failure.h"
#include "support/faults.h"
#include "support/hex.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;

constexpr uint64_t kFileId = 0x1122334455667788;

HmacSha256 counting_key() {
  Key32 key;
  std::iota(key.begin(), key.end(), uint8_t{0});
  return HmacSha256(key);
}

// Every four bytes of an owner's wrapped key are its mark, which no other bytes of a store look like.
std::string mark(int64_t owner) {
  std::string bytes;
  append_le<uint32_t>(bytes, 0xC0DE0000 + static_cast<uint32_t>(owner));
  return bytes;
}
WrappedKey wrapped(int64_t owner) {
  WrappedKey key;
  for (size_t i = 0; i < key.size(); ++i) key[i] = static_cast<uint8_t>(mark(owner)[i % 4]);
  return key;
}

std::vector<NewKey> new_keys(int64_t first, int64_t last) {
  std::vector<NewKey> keys;
  for (int64_t owner = first; owner <= last; ++owner) keys.push_back({owner, wrapped(owner)});
  return keys;
}

class KeyStoresTest : public testing::Test {
 protected:
  SlotFileIdentity identity() const { return {path_, kFileId, counting_key()}; }

  // Writes a record over one copy of a slot.
  void put(uint32_t slot, int copy, const SlotRecord& record) {
    std::string bytes = read_file(path_);
    bytes.replace(1024 + 1024 * slot + 512 * copy, 512, view(record.encode(counting_key())));
    write_file(path_, bytes);
  }

  const TemporaryFolder folder_;
  const std::string path_ = folder_ / "store";
};

TEST_F(KeyStoresTest, GoldenBytes) {
  const KeyStoreHeader header{.magic = AtomKeyStore::kKind.magic, .binding = kFileId, .slot_count = 256};
  SlotRecord record{SlotState::Live, 5, 7, {}};
  record.wrapped_key.fill(0xAB);
  const struct {
    SecretBytes bytes;
    const char* fields;
  } cases[] = {
      {header.encode(counting_key()),
       "534d5441010000008877665544332211000100000100000000000000"
       "8c47b68997ebece273087bb0787af7fa174b1db8c0e427e3bdd3409af3fb3b34"},
      {record.encode(counting_key()),
       "0100000005000000000000000700000000000000"
       "abababababababababababababababababababababababababababababababababababababababab"
       "6ba6c8a5b04ebca537330a50d9645f82f47a8b3c55ba1355a66f9e050a7c8f19"},
  };
  for (const auto& [bytes, fields] : cases) {
    std::string expected = from_hex(fields);
    expected.resize(512);
    EXPECT_EQ(to_hex(view(bytes)), to_hex(expected));
  }
}

TEST_F(KeyStoresTest, AtomSlotsAreUsedAgain) {
  AtomKeyStore store = AtomKeyStore::open_or_create(identity());
  EXPECT_EQ(fs::file_size(path_), 263168);
  const auto keys = store.reserve(new_keys(10, 12));
  EXPECT_EQ(keys, (std::vector<KeyRef>{{10, 0, 1}, {11, 1, 1}, {12, 2, 1}}));

  EXPECT_EQ(store.erase({{keys[1], keys[0]}}), (std::vector<SlotErasure>{{1, 11, 1, 2}, {0, 10, 1, 2}}));
  EXPECT_TRUE(store.erase({{keys[0]}}).empty());
  EXPECT_EQ(store.reserve(new_keys(13, 14)), (std::vector<KeyRef>{{13, 0, 3}, {14, 1, 3}}));
  EXPECT_TRUE(store.erase({{keys[0]}}).empty());
  EXPECT_EQ(store.file().read(0).record, (SlotRecord{SlotState::Live, 13, 3, wrapped(13)}));

  store.reserve(new_keys(15, 15 + 252));
  EXPECT_EQ(store.reserve(new_keys(1, 1)).front(), (KeyRef{1, 256, 1}));
  EXPECT_EQ(fs::file_size(path_), 1024 + 512 * 1024);
  EXPECT_EQ(AtomKeyStore::open(identity()).reserve(new_keys(2, 2)).front(), (KeyRef{2, 257, 1}));

  store.reserve(new_keys(1000, 2023));  // the file grows once, however many they are
  EXPECT_EQ(fs::file_size(path_), 1024 + 1536 * 1024);
  EXPECT_EQ(KeyStoreHeader::decode(read_file(path_), counting_key())->generation, 3);
}

TEST_F(KeyStoresTest, RegionsTakeTheLowestSlot) {
  RegionKeyStore store = RegionKeyStore::open_or_create(identity());
  EXPECT_EQ(fs::file_size(path_), 66560);
  for (uint32_t i = 0; i < 64; ++i) EXPECT_EQ(store.reserve({i, wrapped(i)}), (KeyRef{i, i, 1}));
  store.erase({7, 7, 1});
  store.erase({3, 3, 1});
  store.erase({3, 3, 1});
  EXPECT_EQ(store.reserve({70, wrapped(70)}), (KeyRef{70, 3, 3}));
  EXPECT_EQ(store.reserve({71, wrapped(71)}), (KeyRef{71, 7, 3}));
  EXPECT_EQ(store.reserve({72, wrapped(72)}), (KeyRef{72, 64, 1}));
  EXPECT_EQ(fs::file_size(path_), 1024 + 128 * 1024);
}

// None of these changes anything.
TEST_F(KeyStoresTest, RefusesToEraseWhatWasNeverThere) {
  AtomKeyStore atoms = AtomKeyStore::open_or_create(identity());
  RegionKeyStore regions = RegionKeyStore::open_or_create({folder_ / "regions", kFileId, counting_key()});
  const std::vector<KeyRef> keys = atoms.reserve(new_keys(10, 12));
  atoms.erase({{keys[2]}});
  regions.reserve({20, wrapped(20)});
  const std::string corrupt = "region key store is corrupt: ";
  const struct {
    std::function<void()> erase;
    const char* message;
  } cases[] = {
      {[&] { atoms.erase({{keys[0], {11, 1, 2}}}); }, "atom slot 1 holds atom 11 at gen 1 not 2"},
      {[&] { atoms.erase({{keys[0], {12, 2, 2}}}); }, "atom slot 2 is tombstoned at gen 2 before 3"},
      {[&] { atoms.erase({{keys[0], {13, 3, 1}}}); }, "forget of atom slot 3 which holds no live key"},
      {[&] { atoms.erase({{keys[0], {13, 256, 1}}}); }, "atom slot 256 out of bounds"},
      {[&] { atoms.erase({{keys[0], keys[0]}}); }, "duplicate atom slot 0 in tombstone batch"},
      {[&] { regions.erase({21, 0, 1}); }, "slot 0 holds region 20 not 21"},
      {[&] { regions.erase({20, 0, 3}); }, "slot 0 holds region 20 at gen 1 not 3"},
      {[&] { regions.erase({20, 1, 1}); }, "forget of slot 1 which holds no live key"},
  };
  for (const auto& [erase, message] : cases) EXPECT_EQ(failure_of(erase), corrupt + message);
  EXPECT_EQ(atoms.file().live_keys(), (std::vector<KeyRef>{keys[0], keys[1]}));
  EXPECT_EQ(regions.file().live_keys(), (std::vector<KeyRef>{{20, 0, 1}}));
}

TEST_F(KeyStoresTest, OpensWhatIsDamagedInOneCopy) {
  AtomKeyStore::open_or_create(identity()).reserve(new_keys(10, 10));
  const std::string intact = read_file(path_);
  const auto header = [](uint32_t slots, uint64_t generation) {
    return KeyStoreHeader{AtomKeyStore::kKind.magic, kFileId, slots, generation}.encode(counting_key());
  };
  const std::string corrupt = "region key store is corrupt: ";
  const std::string no_header = corrupt + "no valid atom-store header copy (wrong key or corrupt store)";
  const struct {
    const char* damage;
    std::function<void(std::string&)> apply;
    std::string message;
    uint64_t slots;
  } cases[] = {
      {"first header", [](std::string& bytes) { bytes[8] ^= 1; }, "", 256},
      {"both headers", [](std::string& bytes) { bytes[8] ^= 1, bytes[512 + 8] ^= 1; }, "", 256},
      {"headers of before a growth",
       [&](std::string& bytes) {
         for (const size_t copy : {0, 512}) bytes.replace(copy, 512, view(header(0, 1)));
       },
       "", 256},
      {"another database",
       [&](std::string& bytes) {
         const KeyStoreHeader other{AtomKeyStore::kKind.magic, 1, 256};
         for (const size_t copy : {0, 512}) bytes.replace(copy, 512, view(other.encode(counting_key())));
       },
       no_header, 0},
      {"newer header", [&](std::string& bytes) { bytes.replace(512, 512, view(header(12, 9))); }, "", 12},
      {"older header", [&](std::string& bytes) { bytes.replace(512, 512, view(header(12, 0))); }, "", 256},
      {"half a growth", [](std::string& bytes) { bytes += std::string(5000, 'x'); }, "", 256},
      {"missing slots", [](std::string& bytes) { bytes.resize(1024 + 10 * 1024 + 7); }, "", 10},
      {"no slots", [](std::string& bytes) { bytes.resize(1023); }, corrupt + "atom store smaller than header",
       0},
      {"one copy", [](std::string& bytes) { bytes[1024 + 5 * 1024 + 20] ^= 1; }, "", 256},
      {"both copies",
       [](std::string& bytes) { bytes[1024 + 5 * 1024 + 20] ^= 1, bytes[1536 + 5 * 1024 + 20] ^= 1; }, "",
       256},
  };
  for (const auto& [damage, apply, message, slots] : cases) {
    std::string bytes = intact;
    apply(bytes);
    write_file(path_, bytes);
    EXPECT_EQ(failure_of([&] { AtomKeyStore::open(identity()); }), message) << damage;
    if (!message.empty()) continue;
    EXPECT_EQ(fs::file_size(path_), 1024 + 1024 * slots) << damage;
    EXPECT_EQ(AtomKeyStore::open(identity()).file().live_keys(), (std::vector<KeyRef>{{10, 0, 1}})) << damage;
  }
  fs::remove(path_);
  EXPECT_EQ(failure_of([&] { AtomKeyStore::open(identity()); }),
            "I/O error: atom key store '" + path_ + "' is missing");
  EXPECT_FALSE(fs::exists(path_));
}

// Opening completes what was left half done in either copy, and a slot at the end of its generations rests.
TEST_F(KeyStoresTest, OpeningSettlesSlots) {
  constexpr uint64_t kLast = SlotFile::kLastGeneration;
  const SlotRecord free, live{SlotState::Live, 10, 7, wrapped(10)};
  const auto tombstone = [](uint64_t generation) {
    return SlotRecord{SlotState::Tombstone, 0, generation, {}};
  };
  SlotRecord unknown = live;
  unknown.state = SlotState{3};
  const struct {
    SlotRecord copies[2];
    SlotRecord settled;
    uint32_t next;  // the slot that the next key gets
  } cases[] = {
      {{free, free}, free, 0},
      {{free, live}, live, 1},
      {{live, live}, live, 1},
      {{live, tombstone(8)}, tombstone(8), 0},
      {{tombstone(8), free}, tombstone(8), 0},
      {{tombstone(6), unknown}, tombstone(8), 0},
      {{unknown, unknown}, tombstone(kLast), 1},
      {{tombstone(kLast - 1), tombstone(kLast - 1)}, tombstone(kLast - 1), 0},
      {{tombstone(kLast), tombstone(kLast)}, tombstone(kLast), 1},
  };
  for (const auto& [copies, settled, next] : cases) {
    fs::remove(path_);
    AtomKeyStore::open_or_create(identity());
    for (const int copy : {0, 1}) put(0, copy, copies[copy]);
    AtomKeyStore store = AtomKeyStore::open(identity());
    EXPECT_EQ(store.file().read(0).record, settled);
    const std::string bytes = read_file(path_).substr(1024, 1024);
    EXPECT_TRUE(settled.state == SlotState::Live || bytes.substr(0, 512) == bytes.substr(512));
    EXPECT_EQ(store.reserve(new_keys(11, 11)).front().slot, next);
  }
}

// Where the database awaits them, and where nobody has compared the two yet.
TEST_F(KeyStoresTest, LeavesDamagedKeysUntilTheyAreErased) {
  const std::vector<KeyRef> keys = AtomKeyStore::open_or_create(identity()).reserve(new_keys(10, 11));
  const std::string intact = read_file(path_);
  for (const bool both_copies : {false, true}) {
    for (const auto& awaited :
         {std::shared_ptr<const AwaitedSlots>(), std::make_shared<const AwaitedSlots>(AwaitedSlots{0})}) {
      std::string damaged = intact;
      for (const int copy : {0, 1})
        if (copy == 1 || both_copies) damaged[1024 + 512 * copy + 60] ^= 1;  // in its tag
      write_file(path_, damaged);
      SlotFileIdentity identity = this->identity();
      identity.awaited = awaited;
      AtomKeyStore store = AtomKeyStore::open(identity);
      store.erase({{keys[1]}});
      EXPECT_EQ(read_file(path_).substr(1024, 1024), damaged.substr(1024, 1024));
      store.erase({{keys[0]}});
      EXPECT_EQ(read_file(path_).find(mark(10)), std::string::npos);
      EXPECT_EQ(AtomKeyStore::open(this->identity()).reserve(new_keys(12, 12)).front(), (KeyRef{12, 0, 3}));
    }
  }
}

std::vector<KeyRef> reserve_all(AtomKeyStore& store, const std::vector<NewKey>& keys) {
  return store.reserve(keys);
}
std::vector<KeyRef> reserve_all(RegionKeyStore& store, const std::vector<NewKey>& keys) {
  std::vector<KeyRef> reserved;
  for (const NewKey& key : keys) reserved.push_back(store.reserve(key));
  return reserved;
}
void erase_all(AtomKeyStore& store, const std::vector<KeyRef>& keys) { store.erase(keys); }
void erase_all(RegionKeyStore& store, const std::vector<KeyRef>& keys) {
  for (const KeyRef& key : keys) {
    const SlotRecord record = store.file().read(key.slot).record;
    if (record.state == SlotState::Live && record.owner_id != key.owner_id) continue;  // used again since
    store.erase(key);
  }
}

template <class Store>
class KeyStoreFaults : public KeyStoresTest {};
using Stores = testing::Types<AtomKeyStore, RegionKeyStore>;
TYPED_TEST_SUITE(KeyStoreFaults, Stores);

// A restore or a synchronised folder does this. The new file may hold keys of which the open store knows
// nothing.
TYPED_TEST(KeyStoreFaults, FollowsAFileThatTakesItsName) {
  for (const int64_t last : {int64_t{3}, int64_t{TypeParam::kKind.step} + 1}) {
    fs::remove(this->path_);
    TypeParam store = TypeParam::open_or_create(this->identity());
    const std::vector<KeyRef> first = reserve_all(store, new_keys(1, 1));

    SlotFileIdentity elsewhere = this->identity();
    fs::copy(this->path_, elsewhere.path += ".new");
    TypeParam other = TypeParam::open(elsewhere);
    std::vector<KeyRef> live = reserve_all(other, new_keys(2, last));
    fs::rename(elsewhere.path, this->path_);

    live.push_back(reserve_all(store, new_keys(1000, 1000)).front());
    erase_all(store, first);
    EXPECT_EQ(TypeParam::open(this->identity()).file().live_keys(), live);
  }
}

// The power goes while keys are erased and others reserved, and again while the next start repairs that. The
// store opens. A key is whole or gone without a trace, and where the call had returned, it is what the call
// said.
TYPED_TEST(KeyStoreFaults, PowerCutsLeaveKeysWholeOrGone) {
  const uint32_t step = TypeParam::kKind.step;
  const struct {
    int64_t before;  // so many keys, of the owners from 1 on
    std::vector<size_t> erased;
    int64_t added;
  } cases[] = {{0, {}, 2}, {3, {}, 2}, {3, {0, 2}, 0}, {3, {1}, 2}, {step, {}, 1}};
  for (const auto& [before, erased, added] : cases) {
    SCOPED_TRACE(testing::Message() << before << " keys, " << erased.size() << " erased, " << added
                                    << " added");
    fs::remove(this->path_);
    std::vector<KeyRef> old_keys;
    std::string old_bytes;
    if (before > 0) {
      TypeParam store = TypeParam::open_or_create(this->identity());
      old_keys = reserve_all(store, new_keys(1, before));
      old_bytes = read_file(this->path_);
    }
    std::vector<KeyRef> to_erase;
    for (const size_t index : erased) to_erase.push_back(old_keys[index]);

    bool erase_returned = false, reserve_returned = false;
    const auto set_file = [&](const std::string& bytes) {
      fs::remove(this->path_);
      if (!bytes.empty()) write_file(this->path_, bytes);
    };
    const auto run = [&] {
      erase_returned = reserve_returned = false;
      failure_of([&] {
        TypeParam store = TypeParam::open_or_create(this->identity());
        erase_all(store, to_erase);
        erase_returned = true;
        reserve_all(store, new_keys(before + 1, before + added));
        reserve_returned = true;
      });
    };
    const auto inspect = [&] {
      TypeParam store = TypeParam::open_or_create(this->identity());
      const std::string bytes = read_file(this->path_);
      std::set<int64_t> live;
      for (const KeyRef& key : store.file().live_keys()) {
        EXPECT_EQ(store.file().read(key.slot).record.wrapped_key, wrapped(key.owner_id));
        live.insert(key.owner_id);
      }
      for (int64_t owner = 1; owner <= before + added; ++owner) {
        const bool is_new = owner > before;
        const bool is_erased = std::ranges::count(erased, owner - 1) > 0;
        if (!live.contains(owner)) {
          EXPECT_TRUE(is_erased || (is_new && !reserve_returned)) << owner << " is lost";
          EXPECT_EQ(bytes.find(mark(owner)), std::string::npos) << owner;
        } else {
          EXPECT_FALSE(is_erased && erase_returned) << owner << " is still there";
        }
      }
      EXPECT_EQ(failure_of([&] { erase_all(store, to_erase); }), "");
    };
    for_each_power_cut([&] { set_file(old_bytes); }, run,
                       [&] {
                         const std::string cut = fs::exists(this->path_) ? read_file(this->path_) : "";
                         for_each_power_cut([&] { set_file(cut); },
                                            [&] { failure_of([&] { TypeParam::open(this->identity()); }); },
                                            inspect, {{}, {.torn_write = true}});
                       });
  }
}

// The disk goes away while the store is made, and is back for the next key. Then the power goes.
TYPED_TEST(KeyStoreFaults, KeepsItsNameHoweverItWasMade) {
  bool was_away = true;
  for (int n = 0; was_away; ++n) {
    SCOPED_TRACE(n);
    fs::remove(this->path_);
    std::vector<KeyRef> keys;
    {
      const PowerCut cut(n, {.directories = true});
      failure_of([&] { TypeParam::open_or_create(this->identity()); });
      was_away = PowerCut::happened();
      PowerCut::go_on();
      TypeParam store = TypeParam::open_or_create(this->identity());
      keys = reserve_all(store, new_keys(1, 1));
    }
    ASSERT_TRUE(fs::exists(this->path_));
    EXPECT_EQ(TypeParam::open(this->identity()).file().live_keys(), keys);
  }
}

// Else the key would seem to be gone until the machine starts again, and no later opening would erase it.
TYPED_TEST(KeyStoreFaults, AFailedFlushShowsWhatTheDiskHas) {
  TypeParam store = TypeParam::open_or_create(this->identity());
  erase_all(store, reserve_all(store, new_keys(1, 1)));
  const std::vector<KeyRef> keys = reserve_all(store, new_keys(2, 2));
  {
    const PowerCut disk_is_gone(1, {});  // after the tombstone was written
    EXPECT_NE(failure_of([&] { erase_all(store, keys); }), "");
  }
  EXPECT_EQ(TypeParam::open(this->identity()).file().live_keys(), keys);
}

// The message calls the store corrupt, whatever has kept it from taking a key.
TYPED_TEST(KeyStoreFaults, ADiskThatTakesNoWritesIsNoDamage) {
  TypeParam store = TypeParam::open_or_create(this->identity());
  const PowerCut disk_is_gone(0, {});
  try {
    reserve_all(store, new_keys(1, 1));
    FAIL();
  } catch (const StorageError& error) {
    EXPECT_NE(error.remedy().find("do it again"), std::string::npos) << error.what();
  }
}

// Whichever call fails, the store goes on: the erasure succeeds when it is repeated, and a reservation that
// failed leaves no key.
TYPED_TEST(KeyStoreFaults, FailingCallsAreSurvived) {
  for (int n = 0;; ++n) {
    SCOPED_TRACE(n);
    fs::remove(this->path_);
    TypeParam store = TypeParam::open_or_create(this->identity());
    std::vector<KeyRef> keys = reserve_all(store, new_keys(1, 3));
    const std::vector<KeyRef> to_erase(keys.begin(), keys.begin() + 2);
    std::string erase_failure, reserve_failure;
    {
      const FailingCall failing(n);
      erase_failure = failure_of([&] { erase_all(store, to_erase); });
      reserve_failure = failure_of([&] { reserve_all(store, new_keys(4, 4)); });
      if (!FailingCall::happened()) break;
    }
    EXPECT_NE(erase_failure.empty(), reserve_failure.empty());
    erase_all(store, to_erase);
    reserve_all(store, new_keys(5, 5));

    std::set<int64_t> live;
    for (const KeyRef& key : TypeParam::open(this->identity()).file().live_keys()) live.insert(key.owner_id);
    EXPECT_EQ(live, reserve_failure.empty() ? std::set<int64_t>({3, 4, 5}) : std::set<int64_t>({3, 5}));
    for (const int64_t owner : {1, 2, 4})
      EXPECT_EQ(read_file(this->path_).find(mark(owner)) != std::string::npos, live.contains(owner)) << owner;
  }
}

}  // namespace
}  // namespace vorlane
