#include "sql/program/program.h"

#include <utility>

#include "sql/executor/kept_parts.h"
#include "sql/executor/repeatable.h"
#include "txn/visit_scope.h"

namespace vorlane {

ExecutionResult Program::run(Txn& txn, Catalog& catalog, const StatementContext& context, KeptResults& kept) {
  const auto* query = statement_.as<SelectQuery>();
  // Whoever bounds or counts what is read wants it to be read.
  if (query == nullptr || txn.writer() != nullptr || txn.limits.budget != nullptr ||
      !txn.limits.visits.empty())
    return execute_statement(txn, catalog, statement_, context, &plan_);
  const ResultKey key{txn.generation(), context.parameters};
  if (std::optional<QueryResult> known = result_.find(key)) {
    txn.check();
    return *std::move(known);
  }
  const VisitScope visits(txn);
  ExecutionResult result = run_with_parts(txn, catalog, context, kept);
  if (visits.count() > kFewEntries && is_repeatable(*query, catalog))
    result_.keep(kept, key, std::get<QueryResult>(result));
  return result;
}

// Without parameters the whole result is kept. With TEMP tables a name may mean another thing in a view.
ExecutionResult Program::run_with_parts(Txn& txn, Catalog& catalog, const StatementContext& context,
                                        KeptResults& kept) {
  const uint64_t generation = txn.generation();
  if (context.parameters.empty() || !plan_.empty() || !catalog.temp_names().empty() ||
      !kept.takes(generation))
    return execute_statement(txn, catalog, statement_, context, &plan_);
  const auto known = parts_.find<KeptParts>(generation);
  KeptParts parts = known != nullptr ? *known : KeptParts();
  if (had_large_part_) parts.make_only_wanted();
  const KeptPart* const known_part = parts.newest();
  ExecutionResult result = execute_statement(txn, catalog, statement_, context, &plan_, &parts);
  if (parts.makes_only_wanted()) had_large_part_ = true;
  // A part may hold a row for which a condition has failed. Another run would not know.
  if (parts.newest() != known_part && !context.may_have_passed_failure())
    kept.keep(parts_, generation, std::make_shared<const KeptParts>(parts), parts.bytes());
  return result;
}

}  // namespace vorlane
