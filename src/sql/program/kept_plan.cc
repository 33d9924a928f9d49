#include "sql/program/kept_plan.h"

#include <optional>
#include <utility>

#include "sql/program/program.h"
#include "sql/tree/statement.h"

namespace vorlane {
namespace {

bool is_about_rows(const Statement& statement) {
  return statement.as<SelectQuery>() || statement.as<InsertStmt>() || statement.as<UpdateStmt>() ||
         statement.as<DeleteStmt>();
}

std::optional<uint64_t> owner_of_names(const Catalog& catalog) {
  if (catalog.temp_names().empty()) return std::nullopt;
  return catalog.session();
}

}  // namespace

struct KeptPlan::Entry {
  Entry(const Statement& statement, const Catalog& catalog)
      : objects(catalog.share_objects()), owner(owner_of_names(catalog)), program(statement, catalog) {}

  bool is_good_for(const Catalog& catalog) const {
    return objects.get() == &catalog.objects() && owner == owner_of_names(catalog);
  }

  const std::shared_ptr<const SchemaObjects> objects;  // hold the plan's table
  const std::optional<uint64_t> owner;
  Program program;
};

std::shared_ptr<Program> KeptPlan::find(const Statement& statement, const Catalog& catalog) {
  if (!is_about_rows(statement)) return nullptr;

  std::shared_ptr<Entry>& kept = owner_of_names(catalog) ? private_ : shared_;
  std::unique_lock lock(mutex_);
  std::shared_ptr<Entry> entry = kept;
  lock.unlock();
  if (entry == nullptr || !entry->is_good_for(catalog)) {
    entry = std::make_shared<Entry>(statement, catalog);
    std::shared_ptr<Entry> old = entry;
    lock.lock();
    kept.swap(old);
    lock.unlock();  // before the old one ends: its result takes another lock
  }
  Program* const program = &entry->program;
  return {std::move(entry), program};
}

}  // namespace vorlane
