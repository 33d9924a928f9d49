#include <fmt/format.h>
#include <pthread.h>

#include <chrono>
#include <cmath>
#include <ctime>
#include <random>
#include <thread>

#include <gtest/gtest.h>

#include "base/worker_pool.h"
#include "core/builder.h"
#include "core/work_scope.h"
#include "sql/connection/connection.h"
#include "sql/eval/shortcuts.h"
#include "support/failure.h"
#include "support/without.h"

namespace vorlane {
namespace {

using namespace std::chrono_literals;

// `t` has some 400 leaves, enough for threads. Its first half lacks the column `late`, `f` gives another sum
// in another order, and a few rows are longer than a page. The last changes are not committed yet.
class Tables {
 public:
  Tables() {
    connection.execute("BEGIN");
    connection.execute(
        "CREATE TABLE t (id INTEGER PRIMARY KEY, a INTEGER, k INTEGER, r REAL, f REAL, n TEXT COLLATE "
        "NOCASE, "
        "p TEXT COLLATE RTRIM, w TEXT)");
    insert(0, kRows / 2);
    connection.execute("ALTER TABLE t ADD COLUMN late INTEGER DEFAULT 7");
    insert(kRows / 2, kRows);
    const ScriptOutcome outcome = connection.execute_script(
        "CREATE TABLE s (id INTEGER PRIMARY KEY, a INTEGER, r REAL, n TEXT);"
        "INSERT INTO s SELECT id, a, r, n FROM t WHERE id < 40; COMMIT; BEGIN;"
        "UPDATE t SET late = a, f = f / 3 WHERE id % 701 = 3; DELETE FROM t WHERE id BETWEEN 5000 AND 5100;"
        "INSERT INTO t (id, a, r) SELECT -1 - id, a, r FROM s");
    if (outcome.error) throw *outcome.error;
  }

  // The rows with their types and all digits, or the error.
  std::string answer(const std::string& sql, std::span<const Value> parameters) {
    std::string text;
    const std::string failure = failure_of([&] {
      for (const Row& row : connection.query_rows(sql, parameters)) {
        for (const Value& value : row) text += value.debug_text();
        text += "\n";
      }
    });
    return text + failure;
  }

  Connection connection{DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
                            .create_in_memory()};

 private:
  static constexpr int64_t kRows = 12'000;

  void insert(int64_t first, int64_t end) {
    const Value reals[] = {Value::real(0.0), Value::real(-0.0), Value::real(NAN), Value()};
    for (int64_t i = first; i < end; ++i)
      connection.execute(
          "INSERT INTO t (id, a, k, r, f, n, p, w) VALUES ($1, nullif($1 * 7 % 31, 4), $1 * 7919 % 9001, $2, "
          "1e9 / ($1 * 37 % 1009 + 1), nullif(substr('aAbB', $1 % 4 + 1, 1) || $1 % 13, 'b5'), "
          "'x' || $1 % 5 || substr('  ', 1, $1 % 3), $3 || $1 * 31 % 5003)",
          std::vector{Value::integer(i), i % 9 == 0 ? reals[i / 9 % 4] : Value::real(i % 23 / 2.0),
                      Value::text(std::string(i % 2500 == 7 ? 20'000 : 200, 'w'))});
  }
};

// Each has one parameter.
constexpr const char* kConditions[] = {
    "t.a * 3 + t.k % 7 > $1",
    "t.r >= $1 OR t.n = 'B3'",
    "t.late >= $1 AND t.p = 'x1'",
    "t.a NOT IN (1, 9, $1) AND t.w LIKE '%W1_'",
    "NOT (t.r BETWEEN $1 AND t.a) OR t.a IS NULL",
    "CASE WHEN t.a > 15 THEN t.r WHEN t.a > 9 THEN t.late ELSE $1 END < 8",
};

// They fail in several rows and ways, or would if a branch were evaluated that is not taken.
constexpr const char* kRiskyConditions[] = {
    "100 / (t.id - 6000) < $1 OR t.id * 1000000000000000 > 0",
    "t.a <> $1 AND 1000 / (t.id - 11000) < t.id * 1000000000000000",
    "CASE WHEN t.id <> 3000 THEN $1 / (t.id - 3000) ELSE 1 END >= 0",
};

constexpr const char* kQueries[] = {
    "SELECT id, a + r, late FROM t WHERE {}",
    "SELECT id, 7 / (id - 6000) FROM t WHERE {} LIMIT 20",
    "SELECT count(*), sum(k), sum(f), avg(f * a), min(n), max(p), min(r), count(DISTINCT n) FROM t WHERE {}",
    "SELECT sum((6000 - id) * 100000000000000) FROM t WHERE {}",  // overflows on its way, and comes back
    "SELECT n, r, count(late), sum(f), min(p) FROM t WHERE {} GROUP BY n, r",
    "SELECT k / 2, avg(f), max(length(w)) FROM t WHERE {} GROUP BY k / 2 HAVING count(*) > 1",
    "SELECT CASE WHEN id % 2 = 0 THEN a ELSE r END, count(*) FROM t WHERE {} GROUP BY 1",
    "SELECT DISTINCT p, n, r FROM t WHERE {}",
    "SELECT id FROM t WHERE {} ORDER BY n DESC, r",
    "SELECT id FROM t WHERE {} ORDER BY a LIMIT 25",
    "SELECT s.n, count(*), sum(t.f) FROM t JOIN s ON t.a = s.r WHERE {} GROUP BY s.n",
    "SELECT s.id, t.id FROM s FULL JOIN t ON t.n = s.n AND t.a = s.a AND ({})",
    "SELECT count(u.id), sum(u.f) FROM t LEFT JOIN t u ON u.k = t.id WHERE {}",
    "SELECT id, (SELECT sum(f) FROM t WHERE t.a = s.a AND ({})) FROM s",
    "SELECT count(*) FROM t u WHERE k IN (SELECT id FROM t WHERE {})",
    "SELECT n, a FROM t WHERE {} EXCEPT SELECT n, r FROM s",
    "SELECT sum(f) OVER (PARTITION BY n ORDER BY a) FROM t WHERE {}",
    "EXPLAIN SELECT n, count(*) FROM t WHERE {} GROUP BY n",
};

// Answers are compared without being printed: they have thousands of lines.
void expect_one_answer(Tables& open, Tables& committed, const std::string& sql, const Value& parameter) {
  SCOPED_TRACE(sql + " with " + parameter.debug_text());
  static int texts = 0;
  const auto newly_on_one_thread = [&] {
    const Without threads(Shortcuts::threads);
    return committed.answer(fmt::format("{} -- {}", sql, ++texts), {&parameter, 1});
  };
  const std::string expected = [&] {
    const Without loops(Shortcuts::column_loops);
    return newly_on_one_thread();
  }();
  EXPECT_TRUE(newly_on_one_thread() == expected);
  EXPECT_TRUE(committed.answer(sql, {&parameter, 1}) == expected);
  EXPECT_TRUE(committed.answer(sql, {&parameter, 1}) == expected) << "the second time";
  EXPECT_TRUE(open.answer(sql, {&parameter, 1}) == expected);
}

// `--gtest_random_seed` pairs queries and conditions otherwise.
TEST(Answers, DoNotTellHowAQueryWasRun) {
  Tables open, committed;
  committed.connection.execute("COMMIT");
  std::mt19937 random(GTEST_FLAG_GET(random_seed));
  const auto pick = [&](const auto& list) { return list[random() % std::size(list)]; };
  const Value other_types[] = {Value::real(7), Value::real(7.5), Value::text("7"), Value()};
  for (const char* query : kQueries) {
    const std::string sql = fmt::format(fmt::runtime(query), pick(kConditions));
    expect_one_answer(open, committed, sql, Value::integer(7));
    expect_one_answer(open, committed, sql, pick(other_types));
    expect_one_answer(open, committed, fmt::format(fmt::runtime(query), pick(kRiskyConditions)),
                      Value::integer(7));
  }
}

std::chrono::nanoseconds read_clock(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// How long the query works on when it is cancelled: in its own thread, or in the average of all. A crowded
// machine prolongs that much less than the time by the clock.
std::chrono::nanoseconds work_after_cancellation(Tables& tables, const char* sql) {
  clockid_t callers_clock;
  pthread_getcpuclockid(pthread_self(), &callers_clock);
  const auto flag = std::make_shared<CancelFlag>();
  const WorkScope scope({.cancel = flag});
  const auto begin = read_clock(CLOCK_PROCESS_CPUTIME_ID);
  std::chrono::nanoseconds of_all, of_caller;
  std::jthread canceller([&] {
    while (read_clock(CLOCK_PROCESS_CPUTIME_ID) < begin + 30ms) std::this_thread::sleep_for(1ms);
    flag->trip();
    of_all = read_clock(CLOCK_PROCESS_CPUTIME_ID);
    of_caller = read_clock(callers_clock);
  });
  EXPECT_EQ(tables.answer(sql, {}), "storage error: the operation was cancelled") << sql;
  canceller.join();
  return std::max(read_clock(callers_clock) - of_caller,
                  (read_clock(CLOCK_PROCESS_CPUTIME_ID) - of_all) / static_cast<int>(worker_count()));
}

TEST(Cancellation, IsNoticedSoonOnAllThreads) {
#ifdef __SANITIZE_ADDRESS__
  constexpr auto kSoon = 200ms;
#else
  constexpr auto kSoon = 10ms;
#endif
  Tables tables;
  tables.connection.execute("COMMIT");
  for (const char* endless : {
           "SELECT count(*) FROM t, t u, t v WHERE t.a + u.a + v.a < 0",
           "SELECT count(*) FROM t JOIN t u ON u.late = t.late AND u.f + t.f < 0",
           "SELECT t.a, sum(u.f) FROM t JOIN t u ON u.late = t.late GROUP BY t.a",
           "SELECT DISTINCT t.n, u.p FROM t, t u",
           "SELECT id FROM t WHERE (SELECT sum(u.f * t.f) FROM t u) < 0",
       }) {
    const auto attempt = [&] { return work_after_cancellation(tables, endless); };
    EXPECT_TRUE(attempt() < kSoon || attempt() < kSoon) << endless;  // one may meet a stall of the machine
  }
}

}  // namespace
}  // namespace vorlane
