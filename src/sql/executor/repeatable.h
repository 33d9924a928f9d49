#pragma once

namespace vorlane {

class Catalog;
struct SelectQuery;
struct SelectStmt;

// Whether a query gives the same rows whenever it reads the same state with the same parameters, in any
// session: no clock, chance or time zone has a say, no system table, no approximate search. In doubt it does
// not.
bool is_repeatable(const SelectQuery& query, const Catalog& catalog);
bool is_repeatable(const SelectStmt& block, const Catalog& catalog);
// Whether it does so while one statement runs: the clock stands still then.
bool is_repeatable_in_statement(const SelectStmt& block, const Catalog& catalog);

}  // namespace vorlane
