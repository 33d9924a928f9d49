#pragma once

#include <concepts>

#include "sql/tree/statement.h"

namespace vorlane {

// The statements that a connection runs itself: no executor sees them.
template <class Kind>
concept SessionStatement =
    std::same_as<Kind, BeginStmt> || std::same_as<Kind, CommitStmt> || std::same_as<Kind, RollbackStmt> ||
    std::same_as<Kind, SavepointStmt> || std::same_as<Kind, ReleaseSavepointStmt> ||
    std::same_as<Kind, RollbackToStmt> || std::same_as<Kind, SetTimezoneStmt>;

// What must be known of a statement before it runs.
struct StatementTraits {
  bool controls_session = false;  // it is a SessionStatement
  bool mutates = false;           // it may change rows or the schema, and so needs a write transaction
  bool takes_parameters = false;
  bool helps_recovery = false;  // it can remove a definition that blocks the catalog
  bool comes_again = true;      // it is worth keeping parsed; a definition is rarely made twice
};

StatementTraits traits_of(const Statement& statement);

inline bool is_session_control(const Statement& statement) { return traits_of(statement).controls_session; }
inline bool is_mutating(const Statement& statement) { return traits_of(statement).mutates; }

// Whether there is an INSERT, UPDATE or DELETE in it: on either side of a compound, or in an entry of WITH.
bool modifies_data(const SelectBody& body);
bool modifies_data(const SelectQuery& query);

// Whether a block of the entry's body has a source of the entry's own name.
bool cte_references_self(const CteDefinition& cte);

}  // namespace vorlane
