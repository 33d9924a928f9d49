#include <cinttypes>
#include <cstdio>

#include "base/random.h"
#include "mem/erase/evict.h"
#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/read/fetch.h"
#include "mem/read/verify.h"
#include "mem/recall/recall.h"
#include "mem/write/remember_keyed.h"
#include "mem/write/update_payload.h"

namespace vorlane {
namespace {

// A random word, or a key, that is only kept with each byte inverted, so that looking for it does not leave
// it anywhere.
class Mark {
 public:
  Mark() {
    for (const uint8_t byte : random_bytes<24>()) inverted_.push_back(static_cast<char>(~('a' + byte % 26)));
  }
  explicit Mark(const WrappedKey& key) {
    for (const uint8_t byte : key) inverted_.push_back(static_cast<char>(~byte));
  }

  // The word often enough to outlast what the allocator writes into a freed block.
  Text text() const {
    SecretBytes bytes(4 * inverted_.size());
    volatile char* const out = bytes.data();  // byte by byte: a wide register would keep the word
    for (size_t i = 0; i < bytes.size(); ++i) out[i] = static_cast<char>(~inverted_[i % inverted_.size()]);
    return Text::secret(view(bytes));
  }

  bool is_in(std::string_view bytes) const {
    return !std::ranges::search(bytes, inverted_, [](char a, char b) {
              return a == static_cast<char>(~b);
            }).empty();
  }

  // In all that the process can write to, freed or not.
  bool is_in_memory() {
    std::istringstream maps(read_file("/proc/self/maps"));
    for (std::string line; std::getline(maps, line);) {
      uintptr_t begin, end;
      char rights[5];
      std::sscanf(line.c_str(), "%" SCNxPTR "-%" SCNxPTR " %4s", &begin, &end, rights);
      if (rights[1] != 'w') continue;
      for (uintptr_t at = begin; at < end; at += buffer_.size() - inverted_.size())
        if (is_in(copy_memory(at, std::min(end - at, buffer_.size())))) return true;
    }
    return false;
  }

 private:
  // Through the file, since the heap may have shrunk meanwhile.
  std::string_view copy_memory(uintptr_t address, size_t size) {
    memory_.clear();
    memory_.seekg(static_cast<std::streamoff>(address))
        .read(buffer_.data(), static_cast<std::streamsize>(size));
    return {buffer_.data(), static_cast<size_t>(memory_.gcount())};
  }

  std::string inverted_;
  // Made beforehand, so that they take the place of nothing that was freed.
  std::ifstream memory_{"/proc/self/mem", std::ios::binary};
  std::string buffer_ = std::string(1 << 20, 0);
};

TEST_F(MemoryTest, SealedTextIsLeftNeitherInMemoryNorInFiles) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer lets nobody read freed memory";
#endif
  Mark mark;
  const auto write_marked = [&](const char* region) {
    const NewAtom atom{
        .kind = "note", .text = mark.text(), .payload = JsonObject{{mark.text(), mark.text()}}};
    const int64_t id = remember(engine(), region, atom);
    remember_batch(engine(), region, {&atom, 1});
    remember_if_absent_keyed(engine(), region, atom, mark.text());
    remember_replacing_keyed(engine(), region, note("other"), mark.text());
    remember_replacing_keyed(engine(), region, atom, mark.text());
    update_atom_payload(engine(), region, id, mark.text());
  };

  create("sealed", true);
  write_marked("sealed");
  EXPECT_FALSE(mark.is_in_memory());
  for (const auto& file : std::filesystem::directory_iterator(folder_ / "live"))
    EXPECT_FALSE(mark.is_in(read_file(file.path()))) << file.path();

  create("plain", false);
  write_marked("plain");
  EXPECT_TRUE(mark.is_in_memory()) << "the search must be able to find it";
}

TEST_F(MemoryTest, ForgottenTextCannotBeHadAgain) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer lets nobody read freed memory";
#endif
  Mark mark;
  create("sealed", true);
  remember(engine(), "sealed", {.kind = "note", .text = mark.text(), .payload = mark.text()});
  remember(engine(), "sealed", note("kept"));
  EXPECT_EQ(fetch(engine(), "sealed", {.payload_filter = mark.text()}).size(), 1U);
  EXPECT_EQ(evict(engine(), "sealed", EvictPredicateMatch{"other"}), 0U);
  EXPECT_EQ(recall_mmr(engine(), "sealed", {.text = mark.text()}, {}).size(), 2U);
  const std::vector<KeyRef> keys = database_->keys().scan_atom_slots();
  Mark key(read_atom_key_records(*database_, keys).front().value());
  const std::string file_with_row = read_file(builder_.path);

  EXPECT_EQ(forget(engine(), "sealed", {{1}}).erased_count, 1U);
  EXPECT_FALSE(mark.is_in_memory());
  EXPECT_FALSE(key.is_in_memory());
  for (const auto& file : std::filesystem::directory_iterator(folder_ / "live")) {
    const std::string bytes = read_file(file.path());
    EXPECT_FALSE(mark.is_in(bytes) || key.is_in(bytes)) << file.path();
  }

  // Not even somebody who kept the sealed row, and has the passphrase and the key files.
  close();
  write_file(builder_.path, file_with_row);
  database_ = builder_.open();
  EXPECT_EQ(verify_without_model(*database_, "sealed", {{1}}).front().verdict, AtomVerdict::KeyErased);
  EXPECT_EQ(fetch_without_model(*database_, "sealed", {}).size(), 1U);
}

}  // namespace
}  // namespace vorlane
