#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

struct Note {
  std::string body;
  int64_t day;
};
using Notes = std::map<int64_t, Note>;

// What short columns and whole rows say of the notes.
std::string describe(const Notes& notes) {
  std::string text;
  for (const auto& [id, note] : notes)
    text += fmt::format("{} {} {} {};", id, note.body.front(), note.body.size(), note.day);
  return text;
}

std::string read(Connection& connection, const char* columns, const char* where) {
  std::string text;
  for (const Row& row :
       connection.query_rows(fmt::format("SELECT {} FROM note WHERE {} ORDER BY id", columns, where))) {
    for (const Value& value : row) text += value_to_display(value) + " ";
    text.back() = ';';
  }
  return text;
}

void expect_notes(Connection& connection, const Notes& notes) {
  const std::string expected = describe(notes);
  ASSERT_EQ(read(connection, "id, mark, size, day", "day >= 0"), expected);
  ASSERT_EQ(read(connection, "id, substr(body, 1, 1), length(body), day", "mark <> ''"), expected);
  ASSERT_EQ(read(connection, "id, mark, size, day", "length(body) > 0"), expected);
  Notes late = notes;
  std::erase_if(late, [](const auto& note) { return note.second.day < 500; });
  ASSERT_EQ(read(connection, "id, mark, size, day", "length(body) > 0 AND day >= 500"), describe(late));
}

// Pages of long rows are used again and again, while the cache is small and a reader stays in an old state.
TEST(LongRows, HaveTheValuesOfTheirState) {
  const TemporaryFolder folder;
  const auto database = DatabaseBuilder{.path = folder / "notes.db",
                                        .passphrase = to_secret("pass"),
                                        .cache_size = 80,
                                        .argon2_profile = Argon2Profile::Iot}
                            .create();
  Connection writer(database), reader(database);
  writer.execute(
      "CREATE TABLE note (id INTEGER PRIMARY KEY, mark TEXT, body TEXT, size INTEGER, day INTEGER NOT NULL)");
  std::mt19937 random(GTEST_FLAG_GET(random_seed));
  Notes notes, committed, old;
  reader.execute("BEGIN READ ONLY");
  for (int step = 0; step < 1000; ++step) {
    const int64_t id = random() % 60, day = random() % 1000;
    constexpr size_t kSizes[] = {9, 1900, 2000, 5000, 9000, 40'000};
    const size_t size = kSizes[random() % std::size(kSizes)];
    const std::string body(size, static_cast<char>('a' + random() % 26));
    switch (random() % 8) {
      case 0:
        writer.execute("DELETE FROM note WHERE id = $1", std::vector{Value::integer(id)});
        notes.erase(id);
        break;
      case 1:
        writer.execute("UPDATE note SET day = $1 WHERE id >= $2",
                       std::vector{Value::integer(day), Value::integer(id)});
        for (auto note = notes.lower_bound(id); note != notes.end(); ++note) note->second.day = day;
        break;
      case 2:
        if (!writer.in_transaction()) {
          writer.execute("BEGIN");
          break;
        }
        if (random() % 3 == 0) {
          writer.execute("ROLLBACK");
          notes = committed;
        } else {
          writer.execute("COMMIT");
        }
        break;
      case 3:
        reader.execute("COMMIT");
        reader.execute("BEGIN READ ONLY");
        old = committed;
        break;
      default:
        writer.execute(
            "INSERT INTO note VALUES ($1, substr($2, 1, 1), $2, length($2), $3) ON CONFLICT (id) DO UPDATE "
            "SET mark = excluded.mark, body = excluded.body, size = excluded.size, day = excluded.day",
            std::vector{Value::integer(id), Value::text(body), Value::integer(day)});
        notes[id] = {body, day};
    }
    if (!writer.in_transaction()) committed = notes;
    if (random() % 4 == 0) expect_notes(writer, notes);
    if (random() % 8 == 0) expect_notes(reader, old);
    if (HasFatalFailure()) return;
  }
}

}  // namespace
}  // namespace vorlane
