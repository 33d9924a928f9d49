#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/hash.h"
#include "base/ids.h"
#include "sql/schema/table_schema.h"
#include "sql/schema/tree_names.h"
#include "sql/tree/definitions.h"
#include "txn/txn.h"

namespace vorlane {

struct ViewDef {
  std::string name;
  std::string sql;
  std::vector<std::string> columns;

  mutable Attachments attachments = {};  // what others derive from it, such as its parsed text
};

struct TriggerDef {
  std::string name;
  std::string table;
  TriggerTiming timing = TriggerTiming::Before;
  std::vector<TriggerEvent> events;
  TriggerGranularity granularity = TriggerGranularity::ForEachRow;
  std::optional<TransitionTables> referencing;
  std::optional<std::string> when_sql;
  std::string body_sql;
  bool enabled = true;
  uint64_t created = 0;  // microseconds since 1970

  mutable Attachments attachments = {};  // what others derive from it, such as its parsed texts
};
using TriggerPtr = std::shared_ptr<const TriggerDef>;

struct MatviewDef {
  std::string name;
  std::string definition;
  std::string storage_table;  // holds the rows
  bool populated = false;
  uint64_t created = 0;  // microseconds since 1970
};

template <class T>
using NameMap = tsl::robin_map<std::string, T, BytesHash, std::equal_to<>>;

// Everything a database defines, at one moment. Immutable once the catalog holds it, and shared: connections,
// snapshots and savepoints keep the same one. Names are lower-case.
struct SchemaObjects {
  NameMap<TablePtr> tables;  // with the tables behind TEMP names and materialised views
  NameMap<std::shared_ptr<const ViewDef>> views;
  NameMap<std::vector<TriggerPtr>> triggers;  // by table or view, in the order of their names: so they fire
  NameMap<std::shared_ptr<const MatviewDef>> matviews;

  // What somebody must repair; see schema_faults.h.
  std::optional<std::string> recovery_reason;  // describes an expression that calls a volatile function
  std::optional<std::string> pk_index_gap;     // a table without the index that finds its equal keys
  std::optional<std::string> fk_index_gap;     // a table with a foreign key that nothing backs
  std::optional<std::string> outdated_index;   // a table with an index that must be made anew

  // What other rooms derive from the schema and keep with it.
  mutable Attachments attachments;
};

using TreeStates = std::array<TreeState, kCatalogTrees.size()>;

// One session's view of the schema: the shared objects and what only this session sees. Copying it costs a
// few pointers; that is how statements, savepoints and transactions protect it.
//
// Two kinds of names: what a statement says goes through `find_table`, which knows the session's TEMP tables;
// what the catalog itself stores, such as the parent of a foreign key, goes through `get_table`. Trees and
// records are always named by the `name` of the table that was found.
class Catalog {
 public:
  explicit Catalog(uint64_t session = 0)
      : session_(session), objects_(std::make_shared<const SchemaObjects>()) {}

  // No other session of the database has the same: the stored names of TEMP tables hold it.
  uint64_t session() const noexcept { return session_; }

  // Null when there is none. Letter case does not count.
  TablePtr find_table(std::string_view name) const;
  std::shared_ptr<const ViewDef> find_view(std::string_view name) const;
  std::shared_ptr<const MatviewDef> find_matview(std::string_view name) const;
  // By the exact name under which it is stored.
  TablePtr get_table(std::string_view name) const;
  // Those of a table or a view, by that name too.
  std::span<const TriggerPtr> get_triggers(std::string_view name) const;

  // Null when there is none, or only on a TEMP table of another session. Letter case does not count.
  TriggerPtr find_trigger(std::string_view name) const;

  // The table that has an index of this name, of several the first by name. Null when there is none, or only
  // on a TEMP table of another session.
  TablePtr find_index_owner(std::string_view index) const;

  // Whether a table, a TEMP table or a materialised view has the name, letter case aside.
  bool relation_exists(std::string_view name) const;

  const SchemaObjects& objects() const noexcept { return *objects_; }

  // Changes with every change of the schema and never returns to an old value: what was derived from the
  // schema is good while it stands.
  uint64_t generation() const noexcept { return generation_; }

  // Makes a changed set of objects the current one: `change` gets a copy of the old. The trees must have
  // changed alike before.
  template <class Change>
  void change(Change&& change) {
    auto changed = std::make_shared<SchemaObjects>(*objects_);
    change(*changed);
    install_changed(std::move(changed));
  }
  void insert_table(TableSchema table);
  // With its triggers. The name is the stored one.
  void remove_table(std::string_view name);

  // Puts back an earlier copy after a rollback. The generation moves on when the schema had changed.
  void restore(Catalog earlier) noexcept;

  // The session's TEMP tables: what statements call them, in lower case, and the names under which they are
  // stored. A name goes with its table.
  const NameMap<std::string>& temp_names() const noexcept { return temp_names_; }
  void add_temp_name(std::string name, std::string stored_name);

  // What the objects were compared with last; catalog_load.h works with it.
  struct Stamp {
    static constexpr uint64_t kNever = UINT64_MAX;

    uint64_t commit = kNever;         // transactions on this commit see these objects
    std::optional<TreeStates> trees;  // that define them; nothing after a change
  };
  const Stamp& stamp() const noexcept { return stamp_; }
  void set_stamp(const Stamp& stamp) noexcept { stamp_ = stamp; }

  // For the loader.
  void install(std::shared_ptr<const SchemaObjects> objects);
  std::shared_ptr<const SchemaObjects> share_objects() const noexcept { return objects_; }

 private:
  bool is_foreign_temp_table(std::string_view name) const;
  void install_changed(std::shared_ptr<SchemaObjects> objects);

  uint64_t session_;
  std::shared_ptr<const SchemaObjects> objects_;
  NameMap<std::string> temp_names_;
  uint64_t generation_ = 0;
  Stamp stamp_;
};

}  // namespace vorlane
