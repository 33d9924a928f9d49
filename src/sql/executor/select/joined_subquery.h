#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"
#include "sql/tree/query.h"

namespace vorlane {

// A block whose WHERE finds the rows of one table by a subquery about another, with that subquery as one more
// source. So it runs for each client, whose bill is looked up, and not for each pair of the two:
//
//   before  SELECT c.name, b.price FROM client c, bill b
//           WHERE b.id = (SELECT id FROM bill WHERE client = c.id ORDER BY day DESC LIMIT 1)
//   after   SELECT c.name, b.price
//           FROM client c, (SELECT c.id AS ?1, (SELECT id FROM bill WHERE ...) AS ?2 FROM client c) ?, bill b
//           WHERE c.id = ?.?1 AND b.id = ?.?2
//
// It gives the same rows in the same order, unless it fails: it may ask for a client to whom the block would
// not come.
struct JoinedSubquery {
  SelectStmt block;
  uint64_t runs;  // about so many, if no LIMIT ends them
};

// A part of WHERE by which the block finds rows: an operand must equal what a subquery gives.
struct SubqueryTest {
  Expr operand, subquery;
  bool counts_null = false;
  size_t part = 0;              // the number among the conjuncts
  std::vector<Expr> told = {};  // what the subquery says of such a row
};

// What a subquery says of its row holds for the row that the block finds by it: here `b.client = c.id`. This
// adds such equalities to WHERE, so that keys lead from one table to the other, also where one is a view.
std::vector<SubqueryTest> add_compared_keys(const QueryContext& queries, SelectStmt& block);

// By one of the tests that `add_compared_keys` has found there. Nothing where that is not certain. If it
// takes a plan of the block to tell, `plan` is that.
std::optional<JoinedSubquery> join_subquery(const QueryContext& queries, const SelectStmt& block,
                                            std::span<const SubqueryTest> tests,
                                            std::shared_ptr<const JoinPlan>& plan);

}  // namespace vorlane
