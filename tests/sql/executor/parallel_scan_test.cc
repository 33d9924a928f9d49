#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <latch>
#include <thread>

#include "base/storage_error.h"
#include "base/worker_pool.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/stored_table.h"
#include "sql/parser/parse.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

constexpr int64_t kRows = 30'000;

// About a thousand leaves that nobody has committed. Among the rows from 10,000 on are many long ones.
StoredTable& large_table() {
  static StoredTable table = [] {
    StoredTable made({.name = "t",
                      .columns = {{.name = "id", .data_type = ValueTag::Integer},
                                  {.name = "a", .data_type = ValueTag::Integer, .position = 1},
                                  {.name = "body", .data_type = ValueTag::Text, .position = 2},
                                  {.name = "part", .data_type = ValueTag::Integer, .position = 3}},
                      .primary_key = {0, 3}});
    for (int64_t id = 0; id < kRows; ++id) {
      const size_t length = id / 2000 == 5 && id % 10 == 0 ? 20'000 : 200 + id % 7;
      made.insert({Value::integer(id), id % 11 == 0 ? Value() : Value::integer(id % 100),
                   Value::text(std::string(length, static_cast<char>('a' + id % 26))), Value::integer(0)});
    }
    return made;
  }();
  return table;
}

// What somebody gets who wants so many rows.
struct Reading {
  std::vector<Row> rows;
  std::string failure;
  uint64_t visits = 0;
};

template <class Read>
Reading read_with(const char* condition, Read read) {
  StoredTable& table = large_table();
  const Expr where = parse_stored_expression(condition);
  const TableRead plan(table.schema, {.where = &where}, {});
  const VisitScope visits(*table.txn);
  Reading reading;
  try {
    TableScan scan(*table.txn, plan, table.context);
    read(scan, reading.rows);
  } catch (const SqlError& error) {
    reading.failure = error.what();
  }
  reading.visits = visits.count();
  return reading;
}

Reading read_one_by_one(const char* condition, size_t wanted) {
  return read_with(condition, [&](TableScan& scan, std::vector<Row>& rows) {
    while (rows.size() < wanted && scan.next()) rows.push_back(scan.decode());
  });
}

Reading read_batches(const char* condition, size_t wanted,
                     const std::function<void(size_t)>& after_rows = {}) {
  return read_with(condition, [&](TableScan& scan, std::vector<Row>& rows) {
    scan.hand_to([&](Batch& batch) {
      for (const uint16_t place : batch.rows) {
        batch.read_row(place, rows.emplace_back());
        if (after_rows) after_rows(rows.size());
        if (rows.size() == wanted) return false;
      }
      return true;
    });
  });
}

TEST(ParallelScan, GivesWhatOneThreadGives) {
  std::string many_ranges = "id IN (0";
  for (int64_t id = 7; id < kRows; id += 7) many_ranges += ", " + std::to_string(id);
  many_ranges += ")";
  const struct {
    const char* where;
    size_t wanted, rows;
    bool fails = false;
  } cases[] = {
      {"TRUE", SIZE_MAX, kRows},
      {"id >= 500 AND id < 25000 AND a IS NULL", SIZE_MAX, 2227},
      {"length(body) > 1000", SIZE_MAX, 200},
      {"a < 0", SIZE_MAX, 0},
      {many_ranges.c_str(), SIZE_MAX, kRows / 7 + 1},
      {"TRUE", 11'000, 11'000},
      {"1 / (id - 20000) < 2 AND id + 9223372036854750000 > 0", SIZE_MAX, 20'000, true},
      {"1 / (id - 20000) < 2", 20'000, 20'000},
  };
  for (const auto& [where, wanted, rows, fails] : cases) {
    SCOPED_TRACE(where);
    const Reading alone = read_one_by_one(where, wanted), spread = read_batches(where, wanted);
    EXPECT_EQ(spread.rows.size(), rows);
    EXPECT_TRUE(std::ranges::equal(spread.rows, alone.rows, [](const Row& a, const Row& b) {
      return std::ranges::equal(a, b, values_identical);
    }));
    EXPECT_EQ(spread.failure, alone.failure);
    EXPECT_EQ(!spread.failure.empty(), fails);
    EXPECT_EQ(spread.visits,
              wanted == SIZE_MAX && !fails ? alone.visits : read_batches(where, wanted).visits);
  }
}

TEST(ParallelScan, GoesOnWhileThePoolIsTakenAndWithinAnother) {
  size_t inner_rows = 0;
  const auto read_nested = [&] {
    return read_batches("TRUE", SIZE_MAX,
                        [&](size_t rows) {
                          if (rows == 5000) inner_rows += read_batches("TRUE", SIZE_MAX).rows.size();
                        })
        .rows.size();
  };
  EXPECT_EQ(read_nested(), kRows);

  std::latch all_taken(static_cast<ptrdiff_t>(worker_count())), done(1);
  const std::jthread other([&] {
    parallel_for(worker_count(), [&](size_t) {
      all_taken.count_down();
      done.wait();
    });
  });
  all_taken.wait();
  EXPECT_EQ(read_nested(), kRows);
  done.count_down();
  EXPECT_EQ(inner_rows, 2 * kRows);
}

TEST(ParallelScan, EndsWhenItIsCancelledAndInAForkedChild) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "a worker may hold the sanitizer's lock for memory, which the child would wait for";
#endif
  std::shared_ptr<CancelFlag>& flag = large_table().txn->limits.cancel;
  flag = std::make_shared<CancelFlag>();
  EXPECT_THROW(read_batches("TRUE", SIZE_MAX, [&](size_t rows) { rows == 5000 ? flag->trip() : void(); }),
               StorageError);
  flag = nullptr;

  pid_t child = -1;
  try {
    EXPECT_EQ(read_batches("TRUE", SIZE_MAX, [&](size_t rows) { child = rows == 5000 ? fork() : child; })
                  .rows.size(),
              kRows);
  } catch (const StorageError& error) {
    if (child == 0) _exit(error.kind() == StorageError::DatabaseLocked ? 0 : 1);
    throw;
  }
  if (child == 0) _exit(1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace vorlane
