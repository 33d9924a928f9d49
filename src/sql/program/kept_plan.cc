#include "sql/program/kept_plan.h"

#include <optional>
#include <utility>

#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/table_select.h"
#include "sql/tree/statement.h"

namespace vorlane {
namespace {

// The block of a query that has no other one, and one name in FROM.
const SelectStmt* find_only_block(const Statement& statement) {
  const auto* query = statement.as<SelectQuery>();
  const auto* block = query != nullptr && query->ctes.empty() ? query->body.as<SelectStmt>() : nullptr;
  return block != nullptr && block->from.is_named() && block->joins.empty() ? block : nullptr;
}

std::optional<uint64_t> owner_of_names(const Catalog& catalog) {
  if (catalog.temp_names().empty()) return std::nullopt;
  return catalog.session();
}

}  // namespace

struct KeptPlan::Entry {
  Entry(const SelectStmt& block, const Catalog& catalog)
      : objects(catalog.share_objects()), owner(owner_of_names(catalog)) {
    const TablePtr table = find_source_table(catalog, block.from.name);
    if (table != nullptr && !contains_subquery(block)) plan.emplace(*table, block, SuppliedRows());
  }

  bool is_good_for(const Catalog& catalog) const {
    return objects.get() == &catalog.objects() && owner == owner_of_names(catalog);
  }

  const std::shared_ptr<const SchemaObjects> objects;  // hold the plan's table
  const std::optional<uint64_t> owner;
  std::optional<TableSelect> plan;
};

std::shared_ptr<const TableSelect> KeptPlan::find(const Statement& statement, const Catalog& catalog) {
  const SelectStmt* const block = find_only_block(statement);
  if (block == nullptr) return nullptr;

  std::shared_ptr<const Entry>& kept = owner_of_names(catalog) ? private_ : shared_;
  std::unique_lock lock(mutex_);
  std::shared_ptr<const Entry> entry = kept;
  lock.unlock();
  if (entry == nullptr || !entry->is_good_for(catalog)) {
    entry = std::make_shared<const Entry>(*block, catalog);
    lock.lock();
    kept = entry;
  }
  if (!entry->plan) return nullptr;
  const TableSelect* const plan = &*entry->plan;
  return {std::move(entry), plan};
}

}  // namespace vorlane
