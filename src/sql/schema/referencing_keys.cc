#include "sql/schema/referencing_keys.h"

#include <algorithm>
#include <vector>

namespace vorlane {
namespace {

struct ReferencingKeys {
  explicit ReferencingKeys(const SchemaObjects& objects) {
    for (const auto& [name, table] : objects.tables)
      for (const TableForeignKey& key : table->foreign_keys)
        by_parent[key.foreign_table].push_back({table.get(), &key});
    for (auto parent = by_parent.begin(); parent != by_parent.end(); ++parent)
      std::ranges::stable_sort(parent.value(), {}, [](const ReferencingKey& key) -> const std::string& {
        return key.child->name;
      });
  }

  NameMap<std::vector<ReferencingKey>> by_parent;
};

}  // namespace

std::span<const ReferencingKey> referencing_foreign_keys(const SchemaObjects& objects,
                                                         std::string_view table) {
  const auto& by_parent = objects.attachments.get<ReferencingKeys>(objects).by_parent;
  const auto found = by_parent.find(table);
  if (found == by_parent.end()) return {};
  return found->second;
}

const TableSchema* find_parent(const Catalog& catalog, const TableSchema& child, const TableForeignKey& key) {
  if (key.foreign_table == child.name) return &child;
  return catalog.get_table(key.foreign_table).get();
}

}  // namespace vorlane
