#pragma once

#include <utility>

#include "sql/planner/relation.h"
#include "sql/schema/catalog.h"
#include "sql/value/refuse.h"
#include "sql/value/statement_context.h"
#include "txn/txn.h"

namespace vorlane {

class KeptParts;
class SelectPlans;

// What a query has from the one around it.
struct QuerySurroundings {
  CteMap ctes = {};
  int view_depth = 0;     // how many views the query is inside of
  int trigger_depth = 0;  // and how many bodies of triggers
  // What the statement keeps from run to run; both may be null.
  SelectPlans* plans = nullptr;
  KeptParts* parts = nullptr;
};

// Where a query runs: the same for its SELECT blocks, its subqueries and its views, but for the relations
// that each of them adds for those inside it. It refers to what its maker keeps.
struct QueryContext : QuerySurroundings {
  QueryContext(Txn& txn, const Catalog& catalog, const StatementContext& context,
               QuerySurroundings around = {})
      : QuerySurroundings(std::move(around)), txn(txn), catalog(catalog), context(context) {}

  Txn& txn;
  const Catalog& catalog;
  const StatementContext& context;

  const CancelFlag* cancel() const noexcept { return context.cancel; }

  // For whoever changes rows. Fails with `Unsupported` in a transaction that only reads.
  WriteTxn& writer() const {
    if (WriteTxn* const writer = txn.writer()) return *writer;
    refuse("DML CTE bodies require an active write transaction");
  }

  // The same names with other parameters.
  QueryContext with_context(const StatementContext& other) const { return {txn, catalog, other, *this}; }

  // The same names over another state of the database, for which no part was kept.
  QueryContext with_txn(Txn& other) const {
    QueryContext there(other, catalog, context, *this);
    there.parts = nullptr;
    return there;
  }
};

}  // namespace vorlane
