#include "sql/schema/catalog.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/schema/constraint_gaps.h"

namespace vorlane {

TablePtr Catalog::get_table(std::string_view name) const {
  const auto found = objects_->tables.find(name);
  return found != objects_->tables.end() ? found->second : nullptr;
}

TablePtr Catalog::find_table(std::string_view name) const {
  if (std::any_of(name.begin(), name.end(), [](char c) { return to_ascii_lower(c) != c; }))
    return find_table(ascii_lower(name));
  if (const auto view = objects_->matviews.find(name); view != objects_->matviews.end())
    return get_table(view->second->storage_table);
  if (const auto temp = temp_names_.find(name); temp != temp_names_.end()) return get_table(temp->second);
  return get_table(name);
}

void Catalog::install(std::shared_ptr<SchemaObjects> objects) {
  objects_ = std::move(objects);
  ++generation_;
}

void Catalog::insert_table(TableSchema table) {
  change([&](SchemaObjects& objects) {
    std::string name = ascii_lower(table.name);
    objects.tables[std::move(name)] = std::make_shared<const TableSchema>(std::move(table));
    find_constraint_gaps(objects);
  });
}

void Catalog::restore(const Catalog& earlier) {
  const uint64_t generation =
      generation_ == earlier.generation_ ? generation_ : std::max(generation_, earlier.generation_) + 1;
  *this = earlier;
  generation_ = generation;
}

void Catalog::add_temp_name(std::string name, std::string stored_name) {
  temp_names_[std::move(name)] = std::move(stored_name);
  ++generation_;
}

std::optional<std::string> Catalog::forget_temp_name(std::string_view name) {
  const auto found = temp_names_.find(ascii_lower(name));
  if (found == temp_names_.end()) return std::nullopt;
  std::string stored_name = found->second;
  temp_names_.erase(found);
  ++generation_;
  return stored_name;
}

}  // namespace vorlane
