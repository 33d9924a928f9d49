#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <variant>

#include "sql/eval/bind_names.h"
#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

struct SystemTable;

using RelationPtr = std::shared_ptr<const Relation>;
using ViewPtr = std::shared_ptr<const ViewDef>;

// What a name in FROM can mean.
using NamedSource = std::variant<RelationPtr, ViewPtr, TablePtr, const SystemTable*>;

// The first that has the name, letter case aside: an entry of WITH, a TEMP table of the session, a view, a
// table, a system table. Fails with `TableNotFound`.
NamedSource find_source(const QueryContext& queries, std::string_view name);
// The same where WITH does not count, as for the table that a statement changes.
NamedSource find_source(const Catalog& catalog, std::string_view name);
// The same without failing.
std::optional<NamedSource> look_up_source(const Catalog& catalog, std::string_view name);

// Null when the name means something else than a table, or nothing.
TablePtr find_source_table(const QueryContext& queries, std::string_view name);
TablePtr find_source_table(const Catalog& catalog, std::string_view name);
// The same for a view, and for an entry of WITH that was made first.
ViewPtr find_source_view(const QueryContext& queries, std::string_view name);
RelationPtr find_source_entry(const QueryContext& queries, std::string_view name);

// Whether each source of a block is a table, and none a view or an entry of WITH.
bool reads_only_tables(const QueryContext& queries, const SelectStmt& block);

// Whether the name of each source of a block is its own, and none that a trigger has for a row.
bool has_clear_names(const SelectStmt& block, SuppliedRows supplied);

// The catalog for a text that the database has stored, such as a view's. That means the same in every
// session, so no TEMP table stands in for anything else that has its name. `catalog` outlives it.
class StoredTextCatalog {
 public:
  explicit StoredTextCatalog(const Catalog& catalog);

  const Catalog& get() const noexcept { return copy_ ? *copy_ : catalog_; }

 private:
  const Catalog& catalog_;
  std::optional<Catalog> copy_;  // nothing: the session has no TEMP tables
};

}  // namespace vorlane
