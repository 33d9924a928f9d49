#include <gtest/gtest.h>

#include <limits>
#include <map>
#include <random>
#include <set>

#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/stored_table.h"
#include "sql/fts/constructors.h"
#include "sql/json/convert.h"
#include "sql/parser/parse.h"
#include "sql/planner/table_select.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNan = std::numeric_limits<double>::quiet_NaN();

struct ColumnKind {
  TableColumn column;
  std::vector<Value> values;     // that rows have; NULL besides
  std::vector<Value> constants;  // that conditions compare them with, and those values besides
};

Value text(std::string_view text) { return Value::text(text); }
Value json(std::string_view text) { return parse_jsonb_literal(text); }

// Values that are equal, or neighbours, in one order and not in another.
const std::vector<ColumnKind> kColumns = {
    {{.name = "i", .data_type = ValueTag::Integer},
     {Value::integer(-1), Value::integer(0), Value::integer(1), Value::integer(2), Value::integer(300),
      Value::integer((int64_t{1} << 53) + 1), Value::integer(INT64_MIN), Value::integer(INT64_MAX)},
     {Value::real(0.5), Value::real(-0.0), Value::real(2), Value::real(0x1p53), Value::real(0x1p63),
      Value::real(kNan), Value::real(-kInfinity), text("1")}},
    {{.name = "r", .data_type = ValueTag::Real},
     {Value::real(-1.5), Value::real(-0.0), Value::real(0.0), Value::real(2), Value::real(0x1p53),
      Value::real(kInfinity), Value::real(-kInfinity), Value::real(kNan), Value::real(-kNan)},
     {Value::integer(0), Value::integer(2), Value::integer((int64_t{1} << 53) + 1), Value::boolean(true)}},
    {{.name = "t", .data_type = ValueTag::Text},
     {text(""), text("a"), text(std::string_view("a\0", 2)), text(std::string_view("a\0b", 3)), text("ab"),
      text("B"), text("b ")},
     {text("A"), Value::integer(1), Value::date(3)}},
    {{.name = "n", .data_type = ValueTag::Text, .collation = Collation::NoCase},
     {text("a"), text("A"), text("ab"), text("Ab"), text("B")},
     {text("AB"), text("b")}},
    {{.name = "d", .data_type = ValueTag::Date},
     {Value::date(0), Value::date(1), Value::date(kDateInfinity)},
     {text("1970-01-02"), Value::timestamp(kMicrosPerDay), Value::integer(1)}},
    {{.name = "v", .data_type = ValueTag::Interval, .collation = Collation::IntervalLength},
     {Value::interval({1, 0, 0}), Value::interval({0, 30, 0}), Value::interval({0, 0, 5}),
      Value::interval({-1, 0, 0})},
     {text("1 month"), Value::integer(30)}},
    {{.name = "a", .data_type = ValueTag::Array},
     {Value::array({Value::integer(1)}), Value::array({Value::real(1)}), Value::array({text("x")})},
     {}},
    {{.name = "x", .data_type = DataType(ValueTag::Vector, 2)},
     {Value::vector(std::vector<float>{1, 2}), Value::vector(std::vector<float>{256, -1})},
     {}},
    {{.name = "j", .data_type = ValueTag::Jsonb},
     {json("[1, 2]"), json("{\"a\": 1, \"b\": [true]}"), json("{\"a\": {\"b\": 1.0}}"), json("1"),
      json("{}")},
     {json("{\"a\": 1}"), json("[2]"), json("{\"a\": {}}"), json("{\"b\": [true]}")}},
    {{.name = "w", .data_type = ValueTag::Text},
     {text("cats and dogs"), text("a cat"), text("dogs"), text("the")},
     {eval_to_tsquery(TsConfig::English, "cats", nullptr),
      eval_to_tsquery(TsConfig::English, "cats & dogs", nullptr),
      eval_to_tsquery(TsConfig::English, "cats | dogs", nullptr),
      eval_to_tsquery(TsConfig::English, "cat & !dog", nullptr),
      eval_to_tsquery(TsConfig::English, "cats <2> dogs", nullptr),
      eval_to_tsquery(TsConfig::English, "ca:*", nullptr)}},
};

enum Column : ColumnPosition { I, R, T, N, D, V, A, X, J, W };

// Makes tables and conditions on them.
class Workload {
 public:
  explicit Workload(unsigned seed) : random_(seed) {}

  size_t below(size_t limit) { return random_() % limit; }
  bool chance(size_t one_in) { return below(one_in) == 0; }
  template <class T>
  const T& pick(const std::vector<T>& items) {
    return items[below(items.size())];
  }

  TableSchema make_schema() {
    static const std::vector<std::vector<ColumnPosition>> kKeys = {{I},    {R},    {T},    {N},       {V},
                                                                   {D, I}, {T, I}, {R, T}, {I, N, T}, {X, I}};
    TableSchema table{.name = "t", .primary_key = pick(kKeys)};
    for (const ColumnKind& kind : kColumns) {
      table.columns.push_back(kind.column);
      table.columns.back().position = static_cast<ColumnPosition>(table.columns.size() - 1);
    }
    for (size_t count = below(5); count > 0; --count)
      table.indexes.push_back(make_index(table, "x" + std::to_string(count)));
    return table;
  }

  Row make_row() {
    Row row;
    for (const ColumnKind& kind : kColumns) row.push_back(chance(6) ? Value() : pick(kind.values));
    return row;
  }

  std::string make_condition() {
    parameters.clear();
    std::string condition = make_conjunct();
    while (chance(2)) condition += " AND " + make_conjunct();
    return condition;
  }

  // Others for the same condition, of the same types as before.
  void change_parameters() {
    for (Value& parameter : parameters) {
      const auto has_its_type = [&](const ColumnKind& kind) {
        return kind.column.data_type == parameter.data_type();
      };
      const auto kind = std::ranges::find_if(kColumns, has_its_type);
      if (kind != kColumns.end()) parameter = pick(kind->values);
    }
  }

  std::vector<Value> parameters;

 private:
  IndexDef make_index(const TableSchema& table, std::string name) {
    IndexDef index{.name = std::move(name)};
    if (chance(5)) {
      index.kind = GinKind{chance(2) ? GinOpClass::JsonbOps : GinOpClass::JsonbPathOps};
      index.keys = {KeyColumn{J}};
      return index;
    }
    if (chance(5)) {
      index.kind = FtsKind{static_cast<uint8_t>(below(2))};
      index.keys = {KeyColumn{W}};
      return index;
    }
    if (chance(4)) {
      const std::string& sql = pick(kComputed);
      index.keys.push_back(StoredExpr{parse_stored_expression(sql), sql});
    }
    do index.keys.push_back(key_column(table, static_cast<ColumnPosition>(below(J))));
    while (chance(2));
    if (chance(3)) index.predicate = StoredExpr{parse_stored_expression(pick(kPredicates))};
    if (chance(3)) {  // with the primary key at its end, whatever the rows are
      index.unique = true;
      for (const ColumnPosition column : table.primary_key)
        index.keys.push_back(KeyColumn{column, Collation::Binary});
    }
    return index;
  }

  KeyColumn key_column(const TableSchema& table, ColumnPosition column) {
    return {column, chance(8) ? Collation::Binary : table.columns[column].collation};
  }

  std::string constant(const ColumnKind& kind) {
    const auto& from = kind.constants.empty() || chance(2) ? kind.values : kind.constants;
    parameters.push_back(chance(20) ? Value() : pick(from));
    return "$" + std::to_string(parameters.size());
  }

  std::string make_side() { return make_conjunct() + (chance(2) ? " AND " + make_conjunct() : ""); }

  std::string make_conjunct() {
    const ColumnPosition position = static_cast<ColumnPosition>(below(chance(3) ? kColumns.size() : 4));
    const ColumnKind& kind = kColumns[position];
    const std::string column = (chance(8) ? "t." : "") + kind.column.name;
    const std::string op = pick(kOperators);
    switch (below(15)) {
      case 0:
        return constant(kind) + op + column;
      case 1:
        return column + (chance(4) ? " NOT" : "") + " BETWEEN " + constant(kind) + " AND " + constant(kind);
      case 2:
      case 3: {
        std::string list = constant(kind);
        while (!chance(7)) list += ", " + constant(kind);
        return column + (chance(4) ? " NOT" : "") + " IN (" + list + ")";
      }
      case 4:
        return pick(kPredicates);
      case 5: {
        const std::string expr = pick(kComputed);
        parameters.push_back(pick(kComputedValues));
        return expr + " = $" + std::to_string(parameters.size());
      }
      case 6:
        return pick(kTextColumns) + " = " + constant(kColumns[N]) + " COLLATE NOCASE";
      case 7:
        return column + " IS NOT NULL";
      case 8:
        return pick(kTextColumns) + op + pick(kTextColumns);
      case 9:  // within a trigger
        return (chance(2) ? column : constant(kind)) + op + "new." + kind.column.name;
      case 10:
        return "j @> " + constant(kColumns[J]);
      case 11:
        parameters.push_back(pick(kColumns[W].constants));
        return pick(kSearched) + " @@ $" + std::to_string(parameters.size());
      case 12: {
        std::string sides = make_side();
        do sides += " OR " + make_side();
        while (chance(3));
        return "(" + sides + ")";
      }
      default:
        return column + op + constant(kind);
    }
  }

  static inline const std::vector<std::string> kOperators = {" = ",  " = ",  " < ", " > ",
                                                             " <= ", " >= ", " <> "};
  static inline const std::vector<std::string> kTextColumns = {"t", "n"};
  static inline const std::vector<std::string> kSearched = {"w", "to_tsvector(w)",
                                                            "to_tsvector('simple', w)"};
  static inline const std::vector<std::string> kPredicates = {"i > 0", "t IS NOT NULL", "r IS NOT NULL",
                                                              "n = 'A'"};
  static inline const std::vector<std::string> kComputed = {"lower(n)", "upper(t)", "CAST(r AS INTEGER)",
                                                            "CAST(n AS TEXT)"};
  static inline const std::vector<Value> kComputedValues = {text("a"), text("A"), text("ab"),
                                                            Value::integer(0), Value::integer(2)};

  std::mt19937 random_;
};

Expr parse_where(const std::string& condition) {
  const Statement statement = parse_sql("SELECT * FROM t WHERE " + condition, TextOrigin::Engine);
  return *statement.as<SelectQuery>()->body.as<SelectStmt>()->where_clause;
}

// The keys of the rows that satisfy a condition, one after the other.
std::vector<std::string> filter_rows(const StoredTable& table, Expr where, const StatementContext& context) {
  const ColumnScope& scope = table_scope(table.schema);
  bind_names(where, scope);
  std::vector<std::string> keys;
  for (const auto& [key, row] : table.rows)
    if (is_true(eval_expr(where, {.statement = context, .scope = scope, .row = row}))) keys.push_back(key);
  return keys;
}

// A table, a condition and the path that was taken, for whoever looks for a fault.
std::string describe(const StoredTable& table, const std::string& condition, const Workload& work) {
  std::string text = condition + " with";
  for (const Value& value : work.parameters) text += " " + value.debug_text();
  text += "; key";
  for (const ColumnPosition column : table.schema.primary_key)
    text += " " + table.schema.columns[column].name;
  return text;
}

TEST(ScanTable, FindsTheSameRowsOnEveryPath) {
  Workload work(1);
  std::map<AccessPath::Kind, int> paths;
  for (int round = 0; round < 200 && !HasFailure(); ++round) {
    StoredTable table(work.make_schema());
    for (int i = 0; i < 150; ++i) table.insert(work.make_row());
    const auto reader = table.txn->reader();
    const auto columns = std::make_shared<const ColumnScope>(table_scope(table.schema));
    const Row new_row = work.make_row();

    for (int i = 0; i < 200; ++i) {
      const std::string condition = work.make_condition();
      const TriggerRows trigger_rows{columns, nullptr, &new_row};
      const StatementContext context{.parameters = work.parameters, .trigger_rows = &trigger_rows};
      const Expr where = parse_where(condition);
      const TableRead read(table.schema, {.where = &where}, SuppliedRows::of(context));
      Txn& txn = i % 2 == 0 ? static_cast<Txn&>(*table.txn) : *reader;
      for (int run = 0; run < 3; ++run, work.change_parameters()) {
        SCOPED_TRACE(describe(table, condition, work));
        const auto expected = filter_rows(table, where, context);
        const AccessPath path = plan_table_access(table.schema, &where, context);
        ++paths[path.kind];

        std::vector<std::string> keys;
        for (TableScan scan(txn, read, context); scan.next();) {
          keys.emplace_back(scan.key());
          ASSERT_TRUE(std::ranges::equal(scan.decode(), table.rows.at(keys.back()), values_identical));
        }
        if (!follows_key_order(path, table.schema)) std::ranges::sort(keys);
        ASSERT_EQ(keys, expected) << "on a path of kind " << path.kind;
      }
    }
  }
  EXPECT_EQ(paths.size(), 6);
}

// A read that ends early, forward or backward, must keep the rows that sorting all of them puts first.
TEST(ScanTable, FindsTheFirstRowsInTheOrderOfTheKey) {
  Workload work(2);
  for (int round = 0; round < 150 && !HasFailure(); ++round) {
    StoredTable table(work.make_schema());
    const std::vector<ColumnPosition>& key = table.schema.primary_key;
    for (int i = 0; i < 150; ++i) {
      const Row row = work.make_row();
      if (std::ranges::none_of(key, [&](ColumnPosition column) { return row[column].is_null(); }))
        table.insert(row);
    }
    const auto columns = std::make_shared<const ColumnScope>(table_scope(table.schema));
    const Row new_row = work.make_row();
    const TriggerRows trigger_rows{columns, nullptr, &new_row};

    for (int i = 0; i < 100; ++i) {
      std::string sql =
          "SELECT * FROM t WHERE " + (work.chance(4) ? "TRUE" : work.make_condition()) + " ORDER BY ";
      const char* const direction = work.chance(2) ? " DESC" : "";
      if (work.chance(3)) sql += kColumns[work.below(A)].column.name + direction + ", ";
      const size_t first = work.below(key.size()), last = first + work.below(key.size() - first);
      for (size_t part = first; part <= last; ++part)
        sql += kColumns[key[part]].column.name + direction + (part < last ? ", " : "");
      // By one item alone, the best rows are not always the first of equal ones.
      if (first == last) sql += ", " + kColumns[key[last]].column.name + direction;
      const StatementContext context{.parameters = work.parameters, .trigger_rows = &trigger_rows};
      const size_t limit = 1 + work.below(5);
      const Statement all = parse_sql(sql, TextOrigin::Engine),
                      first_few = parse_sql(sql + " LIMIT " + std::to_string(limit), TextOrigin::Engine);
      const auto plan = [&](const Statement& statement) {
        return TableSelect(table.schema, *statement.as<SelectQuery>()->body.as<SelectStmt>(),
                           SuppliedRows::of(context));
      };
      const TableSelect plan_of_all = plan(all), plan_of_few = plan(first_few);
      for (int run = 0; run < 3; ++run, work.change_parameters()) {
        SCOPED_TRACE(describe(table, sql, work));
        std::vector<Row> expected = select_from_table(*table.txn, plan_of_all, context).rows.to_rows();
        expected.resize(std::min(limit, expected.size()));
        const auto same = [](const Row& a, const Row& b) {
          return std::ranges::equal(a, b, values_identical);
        };
        ASSERT_TRUE(std::ranges::equal(select_from_table(*table.txn, plan_of_few, context).rows.to_rows(),
                                       expected, same));
      }
    }
  }
}

}  // namespace
}  // namespace vorlane
