#include "sql/schema/catalog_load.h"

#include <algorithm>
#include <mutex>

#include "base/ascii.h"
#include "sql/schema/object_records.h"
#include "sql/schema/schema_faults.h"
#include "sql/schema/schema_record.h"
#include "txn/tree/cursor.h"
#include "txn/tree_state.h"

namespace vorlane {
namespace {

// The last schema that somebody has loaded or committed, and where its trees stood.
class SharedSchema {
 public:
  std::shared_ptr<const SchemaObjects> find(const TreeStates& trees) {
    const std::lock_guard lock(mutex_);
    return trees == trees_ ? objects_ : nullptr;
  }
  void put(const TreeStates& trees, std::shared_ptr<const SchemaObjects> objects) {
    const std::lock_guard lock(mutex_);
    trees_ = trees;
    objects_.swap(objects);  // what was there is freed behind the lock
  }

 private:
  std::mutex mutex_;
  TreeStates trees_;
  std::shared_ptr<const SchemaObjects> objects_;  // null at first
};

TreeStates read_tree_states(Txn& txn) {
  TreeStates states;
  for (size_t i = 0; i < states.size(); ++i) states[i] = tree_state(txn, kCatalogTrees[i]);
  return states;
}

// Passes each record of a tree to `add`. There may be no such tree.
template <class Add>
void for_each_record(Txn& txn, const char* tree_name, Add add) {
  const auto tree = txn.find_tree(tree_name);
  if (!tree) return;
  Cursor cursor(txn, tree->root);
  for (bool more = cursor.seek(""); more; more = cursor.next()) add(cursor.value());
}

template <class T>
std::shared_ptr<const T> share(T object) {
  return std::make_shared<const T>(std::move(object));
}

}  // namespace

std::shared_ptr<const SchemaObjects> load_schema_objects(Txn& txn) {
  auto objects = std::make_shared<SchemaObjects>();
  for_each_record(txn, kSchemaTree, [&](std::string_view record) {
    TablePtr table = share(decode_table_schema(record));
    objects->tables[table->name] = std::move(table);
  });
  for_each_record(txn, kViewTree, [&](std::string_view record) {
    auto view = share(decode_view_record(record));
    objects->views[view->name] = std::move(view);
  });
  for_each_record(txn, kTriggerTree, [&](std::string_view record) {
    auto trigger = share(decode_trigger_record(record));
    objects->triggers[ascii_lower(trigger->table)].push_back(std::move(trigger));
  });
  for (auto list = objects->triggers.begin(); list != objects->triggers.end(); ++list)
    std::ranges::sort(list.value(), {},
                      [](const auto& trigger) -> const std::string& { return trigger->name; });
  for_each_record(txn, kMatviewTree, [&](std::string_view record) {
    auto view = share(decode_matview_record(record));
    objects->matviews[ascii_lower(view->name)] = std::move(view);
  });
  find_schema_faults(*objects);
  return objects;
}

void refresh_catalog(Catalog& catalog, Txn& txn, Attachments& database) {
  const uint64_t commit = txn.generation();
  if (catalog.stamp().commit == commit) return;
  const TreeStates trees = read_tree_states(txn);
  if (catalog.stamp().trees != trees) {
    auto& shared = database.get<SharedSchema>();
    auto objects = shared.find(trees);
    if (objects == nullptr) {
      objects = load_schema_objects(txn);
      if (txn.is_committed()) shared.put(trees, objects);
    }
    catalog.install(std::move(objects));
  }
  catalog.set_stamp({commit, trees});
}

void confirm_catalog(Catalog& catalog, Txn& txn) {
  catalog.set_stamp({txn.generation(), read_tree_states(txn)});
}

void publish_catalog(Catalog& catalog, uint64_t generation, Attachments& database) {
  const Catalog::Stamp& stamp = catalog.stamp();
  if (!stamp.trees) return;
  database.get<SharedSchema>().put(*stamp.trees, catalog.share_objects());
  catalog.set_stamp({generation, stamp.trees});
}

}  // namespace vorlane
