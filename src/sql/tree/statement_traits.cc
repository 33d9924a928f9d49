#include "sql/tree/statement_traits.h"

#include <algorithm>

#include "sql/tree/count_readers.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

constexpr StatementTraits kChangesRows = {.mutates = true, .takes_parameters = true};
constexpr StatementTraits kMutates = {.mutates = true};
constexpr StatementTraits kDefines = {.mutates = true, .comes_again = false};
constexpr StatementTraits kRemoves = {.mutates = true, .helps_recovery = true, .comes_again = false};

// One for each kind, and none for all the others: a new kind does not compile without its own.
StatementTraits traits(const SessionStatement auto&) { return {.controls_session = true}; }
StatementTraits traits(const InsertStmt&) { return kChangesRows; }
StatementTraits traits(const UpdateStmt&) { return kChangesRows; }
StatementTraits traits(const DeleteStmt&) { return kChangesRows; }
StatementTraits traits(const TruncateStmt&) { return kMutates; }
StatementTraits traits(const ReindexStmt&) { return kMutates; }
StatementTraits traits(const RefreshMatviewStmt&) { return kMutates; }
StatementTraits traits(const CreateTableStmt&) { return kDefines; }
StatementTraits traits(const CreateIndexStmt&) { return kDefines; }
StatementTraits traits(const CreateViewStmt&) { return kDefines; }
StatementTraits traits(const CreateMatviewStmt&) { return kDefines; }
StatementTraits traits(const CreateTriggerStmt&) { return kDefines; }
StatementTraits traits(const DropViewStmt&) { return kDefines; }
StatementTraits traits(const DropMatviewStmt&) { return kDefines; }
StatementTraits traits(const DropTriggerStmt&) { return kDefines; }
StatementTraits traits(const DropTableStmt&) { return kRemoves; }
StatementTraits traits(const DropIndexStmt&) { return kRemoves; }

StatementTraits traits(const AlterTableStmt& alter) {
  return std::holds_alternative<DropColumn>(alter.op) ? kRemoves : kDefines;
}
StatementTraits traits(const SelectQuery& query) {
  return {.mutates = modifies_data(query), .takes_parameters = true};
}
StatementTraits traits(const ExplainStmt& explain) {
  const StatementTraits inner = traits_of(*explain.inner);
  return {.mutates = explain.analyze && inner.mutates, .takes_parameters = inner.takes_parameters};
}

bool has_source(const SelectStmt& block, std::string_view name) {
  return names_source(block.from, name) || std::ranges::any_of(block.joins, [&](const JoinClause& join) {
           return names_source(join.source, name);
         });
}

bool reads_source(const SelectBody& body, std::string_view name) {
  check_stack();
  if (const auto* compound = body.as<CompoundSelect>())
    return reads_source(compound->left, name) || reads_source(compound->right, name);
  const auto* block = body.as<SelectStmt>();
  return block != nullptr && has_source(*block, name);
}

}  // namespace

StatementTraits traits_of(const Statement& statement) {
  return std::visit([](const auto& node) { return traits(node); }, statement.node);
}

bool modifies_data(const SelectBody& body) {
  // A long chain of UNIONs grows to the left.
  const SelectBody* left = &body;
  for (; const auto* compound = left->as<CompoundSelect>(); left = &compound->left)
    if (modifies_data(compound->right)) return true;
  return left->is_dml();
}

bool modifies_data(const SelectQuery& query) {
  return modifies_data(query.body) ||
         std::ranges::any_of(query.ctes, [](const CteDefinition& cte) { return modifies_data(cte.body); });
}

bool cte_references_self(const CteDefinition& cte) { return reads_source(cte.body, cte.name); }

}  // namespace vorlane
