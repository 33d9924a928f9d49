#include "sql/schema/catalog.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/schema/schema_faults.h"

namespace vorlane {
namespace {

// Calls `use` with the name in lower case, without a copy when it is.
template <class Use>
auto with_lower_name(std::string_view name, Use use) {
  const bool is_lower = std::all_of(name.begin(), name.end(), [](char c) { return to_ascii_lower(c) == c; });
  return is_lower ? use(name) : use(std::string_view(ascii_lower(name)));
}

template <class T>
T find_in(const NameMap<T>& map, std::string_view name) {
  const auto found = map.find(name);
  return found != map.end() ? found->second : nullptr;
}

}  // namespace

// Names.

TablePtr Catalog::get_table(std::string_view name) const { return find_in(objects_->tables, name); }

TablePtr Catalog::find_table(std::string_view name) const {
  return with_lower_name(name, [this](std::string_view lower) {
    if (const auto temp = temp_names_.find(lower); temp != temp_names_.end()) return get_table(temp->second);
    const auto view = find_in(objects_->matviews, lower);
    return get_table(view != nullptr ? view->storage_table : lower);
  });
}

std::shared_ptr<const ViewDef> Catalog::find_view(std::string_view name) const {
  return with_lower_name(name, [this](std::string_view lower) { return find_in(objects_->views, lower); });
}

std::shared_ptr<const MatviewDef> Catalog::find_matview(std::string_view name) const {
  return with_lower_name(name, [this](std::string_view lower) { return find_in(objects_->matviews, lower); });
}

std::span<const TriggerPtr> Catalog::get_triggers(std::string_view name) const {
  if (objects_->triggers.empty()) return {};
  const auto found = objects_->triggers.find(name);
  return found != objects_->triggers.end() ? std::span(found->second) : std::span<const TriggerPtr>();
}

TriggerPtr Catalog::find_trigger(std::string_view name) const {
  for (const auto& [table, triggers] : objects_->triggers)
    for (const TriggerPtr& trigger : triggers)
      if (equals_ignore_case(trigger->name, name) && !is_foreign_temp_table(table)) return trigger;
  return nullptr;
}

bool Catalog::relation_exists(std::string_view name) const {
  return with_lower_name(name, [this](std::string_view lower) {
    return objects_->matviews.contains(lower) || temp_names_.contains(lower) ||
           objects_->tables.contains(lower);
  });
}

TablePtr Catalog::find_index_owner(std::string_view index) const {
  TablePtr owner;
  for (const auto& [name, table] : objects_->tables)
    if ((owner == nullptr || name < owner->name) && table->find_index(index) != nullptr &&
        !is_foreign_temp_table(name))
      owner = table;
  return owner;
}

bool Catalog::is_foreign_temp_table(std::string_view name) const {
  return is_temp_table(name) && std::none_of(temp_names_.begin(), temp_names_.end(),
                                             [&](const auto& own_table) { return own_table.second == name; });
}

// Changes.

void Catalog::install(std::shared_ptr<const SchemaObjects> objects) {
  objects_ = std::move(objects);
  ++generation_;
  stamp_ = {};
  for (auto name = temp_names_.begin(); name != temp_names_.end();)
    name = get_table(name->second) != nullptr ? std::next(name) : temp_names_.erase(name);
}

void Catalog::install_changed(std::shared_ptr<SchemaObjects> objects) {
  update_schema_faults(*objects, *objects_);
  install(std::move(objects));
}

void Catalog::insert_table(TableSchema table) {
  change([&](SchemaObjects& objects) {
    std::string name = ascii_lower(table.name);
    objects.tables[std::move(name)] = std::make_shared<const TableSchema>(std::move(table));
  });
}

void Catalog::remove_table(std::string_view name) {
  change([&](SchemaObjects& objects) {
    objects.tables.erase(name);
    const auto found = objects.triggers.find(name);
    if (found == objects.triggers.end()) return;
    // Those of a view that hides the table stay.
    std::vector<TriggerPtr> of_view = found->second;
    std::erase_if(of_view,
                  [](const TriggerPtr& trigger) { return trigger->timing != TriggerTiming::InsteadOf; });
    objects.triggers.erase(name);
    if (!of_view.empty()) objects.triggers[std::string(name)] = std::move(of_view);
  });
}

void Catalog::restore(Catalog earlier) noexcept {
  const uint64_t generation =
      generation_ == earlier.generation_ ? generation_ : std::max(generation_, earlier.generation_) + 1;
  *this = std::move(earlier);
  generation_ = generation;
}

void Catalog::add_temp_name(std::string name, std::string stored_name) {
  temp_names_[std::move(name)] = std::move(stored_name);
  ++generation_;
}

}  // namespace vorlane
