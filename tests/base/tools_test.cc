#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cmath>
#include <numeric>
#include <random>
#include <thread>

#include "base/attachments.h"
#include "base/float_digits.h"
#include "base/lru_map.h"
#include "base/quote.h"
#include "base/scratch.h"
#include "base/sort.h"
#include "base/stack.h"
#include "base/storage_error.h"
#include "base/utf8.h"
#include "base/worker_pool.h"
#include "support/few_threads.h"

namespace vorlane {
namespace {

TEST(StorageError, Texts) {
  const StorageError tampered(StorageError::PageTampered, 7);
  const struct {
    StorageError error;
    const char* message;
    const char* debug;
  } cases[] = {
      {tampered, "page page:7 failed MAC verification: data has been tampered with",
       "PageTampered(PageId(7))"},
      {StorageError(StorageError::InvalidMagic, 1, 0xABCD),
       "invalid magic number: expected 0x00000001, found 0x0000ABCD",
       "InvalidMagic { expected: 1, found: 43981 }"},
      {StorageError(StorageError::NamedTableHashCollision, "a", "b", 0xAB),
       "table name a collides with existing table b in commit-slot hash 0x000000ab",
       "NamedTableHashCollision { requested: \"a\", existing: \"b\", hash: 171 }"},
      {StorageError(StorageError::Io, IoError::from_errno(2)),
       "I/O error: No such file or directory (os error 2)",
       "Io(Os { code: 2, message: \"No such file or directory\" })"},
      {StorageError(StorageError::AuditFailureAfterOperation, "backup", tampered),
       "backup completed, but audit logging failed: page page:7 failed MAC verification: data has been "
       "tampered "
       "with",
       "AuditFailureAfterOperation { operation: \"backup\", source: PageTampered(PageId(7)) }"},
      {StorageError(StorageError::AtomInUse, 5), "memory atom 5 is in use by an external callback",
       "AtomInUse { atom_id: 5 }"},
      // A field that was forgotten costs the text, not the error.
      {StorageError(StorageError::KeyTooLarge, 5), "key too large: {} bytes (max {})",
       "KeyTooLarge {{ size: {}, max: {} }}"},
  };
  for (const auto& [error, message, debug] : cases) {
    EXPECT_STREQ(error.what(), message);
    EXPECT_EQ(error.debug_text(), debug);
  }
}

TEST(Utf8, RefusesWhatIsNoCharacter) {
  for (const char* text : {"", "plain", "é€\U0001F600", "12345678é", "\xEF\xBF\xBD"})
    EXPECT_TRUE(is_utf8(text));
  for (const char* bytes :
       {"\x80", "\xC0\x80", "\xE0\x80\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "ab\xC3", "\xFF"})
    EXPECT_FALSE(is_utf8(bytes)) << debug_quote(bytes);
  EXPECT_EQ(to_utf8_lossy("a\xF0\x9F\x98z\xFF"), "a\uFFFDz\uFFFD");
  EXPECT_EQ(trim_white_space(" \u00A0\u3000 a b\u2003\n"), "a b");
  EXPECT_EQ(debug_quote("a\"\\\t\u00A0é\x01"), "\"a\\\"\\\\\\t\\u{a0}é\\u{1}\"");
  EXPECT_EQ(debug_quote("\U0001FAE8\U0001FAE9"), "\"\U0001FAE8\\u{1fae9}\"");  // the second is of Unicode 16
}

TEST(FloatDigits, AreShortest) {
  const struct {
    double value;
    const char* digits;
    int point;
  } cases[] = {{0, "0", 1},       {0.1, "1", 0},       {-1234.5, "12345", 4},
               {1e300, "1", 301}, {5e-324, "5", -323}, {0.30000000000000004, "30000000000000004", 0}};
  for (const auto& [value, digits, point] : cases) {
    const FloatDigits split(value);
    EXPECT_EQ(split.digits(), digits);
    EXPECT_EQ(split.point(), point);
    EXPECT_EQ(split.negative(), value < 0);
  }
  EXPECT_EQ(FloatDigits(0.1F).digits(), "1");
}

TEST(Sort, IsStableAndSafeForAnyOrder) {
  std::mt19937 random(1);
  for (const size_t count : {0, 1, 1024, 1025, 5000}) {
    std::vector<double> keys(count);
    for (double& key : keys) key = random() % 50;
    const auto order =
        sorted_order(count, [&](uint32_t a, uint32_t b) { return keys[a] < keys[b]; }, nullptr);
    LargeVector<uint32_t> expected(count);
    std::iota(expected.begin(), expected.end(), 0);
    std::stable_sort(expected.begin(), expected.end(),
                     [&](uint32_t a, uint32_t b) { return keys[a] < keys[b]; });
    EXPECT_EQ(order, expected);

    for (size_t i = 0; i < count; i += 3) keys[i] = NAN;  // no strict weak order any more
    stable_sort_by_moving(keys, std::less<>(), nullptr);
    EXPECT_EQ(keys.size(), count);
  }
  CancelFlag flag;
  flag.trip();
  std::vector<int> items(3);
  EXPECT_THROW(stable_sort(items, std::less<>(), &flag), StorageError);
}

TEST(LruMap, DropsTheOldest) {
  LruMap<int> map(2);
  map.put("a", 1);
  map.put("b", 2);
  EXPECT_EQ(*map.find("a"), 1);
  map.put("c", 3);
  EXPECT_EQ(map.find("b"), nullptr);
  EXPECT_EQ(map.put("a", 4), 4);
  EXPECT_EQ(*map.find("c"), 3);
  EXPECT_EQ(map.size(), 2);
}

TEST(Scratch, KeepsItsBuffersAndNests) {
  const std::string* first;
  {
    Scratch<std::string> outer;
    first = &*outer;
    Scratch<std::string> inner;
    EXPECT_NE(first, &*inner);
  }
  Scratch<std::string> again;
  EXPECT_EQ(first, &*again);
}

TEST(Attachments, KeepOneObjectOfEachType) {
  Attachments attachments;
  attachments.get<int>() = 5;
  attachments.get<std::string>() = "five";
  EXPECT_EQ(attachments.get<int>(), 5);
  EXPECT_EQ(attachments.get<std::string>(), "five");
}

size_t recurse_until_low(size_t depth) {
  if (stack_is_low()) return depth;
  volatile char frame[1024] = {};
  return recurse_until_low(depth + 1) + frame[0];
}

TEST(Stack, IsLowBeforeItEnds) {
  size_t depth = 0;
  std::thread([&] { depth = recurse_until_low(0); }).join();
  EXPECT_GT(depth, 100);
}

TEST(WorkerPool, RunsAllAndReportsTheFirstFailure) {
  std::atomic<size_t> sum = 0;
  const auto add_inner = [&](size_t) { sum += 1; };
  parallel_for(1000, [&](size_t i) {
    sum += i;
    if (i % 100 == 0) parallel_for(5, add_inner);
  });
  EXPECT_EQ(sum, 1000 * 999 / 2 + 50);

  const auto fail = [](size_t i) { throw std::out_of_range(std::to_string(i)); };
  EXPECT_THROW(parallel_for(10, fail), std::out_of_range);

  EXPECT_TRUE(holds_with_few_threads([&] {  // and in a new process
    sum = 0;
    parallel_for(100, add_inner);
    return sum == 100;
  }));
}

// The workers of the parent may be anywhere when it forks, and the child has none of them.
TEST(WorkerPool, ServesForkedChildren) {
  const auto work = [] { parallel_for(100, [](size_t) {}); };
  for (int round = 0; round < 100; ++round) {
    work();
    const pid_t child = fork();
    if (child == 0) {
      alarm(10);
      work();
      _exit(0);
    }
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_EQ(status, 0);
  }
}

}  // namespace
}  // namespace vorlane
