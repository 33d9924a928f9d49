#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/eval/eval.h"
#include "sql/executor/kept/results_by_values.h"
#include "sql/executor/query_context.h"
#include "sql/executor/subquery/member_search.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/subquery/subquery_plan.h"
#include "sql/planner/known_column.h"
#include "sql/planner/lasts.h"

namespace vorlane {

// A subquery that has become a slot. Once its references have no constants left to run it never changes, and
// any number of threads may share it.
struct SlotQuery {
  Expr subquery;  // the node, with its operand if it has one
  OuterReferences references;
  bool is_array;                        // the result is what the subquery gives, as an array
  bool keeps_results = true;            // by what the references have read: the same gives the same
  bool varies = false;                  // the same row may give another value
  std::optional<Expr> instead = {};     // of the result, where it fails,
  std::optional<uint32_t> search = {};  // and where that is less work: the slot that looks for one value
};
using SlotQueries = std::vector<std::shared_ptr<SlotQuery>>;

// The positions in the rows around them that these read; some may come twice.
std::vector<uint32_t> slot_columns(const SlotQueries& slots);

// The subqueries of the expressions that one step of a statement evaluates for its rows. To run each for each
// row would take forever, and mostly there is no need:
//
//   SELECT name, (SELECT tax FROM countries WHERE code = c.country) FROM customers c
//   WHERE joined > (SELECT max(day) FROM audits)
//
//   max(day)  reads nothing of the customer. It runs once, before the first row is read, and its value takes
//             its place, so that an index on `joined` can serve.
//   tax       reads the country. A slot takes its place, and it runs when the evaluator asks for that slot.
//             Its results are kept by what it has read: 10,000 customers from 30 countries make 30 runs.
//
// If it also called random(), it would run for each customer. A slot that nobody asks for, as below a CASE,
// never runs and so never fails.
//
// This belongs to the step and serves its thread.
class SubquerySlots final : public InputSlotSource {
 public:
  // Both outlive it.
  SubquerySlots(const QueryContext& queries, const OuterRow& row) : queries_(queries), row_(&row) {}
  // With the slots that another one has made. It prepares no more.
  SubquerySlots(const QueryContext& queries, const SlotQueries& made);

  // Replaces each subquery of an expression, by a constant or by a slot. A subquery below CASE or COALESCE
  // always becomes a slot: it may never be wanted.
  void prepare(Expr& expr) { prepare(expr, Use::Value); }
  // The same for the WHERE of a block or a change, whose rows are those of one table. It may end when it has
  // so many; nothing: it comes to all.
  void prepare_where(Expr& where, const TableSchema& table, std::optional<uint64_t> wanted = std::nullopt);

  // The same for a part of WHERE, of which it only matters whether it is true.
  void prepare_part(Expr& condition) { prepare(condition, Use::Part); }

  // Whether there is no slot: nobody needs this object any more.
  bool empty() const noexcept { return slots_.empty(); }

  // Whether a slot depends on the row.
  bool read_row() const noexcept;

  SlotQueries share() const;
  Lasts lasts() const noexcept { return lasts_; }
  const std::vector<SearchedIn>& searched() const noexcept { return searched_; }

  // Whether the result of a slot may differ from call to call.
  bool vary() const noexcept;

  // Such a result stays the same within a row if the rows have numbers. This gives them theirs, as one more
  // column. It serves one run, and the producer outlives what it gives.
  BatchProducer number_rows(const BatchProducer& produce, size_t width);

  // To be called before the evaluator gets a batch. A subquery that all earlier rows have asked for, and that
  // has run often, runs for all rows of this batch together if it can. `part`: nothing else is evaluated.
  void work_ahead(const Batch& batch, const Expr* part = nullptr);

  Value input_slot(uint32_t slot, const EvalContext& context) override;

 private:
  struct Slot {
    std::shared_ptr<SlotQuery> query;
    ResultsByValues<Expr> results = {};
    uint64_t result_bytes = 0;  // of texts, arrays and sets in the results
    Row values = {};            // scratch: what the references read
    std::unique_ptr<SubqueryPlan> plan = {};
    uint64_t asked = 0;                                 // how often the evaluator has asked for it,
    uint64_t rows = 0;                                  // and how many rows `work_ahead` has seen
    std::vector<std::optional<Value>> row_values = {};  // by the number of the row; 0 is for no row

    bool is_full() const noexcept;
    // Whether results are worth remembering, since many rows ask for each.
    bool repeats_values() const noexcept;
  };

  // A part of WHERE is true or left out; a conditional expression may not be asked for.
  enum class Use : uint8_t { Value, Part, Conditional };
  void prepare(Expr& expr, Use use);
  struct OuterParts {
    Expr condition;
    std::optional<Expr> value_without = {};  // of the subquery; nothing: NULL
  };
  std::optional<OuterParts> take_outer_parts(Expr& subquery, Use use) const;
  bool is_outer_name(const Expr& name, const SelectStmt& block) const;
  // The sources taken out of a subquery, by how many rows they have.
  struct Untied {
    Expr count = {}, whole;
    InputRefExpr whole_slot = {};
    LiteralExpr without_rows;
    bool is_count;          // else the subquery is a test
    bool may_wait = false;  // the count, until the rest has not decided alone
  };
  std::optional<Untied> take_untied_sources(Expr& expr, Use use);
  Expr answer_with(Untied untied, Expr rest);
  std::optional<Expr> search_own_value(const Expr& part, const OuterReferences& references, bool is_guarded);
  Expr add_slot_for(Expr expr, OuterReferences references, Use use, bool is_guarded);
  Expr add_member_slots(const MemberSearch& search, const OuterReferences& references);
  Expr add_array_slot(Expr subquery, OuterReferences references);
  InputRefExpr add_slot(Expr subquery, OuterReferences references, bool is_array);
  std::optional<Value>* find_row_value(Slot& slot, std::span<const Value> row) const;
  bool spares_run(const Slot& slot) const noexcept;
  Value evaluate(Slot& slot, const EvalContext& context) const;
  Expr run(Slot& slot) const;
  static Expr answer_of(Slot& slot);
  void run_ahead(Slot& slot, const Batch& batch) const;

  const QueryContext& queries_;
  const OuterRow* row_ = nullptr;
  const AskingRows* asking_ = nullptr;  // null: nobody knows which rows will ask
  std::vector<Slot> slots_;
  std::optional<size_t> number_position_;  // in the rows, where they have numbers
  Lasts lasts_ = Lasts::Always;
  std::vector<SearchedIn> searched_;
};

// An expression outside of all rows, with the results of its subqueries.
Expr evaluate_subqueries(const QueryContext& queries, Expr expr);

// Whether an expression reads a slot.
bool reads_slot(const Expr& expr);

// Takes out of a condition those of its parts, joined by AND, that read no slot. They can be tested first, so
// that subqueries run only for the rows that pass. One that may fail stays as well, and is only tried first:
// a subquery may leave out the row.
std::optional<Expr> take_plain_conditions(std::optional<Expr>& condition, const ColumnScope& scope,
                                          std::span<const KnownColumn> known, SuppliedRows supplied);

}  // namespace vorlane
