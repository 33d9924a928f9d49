#include "sql/eval/eval_batch.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>

#include "base/cancel.h"
#include "base/error.h"
#include "sql/eval/membership.h"
#include "sql/parser/parse.h"
#include "sql/tree/walk.h"
#include "sql/value/column_buffer.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_set.h"
#include "support/random_value.h"

namespace vorlane {
namespace {

using enum ValueTag;

// Column `mixed` has values of several types, `none` only NULLs.
const ScopeColumn kColumns[] = {{"i"}, {"j"}, {"r"},     {"t"},   {"nocase", Collation::NoCase},
                                {"b"}, {"d"}, {"mixed"}, {"none"}};
constexpr ValueTag kTypes[] = {Integer, Integer, Real, Text, Text, Boolean, Date};

// Expressions with holes: N for a number, T a text, C a condition, X any of these.
using Forms = std::vector<std::string_view>;
const Forms kNumberLeaves = {"i", "j", "i", "j", "r", "r", "0", "1", "3", "-1", "2.5", "$1", "null"};
const Forms kTextLeaves = {"t", "nocase", "t", "'ab'", "'%B%'", "'a_%'", "'1970-01-02'", "$2"};
const Forms kConditionLeaves = {"b", "b", "i", "true", "none"};
const Forms kOtherLeaves = {"d", "d", "mixed", "mixed", "none", "$3", "date '1970-01-03'"};
const Forms kNumberForms = {"N + N",
                            "N - N",
                            "N * N",
                            "N / N",
                            "N % N",
                            "- N",
                            "abs(N)",
                            "length(T)",
                            "instr(T, T)",
                            "cast(N as real)",
                            "cast(X as integer)",
                            "coalesce(N, N, N)",
                            "case when C then N when C then N end",
                            "case X when X then N else N end"};
const Forms kTextForms = {"T || X",
                          "T collate rtrim",
                          "lower(T)",
                          "max(T, X)",
                          "coalesce(T, T)",
                          "cast(X as text)",
                          "case when C then T else X end"};
const Forms kConditionForms = {"N = N",
                               "N <> N",
                               "N < N",
                               "N <= N",
                               "N > N",
                               "N >= N",
                               "T = T",
                               "T <> T",
                               "T > T",
                               "T <= T",
                               "X = X",
                               "X < X",
                               "d >= X",
                               "C and C",
                               "C and C",
                               "C and C and C",
                               "C or C",
                               "not C",
                               "X is null",
                               "X is not null",
                               "N between N and N",
                               "X not between X and X",
                               "N in (N, N)",
                               "X not in (X, X, X)",
                               "N in (1, 3, -2)",
                               "N not in (0, null)",
                               "N in (1, 257, 9223372036854775807)",
                               "T in ('ab', 'B')",
                               "X not in ('a', null)",
                               "X in (1.0, 'a')",
                               "T like T",
                               "T like '%a%'",
                               "T not like 'a!%%' escape '!'",
                               "X is distinct from X",
                               "N >= all (array[1, $1, 0.5])",
                               "X < any (array[$2, $3])",
                               "N = any ($3)",
                               "cast(X as boolean)",
                               "cast(cast(d as timestamp) as date) < X"};

class Cases {
 public:
  explicit Cases(uint64_t seed) : random_(seed) {}

  std::string expression(char hole, int depth) {
    if (hole == 'X' || random_.below(40) == 0) hole = "NNTC?"[random_.below(5)];
    if (hole == '?') return std::string(one_of(kOtherLeaves));
    if (depth == 0 || random_.below(5) == 0)
      return std::string(one_of(hole == 'N' ? kNumberLeaves : hole == 'T' ? kTextLeaves : kConditionLeaves));
    std::string text;
    bool is_quoted = false;
    for (const char c : one_of(hole == 'N' ? kNumberForms : hole == 'T' ? kTextForms : kConditionForms)) {
      is_quoted ^= c == '\'';
      text += !is_quoted && c >= 'A' && c <= 'Z' ? expression(c, depth - 1) : std::string(1, c);
    }
    return "(" + text + ")";
  }

  Value value(ValueTag type) {
    static constexpr int64_t kEdges[] = {INT64_MIN, INT64_MAX, (int64_t{1} << 53) + 1, 257, 513};
    static constexpr double kReals[] = {NAN, -0.0, 0.5, 1, 3, -2.5, INFINITY, 0x1p53};
    static constexpr const char* kTexts[] = {"",
                                             "a",
                                             "ab",
                                             "AB",
                                             "ab ",
                                             "B",
                                             "a%",
                                             "aé",
                                             "1",
                                             "1970-01-02",
                                             "a text that is too long to lie in its value"};
    const auto small = static_cast<int32_t>(random_.below(7)) - 2;
    if (type == Integer) return Value::integer(random_.below(100) == 0 ? one_of(kEdges) : small);
    if (type == Real) return Value::real(one_of(kReals));
    if (type == Text) return Value::text(one_of(kTexts));
    return type == Date ? Value::date(small) : random_.value(type);
  }
  Value any_value() { return random_.below(6) == 0 ? Value() : value(one_of(kTypes)); }

  // Good until the next one.
  Batch batch() {
    Batch made{.size = 1 + random_.below(150)};
    buffers_.assign(std::size(kColumns), ColumnBuffer());
    for (size_t column = 0; column < buffers_.size(); ++column) {
      const bool has_nulls = random_.below(2) == 0;
      for (size_t row = 0; row < made.size; ++row) {
        const bool is_null = column > std::size(kTypes) || (has_nulls && random_.below(5) == 0);
        buffers_[column].push_back(is_null                      ? Value()
                                   : column < std::size(kTypes) ? value(kTypes[column])
                                                                : any_value());
      }
      made.columns.push_back(buffers_[column].view());
    }
    for (uint16_t row = 0; row < made.size; ++row)
      if (row == 0 || random_.below(4) != 0) made.rows.push_back(row);
    return made;
  }

 private:
  template <class List>
  auto one_of(const List& list) -> std::decay_t<decltype(list[0])> {
    return list[random_.below(std::size(list))];
  }

  RandomValues random_;
  std::vector<ColumnBuffer> buffers_;
};

void turn_lists_into_sets(Expr& expr) {
  for_each_child(expr, turn_lists_into_sets);
  const auto* list = expr.as<InListExpr>();
  if (list == nullptr) return;
  std::vector<Value> members;
  for (const Expr& member : list->list)
    if (const auto* literal = member.as<LiteralExpr>()) members.push_back(literal->value);
  if (members.size() == list->list.size())
    expr = make_in_set(*list->operand, std::make_shared<ValueSet>(members, nullptr), list->negated,
                       Collation::Binary);
}

// What the work writes, and then its error.
template <class Work>
std::string transcript(Work work) {
  std::string text;
  try {
    work(text);
  } catch (const SqlError& error) {
    text += error.what();
  }
  return text;
}

std::string line_of(size_t place, const Row& values) {
  return fmt::format("{}: {}\n", place, Value::array(values).debug_text());
}

BatchSink writing_to(std::string& text) {
  return [&text](Batch& batch) {
    Row row;
    for (const uint16_t place : batch.rows) {
      batch.read_row(place, row);
      text += line_of(place, row);
      for (const Column& column : batch.columns)
        if (column.form == Column::Numbers && column.is_null(place) && column.numbers()[place] != 0)
          text += "a NULL that is not 0\n";
    }
    return true;
  };
}

TEST(EvalBatch, GivesTheRowsAndTheFirstErrorOfEvalExpr) {
  Cases cases(GTEST_FLAG_GET(random_seed));
  const ColumnScope scope(kColumns);
  Row parameters(3), row;
  const StatementContext context{.parameters = parameters};
  const RowEvaluator evaluate{context, scope};
  for (int round = 0; round < 2500; ++round) {
    const std::string texts[] = {cases.expression('C', 1 + round % 3), cases.expression('X', round % 4)};
    SCOPED_TRACE(texts[0] + ", " + texts[1]);
    std::vector<Expr> exprs;
    for (const std::string& text : texts) {
      Expr expr = parse_stored_expression(text);
      turn_lists_into_sets(expr);
      exprs.push_back(round % 10 == 0 ? expr : evaluate.bind(expr));
    }
    BatchFilter filter(exprs[0], evaluate);
    BatchProjection projection(exprs, evaluate);

    for (int run = 0; run < 2; ++run) {
      parameters = {cases.value(run == 0 ? Integer : Real), cases.value(Text), cases.any_value()};
      Batch batch = cases.batch();
      const std::string projected = transcript([&](std::string& text) {
        for (const uint16_t place : batch.rows) {
          batch.read_row(place, row);
          text += line_of(place, {evaluate(exprs[0], row), evaluate(exprs[1], row)});
        }
      });
      const std::string filtered = transcript([&](std::string& text) {
        for (const uint16_t place : batch.rows) {
          batch.read_row(place, row);
          if (is_true(evaluate(exprs[0], row))) text += line_of(place, row);
        }
      });
      ASSERT_EQ(transcript([&](std::string& text) { projection.pass(batch, writing_to(text)); }), projected);
      ASSERT_EQ(transcript([&](std::string& text) { filter.pass(batch, writing_to(text)); }), filtered);
    }
  }
}

// The numbers from 0 to 99, and a slot that notes for which of them it is asked.
struct EvalBatchOfNumbers : testing::Test, InputSlotSource {
  EvalBatchOfNumbers() {
    for (int i = 0; i < 100; ++i) numbers.push_back(Value::integer(i));
    batch.columns = {numbers.view()};
    batch.select_all(numbers.size());
  }

  Value input_slot(uint32_t, const EvalContext& asked_for) override {
    asked.push_back(asked_for.row[0].as_integer());
    return Value();
  }

  Expr bound(const char* text) {
    Expr expr = evaluate.bind(parse_stored_expression(text));
    read_slot(expr);
    return expr;
  }

  static void read_slot(Expr& expr) {
    if (expr.as<ColumnExpr>()) expr = InputRefExpr{kFirstInputSlot};
    for_each_child(expr, read_slot);
  }

  ColumnBuffer numbers;
  Batch batch;
  std::vector<int64_t> asked;
  CancelFlag cancel;
  const StatementContext context{.cancel = &cancel};
  const ColumnScope scope{std::span(kColumns, 1)};
  const RowEvaluator evaluate{context, scope, this};
};

TEST_F(EvalBatchOfNumbers, AsksASlotOnceAndOnlyForRowsThatComeToIt) {
  const auto exprs = expr_list(bound("CASE WHEN i % 20 = 1 THEN slot END"), bound("1 / (i - 50)"));
  BatchProjection projection(exprs, evaluate);
  EXPECT_FALSE(projection.pass(batch, [](Batch& made) { return made.rows.size() != 50; }));
  EXPECT_EQ(asked, (std::vector<int64_t>{1, 21, 41}));
}

TEST_F(EvalBatchOfNumbers, DrawsANumberForEachRowAndNoticesCancellation) {
  const Expr condition = bound("RANDOM() % 2 = 0");
  BatchFilter filter(condition, evaluate);
  const BatchSink more = [](Batch&) { return true; };
  filter.pass(batch, more);
  EXPECT_GT(batch.rows.size(), 0);
  EXPECT_LT(batch.rows.size(), 100);
  cancel.trip();
  EXPECT_THROW(filter.pass(batch, more), StorageError);
}

}  // namespace
}  // namespace vorlane
