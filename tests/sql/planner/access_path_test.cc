#include "sql/planner/access_path.h"

#include <gtest/gtest.h>

#include "sql/fts/analyze.h"
#include "sql/parser/parse.h"

namespace vorlane {
namespace {

IndexDef index_over(std::string name, std::vector<ColumnPosition> columns, bool unique = false) {
  return IndexDef::for_columns(std::move(name), columns, {}, unique);
}

IndexDef computed_index(std::string name, const std::string& sql) {
  return {.name = std::move(name), .keys = {StoredExpr{parse_stored_expression(sql), sql}}};
}

IndexDef partial_index(std::string name, ColumnPosition column, const std::string& predicate) {
  IndexDef index = index_over(std::move(name), {column});
  index.predicate = StoredExpr{parse_stored_expression(predicate)};
  return index;
}

TableSchema make_table(std::vector<ColumnPosition> key, std::vector<IndexDef> indexes) {
  TableSchema table{.name = "t", .primary_key = std::move(key), .indexes = std::move(indexes)};
  const std::pair<const char*, ValueTag> columns[] = {
      {"id", ValueTag::Integer},   {"a", ValueTag::Integer}, {"b", ValueTag::Integer},
      {"name", ValueTag::Text},    {"r", ValueTag::Real},    {"day", ValueTag::Date},
      {"at", ValueTag::Timestamp},
  };
  for (const auto& [name, type] : columns)
    table.columns.push_back(
        {.name = name, .data_type = type, .position = static_cast<ColumnPosition>(table.columns.size())});
  table.compute_layout();
  return table;
}

enum : ColumnPosition { Id, A, B, Name, R, Day, At };

const TableSchema kPlain =
    make_table({Id}, {index_over("x_a", {A}), index_over("x_ab", {A, B}), index_over("x_name_id", {Name, Id}),
                      computed_index("x_lower", "lower(name)"), partial_index("x_r", R, "r IS NOT NULL")});
const TableSchema kUnique = make_table({Id}, {index_over("x_a", {A}), index_over("x_a2", {A}, true)});
const TableSchema kPair = make_table({Id, A}, {index_over("x_b", {B})});
const TableSchema kReal = make_table({R}, {});
const TableSchema kTimes = make_table({Id}, {index_over("x_day", {Day}), index_over("x_at", {At})});

std::string describe(const AccessPath& path) {
  constexpr const char* kKinds[] = {"full", "lookup", "prefix", "range", "index", "inverted"};
  std::string text = kKinds[path.kind];
  if (path.index != nullptr) text += " " + path.index->name;
  for (const Value& value : path.equal) text += " = " + value.debug_text();
  for (const KeyBound& bound : path.bounds)
    text += std::string(" ") + operator_sql(bound.op) + " " + bound.value.debug_text();
  return text;
}

TEST(AccessPath, IsTheOneThatExplainShows) {
  const struct {
    const TableSchema& table;
    const char *where, *path;
  } cases[] = {
      {kPlain, "id = 5", "lookup = Integer(5)"},
      {kPlain, "5.0 = t.id", "lookup = Integer(5)"},
      {kPlain, "id = 5.5", "full"},
      {kPlain, "id = 1 AND id = 2", "lookup = Integer(2)"},
      {kPlain, "id = CAST('7' AS INTEGER)", "lookup = Integer(7)"},
      {kPlain, "id = 1 + 0", "full"},
      {kPlain, "id IN (1, 2)", "full"},
      {kPlain, "id = $1", "lookup = Integer(9)"},
      {kPlain, "id = $3", "full"},
      {kPlain, "id > 2.5", "range >= Integer(3)"},
      {kPlain, "id <= 2.5", "range < Integer(3)"},
      {kPlain, "id < 1e19", "full"},
      {kPlain, "id > 5 AND 10 < id", "range > Integer(5) > Integer(10)"},
      {kPlain, "id BETWEEN 3 AND 7", "range >= Integer(3) <= Integer(7)"},
      {kPlain, "id NOT BETWEEN 3 AND 7", "full"},
      {kPlain, "a BETWEEN 3 AND 7", "full"},
      {kPlain, "a = 3", "index x_a = Integer(3)"},
      {kPlain, "a = 3 AND b > 4", "index x_ab = Integer(3) > Integer(4)"},
      {kPlain, "id > 5 AND a = 3", "range > Integer(5)"},
      {kPlain, "id > 5 AND name = 'x'", "index x_name_id = Text(\"x\") > Integer(5)"},
      {kPlain, "name = 'x' COLLATE NOCASE", "full"},
      {kPlain, "LOWER(t.Name) = 'bob'", "index x_lower = Text(\"bob\")"},
      {kPlain, "lower(name) = 'bob' COLLATE NOCASE", "full"},
      {kPlain, "r > 2 AND b = 1", "index x_r > Real(2.0)"},
      {kUnique, "a = 1", "index x_a2 = Integer(1)"},
      {kPair, "id = 1", "prefix = Integer(1)"},
      {kPair, "id = 1 AND b = 5", "index x_b = Integer(5)"},
      {kPair, "id = 1 AND name = 'x'", "prefix = Integer(1)"},
      {kPair, "a = 2 AND id = 1", "lookup = Integer(1) = Integer(2)"},
      {kReal, "r = 0", "full"},
      {kReal, "r > 0", "range > Real(0.0)"},
      {kReal, "r >= 0", "range >= Real(-0.0)"},
  };
  const Value parameters[] = {Value::integer(9)};
  for (const auto& [table, where, path] : cases) {
    const Expr condition = parse_stored_expression(where);
    EXPECT_EQ(describe(plan_described_access(table, &condition, {.parameters = parameters})), path) << where;
  }
}

// What a statement gains besides: fewer keys to read.
TEST(AccessPath, KnowsListsAndComputedValues) {
  const struct {
    const TableSchema& table;
    const char* where;
    AccessPath::Kind kind;
    size_t ranges;
  } cases[] = {
      {kPlain, "id IN (3, 1, 3, NULL, 2.0)", AccessPath::PkLookup, 3},
      {kPlain, "id IN (NULL)", AccessPath::PkLookup, 0},
      {kPlain, "id = 1 + 1", AccessPath::PkLookup, 1},
      {kPlain, "r < NULL AND a = 3", AccessPath::PkLookup, 0},
      {kPlain, "a IN (3, 1)", AccessPath::IndexScan, 2},
      {kPlain, "a BETWEEN 3 AND 5", AccessPath::IndexScan, 1},
      {kPair, "id IN (1, 2) AND a IN (3, 4, 5)", AccessPath::PkLookup, 6},
      {kPair, "id IN (1, 2) AND a > 3", AccessPath::PkPrefix, 2},
      {kPair, "id > 3", AccessPath::FullScan, 1},
      {kReal, "r <= 5", AccessPath::PkRange, 3},  // a NaN is not greater either
      {kPlain, "id = 5 OR id IN (7, 5) OR id = NULL", AccessPath::PkLookup, 2},
      {kPlain, "id < 5 OR id > 7 AND a = 1", AccessPath::FullScan, 2},
      {kPair, "id < 5 OR (id = 5 AND (a < 3 OR (a = 3 AND b < 2)))", AccessPath::FullScan, 2},
      {kPair, "id = 1 AND (a < 3 OR a = 5 OR a > 7)", AccessPath::PkPrefix, 3},
  };
  for (const auto& [table, where, kind, ranges] : cases) {
    const Expr condition = parse_stored_expression(where);
    const AccessPath path = plan_table_access(table, &condition, {});
    EXPECT_EQ(path.kind, kind) << where;
    EXPECT_EQ(path.ranges.size(), ranges) << where;
    EXPECT_TRUE(path.ranges.empty() || !path.ranges.front().end.empty()) << where;
  }
}

// Whatever the index, it serves conditions on what it computes as one on a column does. EXPLAIN knows nothing
// of that, so the rows come in the order of their keys.
TEST(AccessPath, KnowsWhatAnIndexComputes) {
  IndexDef pair = index_over("x_pair", {A});
  pair.keys.push_back(StoredExpr{parse_stored_expression("lower(name)")});
  IndexDef nocase = index_over("x_nocase", {Name});
  nocase.keys.front() = KeyColumn{Name, Collation::NoCase};
  const TableSchema table = make_table({Id}, {pair, nocase, computed_index("x_sum", "a + b"),
                                              computed_index("x_year", "extract(year from day)")});
  const std::pair<const char*, const char*> cases[] = {
      {"lower(t.name) = lower('X') AND a = 1", "index x_pair = Integer(1) = Text(\"x\")"},
      {"a = 1 AND lower(name) > 'x'", "index x_pair = Integer(1) > Text(\"x\")"},
      {"lower(name) = 'x'", "full"},
      {"name = 'X' COLLATE NOCASE", "index x_nocase = Text(\"x\")"},
      {"name COLLATE NOCASE BETWEEN 'A' AND 'B'", "index x_nocase >= Text(\"a\") <= Text(\"b\")"},
      {"name LIKE 'Ab%c'", "index x_nocase >= Text(\"ab\") < Text(\"ac\")"},
      {"name LIKE '%b'", "full"},
      {"name = 'X'", "full"},
      {"a + b = 5.0", "index x_sum = Integer(5)"},
      {"a + b > 5 AND 1 / a > 1", "index x_sum > Integer(5)"},
      {"extract(year from day) = 2024", "index x_year = Integer(2024)"},
      {"extract(year from day) > 2024", "full"},  // that of an infinite date is a REAL
  };
  for (const auto& [where, path] : cases) {
    const Expr condition = parse_stored_expression(where);
    const AccessPath found = plan_table_access(table, &condition, {});
    EXPECT_EQ(describe(found), path) << where;
    EXPECT_TRUE(follows_key_order(found, table)) << where;
    EXPECT_EQ(describe(plan_described_access(table, &condition, {})), "full") << where;
  }
}

// EXPLAIN knows nothing of that, so the rows come in the order of their keys.
TEST(AccessPath, ConvertsWhatADateIsComparedWith) {
  const std::pair<const char*, const char*> cases[] = {
      {"day = '1970-01-03'", "index x_day = Date(2)"},
      {"day > 2", "index x_day > Date(2)"},
      {"day >= TIMESTAMP '1970-01-03'", "index x_day >= Date(2)"},
      {"day >= TIMESTAMP '1970-01-03 12:00'", "index x_day > Date(2)"},
      {"day < TIMESTAMP '1970-01-03 12:00'", "index x_day <= Date(2)"},
      {"day = TIMESTAMP '1970-01-03 12:00'", "index x_day = Timestamp(216000000000)"},
      {"day = 'soon'", "index x_day = Text(\"soon\")"},
      {"day < TIMESTAMP '-infinity'", "index x_day < Date(-2147483648)"},
      {"day < '31.12.2024'", "full"},
      {"at BETWEEN DATE '1970-01-02' AND 172800",
       "index x_at >= Timestamp(86400000000) <= Timestamp(172800000000)"},
      {"at < DATE '1970-01-01' + 106751992", "full"},
      {"at IS NULL", "index x_at = Null"},
  };
  for (const auto& [where, path] : cases) {
    const Expr condition = parse_stored_expression(where);
    const AccessPath found = plan_table_access(kTimes, &condition, {});
    EXPECT_EQ(describe(found), path) << where;
    EXPECT_TRUE(follows_key_order(found, kTimes)) << where;
    EXPECT_EQ(describe(plan_described_access(kTimes, &condition, {})), "full") << where;
  }
}

TEST(AccessPath, BoundsTheKeyOfTheRowBehindAllColumnsOfAnIndex) {
  const TableSchema table = make_table({Id}, {index_over("x_a_id", {A, Id}), index_over("x_ab", {A, B}),
                                              index_over("x_a_name", {A, Name}, true)});
  const std::pair<const char*, const char*> cases[] = {
      {"id > 5 AND a = 1 AND b = 2", "index x_ab = Integer(1) = Integer(2) > Integer(5)"},
      {"id > 5 AND a = 1 AND name = 'x'", "index x_a_id = Integer(1) > Integer(5)"},
  };
  for (const auto& [where, path] : cases) {
    const Expr condition = parse_stored_expression(where);
    EXPECT_EQ(describe(plan_table_access(table, &condition, {})), path) << where;
  }
}

TEST(AccessPath, GoesThroughTheTermsOfASearch) {
  IndexDef words = index_over("words", {Name}), old = words;
  words.kind = FtsKind{};
  old.kind = FtsKind{static_cast<uint8_t>(TsConfig::English)};
  old.state = IndexState::Failed;
  const TableSchema table = make_table({Id}, {old, words});
  const std::pair<const char*, const char*> cases[] = {
      {"to_tsvector('simple', name) @@ to_tsquery('simple', 'the | cat:*')", "('the' | 'cat':*)"},
      {"to_tsvector('simple', name) @@ 'fat cats'", "'fat' & 'cat'"},
      {"b > 1 AND to_tsvector('simple', name) @@ (to_tsquery('cat & !dog'))", "'cat' & !'dog'"},
      {"to_tsvector('simple', name) @@ to_tsquery('!dog')", ""},
      {"to_tsvector('simple', name) @@ to_tsquery('(cat & dog) <-> emu')", ""},
      {"name @@ to_tsquery('cat')", ""},
      {"id > 5 AND to_tsvector('simple', name) @@ to_tsquery('cat')", ""},
  };
  for (const auto& [where, terms] : cases) {
    const Expr condition = parse_stored_expression(where);
    const AccessPath path = plan_table_access(table, &condition, {});
    EXPECT_EQ(path.kind == AccessPath::InvertedScan ? path.terms.to_text() : "", terms) << where;
  }
}

}  // namespace
}  // namespace vorlane
