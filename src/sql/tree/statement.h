#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "sql/tree/definitions.h"
#include "sql/tree/query.h"

namespace vorlane {

struct Statement;
extern template struct BoxOperations<Statement>;

struct CreateTableStmt {
  std::string name;
  std::vector<ColumnSpec> columns;
  std::vector<std::string> primary_key;
  bool if_not_exists = false;
  std::vector<TableCheckConstraint> check_constraints;
  std::vector<ForeignKeyDef> foreign_keys;
  std::vector<UniqueIndexDef> unique_indices;
  bool strict = false;
  bool temporary = false;
  bool operator==(const CreateTableStmt&) const = default;
};

struct DropTableStmt {
  std::string name;
  bool if_exists = false;
  bool operator==(const DropTableStmt&) const = default;
};

struct CreateIndexStmt {
  std::string index_name;
  std::string table_name;
  std::vector<IndexKeySpec> keys;
  bool unique = false;
  bool if_not_exists = false;
  std::optional<StoredExpr> predicate;
  IndexKind kind;
  std::vector<std::string> ann_filter_cols;
  bool concurrently = false;
  bool operator==(const CreateIndexStmt&) const = default;
};

struct DropIndexStmt {
  std::string index_name;
  bool if_exists = false;
  bool operator==(const DropIndexStmt&) const = default;
};

struct CreateViewStmt {
  std::string name;
  std::string sql;
  std::vector<std::string> column_aliases;
  bool or_replace = false;
  bool if_not_exists = false;
  bool operator==(const CreateViewStmt&) const = default;
};

struct DropViewStmt {
  std::string name;
  bool if_exists = false;
  bool operator==(const DropViewStmt&) const = default;
};

struct CreateMatviewStmt {
  std::string name;
  std::string select_sql;
  SelectQuery select_parsed;
  bool with_data = true;
  bool if_not_exists = false;
  bool operator==(const CreateMatviewStmt&) const = default;
};

struct RefreshMatviewStmt {
  std::string name;
  bool concurrently = false;
  bool operator==(const RefreshMatviewStmt&) const = default;
};

struct DropMatviewStmt {
  std::string name;
  bool if_exists = false;
  bool cascade = false;
  bool operator==(const DropMatviewStmt&) const = default;
};

struct ReindexStmt {
  enum Target : uint8_t { All, Table, Index, TableOrIndex };

  Target target = All;
  std::string name;  // empty for All
  bool operator==(const ReindexStmt&) const = default;
};

struct CreateTriggerStmt {
  std::string name;
  TriggerTiming timing = TriggerTiming::Before;
  std::vector<TriggerEvent> events;
  std::string target;
  TriggerGranularity granularity = TriggerGranularity::ForEachRow;
  std::optional<TransitionTables> referencing;
  std::optional<StoredExpr> when;
  std::string body_sql;
  std::vector<Statement> body;
  bool if_not_exists = false;
  bool operator==(const CreateTriggerStmt&) const = default;
};

struct DropTriggerStmt {
  std::string name;
  std::optional<std::string> table;
  bool if_exists = false;
  bool operator==(const DropTriggerStmt&) const = default;
};

struct AddColumn {
  ColumnSpec column;
  std::vector<TableCheckConstraint> further_checks;  // behind the first one, which the column has
  std::vector<ForeignKeyDef> foreign_keys;
  bool if_not_exists = false;
  bool operator==(const AddColumn&) const = default;
};
struct DropColumn {
  std::string name;
  bool if_exists = false;
  bool operator==(const DropColumn&) const = default;
};
struct RenameColumn {
  std::string old_name;
  std::string new_name;
  bool operator==(const RenameColumn&) const = default;
};
struct RenameTable {
  std::string new_name;
  bool operator==(const RenameTable&) const = default;
};
// ENABLE or DISABLE, one trigger or all.
struct SwitchTrigger {
  std::optional<std::string> name;  // none: all of them
  bool enable = false;
  bool operator==(const SwitchTrigger&) const = default;
};
using AlterTableOp = std::variant<AddColumn, DropColumn, RenameColumn, RenameTable, SwitchTrigger>;

struct AlterTableStmt {
  std::string table;
  AlterTableOp op;
  bool operator==(const AlterTableStmt&) const = default;
};

struct TruncateStmt {
  std::vector<std::string> tables;
  bool operator==(const TruncateStmt&) const = default;
};

enum class AccessMode : uint8_t { Default, ReadWrite, ReadOnly };

struct BeginStmt {
  AccessMode access_mode = AccessMode::Default;
  bool operator==(const BeginStmt&) const = default;
};
struct CommitStmt {
  bool operator==(const CommitStmt&) const = default;
};
struct RollbackStmt {
  bool operator==(const RollbackStmt&) const = default;
};
struct SavepointStmt {
  std::string name;
  bool operator==(const SavepointStmt&) const = default;
};
struct ReleaseSavepointStmt {
  std::string name;
  bool operator==(const ReleaseSavepointStmt&) const = default;
};
struct RollbackToStmt {
  std::string name;
  bool operator==(const RollbackToStmt&) const = default;
};

struct SetTimezoneStmt {
  enum Setting : uint8_t { Default, Local, Named, OffsetSeconds };

  Setting setting = Default;
  std::string zone_name;       // of Named
  int32_t offset_seconds = 0;  // of OffsetSeconds, east of UTC
  bool local = false;          // SET LOCAL: until the transaction ends
  bool operator==(const SetTimezoneStmt&) const = default;
};

struct ExplainStmt {
  Box<Statement> inner;
  bool analyze = false;
  bool operator==(const ExplainStmt&) const = default;
};

// One statement of SQL. It owns everything below it; copying it copies the tree.
struct Statement {
  using Node =
      std::variant<CreateTableStmt, DropTableStmt, CreateIndexStmt, DropIndexStmt, CreateViewStmt,
                   DropViewStmt, CreateMatviewStmt, RefreshMatviewStmt, DropMatviewStmt, ReindexStmt,
                   CreateTriggerStmt, DropTriggerStmt, AlterTableStmt, InsertStmt, SelectQuery, UpdateStmt,
                   DeleteStmt, TruncateStmt, BeginStmt, CommitStmt, RollbackStmt, SavepointStmt,
                   ReleaseSavepointStmt, RollbackToStmt, SetTimezoneStmt, ExplainStmt>;

  // The node as one of its types, or null.
  template <class T>
  const T* as() const noexcept {
    return std::get_if<T>(&node);
  }
  template <class T>
  T* as() noexcept {
    return std::get_if<T>(&node);
  }

  bool operator==(const Statement&) const = default;

  Node node;
};

}  // namespace vorlane
