#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/value_text.h"
#include "support/failure.h"
#include "support/stored_table.h"
#include "txn/whole_file/integrity.h"

namespace vorlane {
namespace {

using Number = std::optional<int64_t>;
using Name = std::optional<std::string>;

struct Refused {};

void require(bool condition) {
  if (!condition) throw Refused();
}

enum Action : uint8_t { NoAction, Restrict, Cascade, SetNull, SetDefault };
constexpr std::array kActions = {"NO ACTION", "RESTRICT", "CASCADE", "SET NULL", "SET DEFAULT"};

// What the tables must hold. Rows change one after the other, each with all that follows from it.
struct Model {
  struct Item {
    Number up;  // refers to an item and follows it
    Number a;   // unique together with b
    Name b;
    int64_t n = 0;  // less than 100
  };
  struct Pair {
    Number
        a;  // unique together with b, they refer to an item: SET NULL when that is deleted, else they follow
    Name b;
    bool operator==(const Pair&) const = default;
  };

  std::map<int64_t, Item> items;
  std::map<int64_t, Pair> pairs;
  std::array<std::map<int64_t, Number>, kActions.size()> notes;  // refer to items; a table for each action

  void check_parent(const Number& item) const { require(!item || items.contains(*item)); }

  void put_item(int64_t id, const Item& item) {
    require(item.n < 100);
    if (item.up != id) check_parent(item.up);
    for (const auto& [other_id, other] : items)
      require(other_id == id || !item.a || !item.b || other.a != item.a || other.b != item.b);
    items[id] = item;
  }
  void insert_item(int64_t id, const Item& item) {
    require(!items.contains(id));
    put_item(id, item);
  }
  // ON CONFLICT (a, b) DO UPDATE SET n, or DO NOTHING whatever the item collides with.
  uint64_t upsert_item(int64_t id, const Item& item) {
    require(item.n < 100);
    if (item.up != id) check_parent(item.up);
    if (Item* const other = find_item(item.a, item.b)) {
      other->n = item.n;
      return 1;
    }
    insert_item(id, item);
    return 1;
  }
  uint64_t offer_item(int64_t id, const Item& item) {
    require(item.n < 100);
    if (item.up != id) check_parent(item.up);
    if (items.contains(id) || find_item(item.a, item.b) != nullptr) return 0;
    insert_item(id, item);
    return 1;
  }
  Item* find_item(const Number& a, const Name& b) {
    for (auto& [id, item] : items)
      if (a && b && item.a == a && item.b == b) return &item;
    return nullptr;
  }
  void change_item(int64_t id, const Item& item) {
    const Item old = items.at(id);
    put_item(id, item);
    follow_pair({old.a, old.b}, {item.a, item.b});
  }
  void move_item(int64_t id, int64_t new_id) {
    if (id == new_id) return;
    require(!items.contains(new_id));
    items[new_id] = items.at(id);
    items.erase(id);
    for (auto& [child, item] : items)
      if (item.up == id) item.up = new_id;
    follow_notes(id, new_id);
  }
  void delete_item(int64_t id) {
    const Item old = items.at(id);
    items.erase(id);
    follow_pair({old.a, old.b}, {});
    follow_notes(id, std::nullopt);
    for (const int64_t child : ids_of(items))
      if (items.contains(child) && items[child].up == id) delete_item(child);
  }

  void follow_pair(const Pair& old, const Pair& changed) {
    if (!old.a || !old.b) return;
    for (auto& [id, pair] : pairs)
      if (pair == old) pair = changed;
  }
  void follow_notes(int64_t item, const Number& new_item) {
    const auto refers = [&](const auto& note) { return note.second == item; };
    require(std::ranges::none_of(notes[Restrict], refers));
    if (!new_item) std::erase_if(notes[Cascade], refers);
    for (const Action action : {Cascade, SetNull, SetDefault})
      for (auto& [id, note] : notes[action])
        if (note == item) {
          note = action == Cascade ? new_item : action == SetNull ? std::nullopt : Number(0);
          check_parent(note);
        }
  }

  void insert_pair(int64_t id, const Pair& pair) {
    require(!pair.a || !pair.b ||
            std::ranges::none_of(pairs, [&](const auto& other) { return other.second == pair; }));
    require(!pair.a || !pair.b || std::ranges::any_of(items, [&](const auto& item) {
      return item.second.a == pair.a && item.second.b == pair.b;
    }));
    require(pairs.emplace(id, pair).second);
  }
  void insert_note(Action action, int64_t id, const Number& item) {
    check_parent(item);
    require(notes[action].emplace(id, item).second);
  }

  void end_statement() const {
    for (const auto& [id, item] : notes[NoAction]) check_parent(item);
  }

  template <class Rows>
  static std::vector<int64_t> ids_of(const Rows& rows) {
    std::vector<int64_t> ids;
    for (const auto& [id, row] : rows) ids.push_back(id);
    return ids;
  }
};

Value value_of(const Number& number) { return number ? Value::integer(*number) : Value(); }
Value value_of(const Name& name) { return name ? Value::text(*name) : Value(); }

// One statement, and what it does to the model. That returns how many rows it counts.
struct Change {
  std::string sql;
  Row parameters;
  std::function<uint64_t(Model&)> apply;
};

class Changes {
 public:
  explicit Changes(uint64_t seed) : random_(seed) {}

  Change next() {
    const int64_t id = below(40), low = below(40), high = low + below(6), new_id = below(1000);
    switch (below(12)) {
      case 0:
      case 1:
      case 2: {
        const Model::Item item{.up = below(4) == 0 ? Number(below(40)) : std::nullopt,
                               .a = number(),
                               .b = name(),
                               .n = below(102)};
        const Row row = {Value::integer(id), value_of(item.up), value_of(item.a), value_of(item.b),
                         Value::integer(item.n)};
        const std::string sql = "INSERT INTO item VALUES ($1, $2, $3, $4, $5)";
        if (below(3) == 0)
          return {sql + " ON CONFLICT DO NOTHING", row,
                  [=](Model& model) { return model.offer_item(id, item); }};
        if (below(3) == 0)
          return {sql + " ON CONFLICT (b, a) DO UPDATE SET n = excluded.n", row,
                  [=](Model& model) { return model.upsert_item(id, item); }};
        return {sql, row, [=](Model& model) { return model.insert_item(id, item), 1; }};
      }
      case 3: {
        const Model::Pair pair{number(), name()};
        return {"INSERT INTO pair VALUES ($1, $2, $3)",
                {Value::integer(new_id), value_of(pair.a), value_of(pair.b)},
                [=](Model& model) { return model.insert_pair(new_id, pair), 1; }};
      }
      case 4:
      case 5: {
        const auto action = static_cast<Action>(below(kActions.size()));
        const Number item = below(4) == 0 ? std::nullopt : Number(below(40));
        return {"INSERT INTO note" + std::to_string(action) + " VALUES ($1, $2)",
                {Value::integer(new_id), value_of(item)},
                [=](Model& model) { return model.insert_note(action, new_id, item), 1; }};
      }
      case 6:
        return {"DELETE FROM item WHERE id BETWEEN $1 AND $2",
                {Value::integer(low), Value::integer(high)},
                [=](Model& model) {
                  return model_rows(model, low, high, [&](int64_t item) { model.delete_item(item); });
                }};
      case 7: {
        const int64_t step = below(20);
        return {"UPDATE item SET id = id + $3 WHERE id BETWEEN $1 AND $2",
                {Value::integer(low), Value::integer(high), Value::integer(step)},
                [=](Model& model) {
                  return model_rows(model, low, high,
                                    [&](int64_t item) { model.move_item(item, item + step); });
                }};
      }
      case 8: {
        const Number a = number();
        const Name b = name();
        return {"UPDATE item SET b = $3, a = $2 WHERE id = $1",
                {Value::integer(id), value_of(a), value_of(b)},
                [=](Model& model) {
                  return model_rows(model, id, id, [&](int64_t item) {
                    Model::Item changed = model.items[item];
                    changed.a = a;
                    changed.b = b;
                    model.change_item(item, changed);
                  });
                }};
      }
      case 9: {
        const Number up = Number(below(40));
        return {"UPDATE item SET up = $3 WHERE id BETWEEN $1 AND $2",
                {Value::integer(low), Value::integer(high), value_of(up)},
                [=](Model& model) {
                  return model_rows(model, low, high, [&](int64_t item) {
                    Model::Item changed = model.items[item];
                    changed.up = up;
                    model.change_item(item, changed);
                  });
                }};
      }
      case 10: {
        const int64_t step = below(40) - 20, limit = below(100);
        return {"UPDATE item SET n = n + $2 WHERE n > $1",
                {Value::integer(limit), Value::integer(step)},
                [=](Model& model) {
                  uint64_t count = 0;
                  for (auto& [item, row] : model.items) {
                    if (row.n <= limit) continue;
                    row.n += step;
                    require(row.n < 100);
                    ++count;
                  }
                  return count;
                }};
      }
      default: {
        const auto action = static_cast<Action>(below(kActions.size()));
        return {"DELETE FROM note" + std::to_string(action) + " WHERE item < $1",
                {Value::integer(id)},
                [=](Model& model) {
                  return std::erase_if(model.notes[action],
                                       [&](const auto& note) { return note.second && *note.second < id; });
                }};
      }
    }
  }

 private:
  // Changes the items that a statement finds in a range, as far as they are still there.
  template <class ChangeItem>
  static uint64_t model_rows(Model& model, int64_t low, int64_t high, ChangeItem change) {
    uint64_t count = 0;
    for (const int64_t item : Model::ids_of(model.items))
      if (item >= low && item <= high && model.items.contains(item)) {
        change(item);
        ++count;
      }
    return count;
  }

  int64_t below(uint64_t limit) { return static_cast<int64_t>(random_() % limit); }
  Number number() { return below(6) == 0 ? std::nullopt : Number(below(6)); }
  Name name() {
    using namespace std::string_literals;
    const Name names[] = {std::nullopt, "", "a", "a\0b"s, "a\0"s, "A"};
    return names[below(std::size(names))];
  }

  std::mt19937_64 random_;
};

class RandomChanges : public testing::Test {
 protected:
  RandomChanges() {
    connection_.execute(
        "CREATE TABLE item (id INTEGER PRIMARY KEY, up INTEGER REFERENCES item (id) ON DELETE CASCADE ON "
        "UPDATE CASCADE, a INTEGER, b TEXT, n INTEGER NOT NULL CHECK (n < 100), UNIQUE (a, b))");
    connection_.execute("CREATE INDEX some ON item (n, b) WHERE n > 50");
    connection_.execute(
        "CREATE TABLE pair (id INTEGER PRIMARY KEY, a INTEGER, b TEXT, UNIQUE (a, b), FOREIGN KEY (a, b) "
        "REFERENCES item "
        "(a, b) ON DELETE SET NULL ON UPDATE CASCADE)");
    for (size_t i = 0; i < kActions.size(); ++i)
      connection_.execute("CREATE TABLE note" + std::to_string(i) +
                          " (id INTEGER PRIMARY KEY, item INTEGER DEFAULT 0 REFERENCES item (id) ON DELETE " +
                          kActions[i] + " ON UPDATE " + kActions[i] + ")");
  }

  std::vector<Row> read(const std::string& table) {
    return read_checked_table(*database_->begin_read(), *connection_.table_schema(table));
  }

  void expect_equal(const Model& model) {
    std::vector<Row> items, pairs;
    for (const auto& [id, item] : model.items)
      items.push_back({Value::integer(id), value_of(item.up), value_of(item.a), value_of(item.b),
                       Value::integer(item.n)});
    EXPECT_EQ(show(read("item")), show(items));
    for (const auto& [id, pair] : model.pairs)
      pairs.push_back({Value::integer(id), value_of(pair.a), value_of(pair.b)});
    EXPECT_EQ(show(read("pair")), show(pairs));
    for (size_t i = 0; i < kActions.size(); ++i) {
      std::vector<Row> notes;
      for (const auto& [id, item] : model.notes[i]) notes.push_back({Value::integer(id), value_of(item)});
      EXPECT_EQ(show(read("note" + std::to_string(i))), show(notes)) << kActions[i];
    }
    EXPECT_TRUE(integrity_check(database_->txn_manager()).findings.empty());
  }

  static std::string show(const std::vector<Row>& rows) {
    std::string text;
    for (const Row& row : rows) {
      for (const Value& value : row) text += value.debug_text() + " ";
      text += "\n";
    }
    return text;
  }

  const std::shared_ptr<DatabaseCore> database_ =
      DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
          .create_in_memory();
  Connection connection_{database_};
};

TEST_F(RandomChanges, LeaveWhatAModelHas) {
  Changes changes(5);
  Model model;
  size_t refused = 0;
  for (int round = 0; round < 200 && !HasFailure(); ++round) {
    for (int i = 0; i < 50; ++i) {
      const Change change = changes.next();
      Model changed = model;
      std::string expected;
      try {
        expected = std::to_string(change.apply(changed));
        changed.end_statement();
        model = std::move(changed);
      } catch (const Refused&) {
        expected = "refused";
        ++refused;
      }
      std::string found = "refused",
                  failure = failure_of([&] {
                    found = std::to_string(
                        std::get<RowsAffected>(connection_.execute(change.sql, change.parameters)).count);
                  });
      ASSERT_EQ(found, expected) << change.sql << show({change.parameters}) << failure;
    }
    expect_equal(model);
  }
  EXPECT_GT(refused, 500);
}

}  // namespace
}  // namespace vorlane
