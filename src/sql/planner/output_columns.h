#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/source_column.h"
#include "sql/tree/query.h"

namespace vorlane {

inline bool is_wildcard(const SelectColumn& item) noexcept { return item.kind != SelectColumn::Expression; }
bool has_wildcard(const SelectStmt& select) noexcept;
// Puts these columns where a select list has a star.
void replace_stars(std::vector<SelectColumn>& columns, const std::vector<SelectColumn>& given);

// The columns that a select list makes of rows with these columns, which `scope` names.
std::vector<SourceColumn> output_columns(std::span<const SelectColumn> items,
                                         const std::vector<SourceColumn>& source, const ColumnScope& scope);

// For each of these its position in the source. Of what is computed there is none.
std::vector<uint32_t> output_positions(std::span<const SelectColumn> items, const ColumnScope& source,
                                       SuppliedRows supplied);

// The alias of an item, else the text of its expression.
std::string output_name(const SelectColumn& item);
// The column that an item gives, of which only the name is known.
SourceColumn named_output(const SelectColumn& item);

// The expression with this alias, if any.
const Expr* find_by_alias(std::span<const SelectColumn> items, std::string_view alias) noexcept;

// Puts these expressions where a condition names them by alias; a column of the source comes before them.
void expand_aliases(Expr& condition, std::span<const SelectColumn> items, const ColumnScope& source);

// The column of the source that an item of ORDER BY sorts by, also where it gives a position or an alias.
// None of them when it sorts by anything else.
uint32_t find_sorted_column(const OrderByItem& item, const SelectStmt& select, const ColumnScope& source,
                            SuppliedRows supplied);

// The output column that an item of ORDER BY names by position or by alias; nothing when it is an expression
// over the source. Fails when there is no such column.
std::optional<uint32_t> resolve_output_reference(const OrderByItem& item, const ColumnScope& output);

}  // namespace vorlane
