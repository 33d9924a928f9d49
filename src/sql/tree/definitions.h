#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ann/metric.h"
#include "sql/tree/expr.h"

namespace vorlane {

// What CREATE statements define and the catalog keeps.

// An expression of a definition: the text is stored, the tree is evaluated.
struct StoredExpr {
  Expr expr;
  std::string sql;
  bool operator==(const StoredExpr&) const = default;
};

enum class GeneratedKind : uint8_t { Stored, Virtual };

struct ColumnSpec {
  std::string name;
  DataType data_type;
  bool nullable = true;
  bool is_primary_key = false;
  std::optional<StoredExpr> default_value;
  std::optional<StoredExpr> check;
  std::optional<std::string> check_name;
  std::optional<StoredExpr> generated;
  std::optional<GeneratedKind> generated_kind;
  Collation collation = Collation::Binary;
  bool operator==(const ColumnSpec&) const = default;
};

struct TableCheckConstraint {
  std::optional<std::string> name;
  StoredExpr condition;
  bool operator==(const TableCheckConstraint&) const = default;
};

struct UniqueIndexDef {
  std::optional<std::string> name;
  std::vector<std::string> columns;
  bool operator==(const UniqueIndexDef&) const = default;
};

enum class ReferentialAction : uint8_t { NoAction, Restrict, Cascade, SetNull, SetDefault };

struct ForeignKeyDef {
  std::optional<std::string> name;
  std::vector<std::string> columns;
  std::string foreign_table;
  std::vector<std::string> referred_columns;
  ReferentialAction on_delete = ReferentialAction::NoAction;
  ReferentialAction on_update = ReferentialAction::NoAction;
  bool deferrable = false;
  bool initially_deferred = false;
  bool operator==(const ForeignKeyDef&) const = default;
};

struct BTreeKind {
  bool operator==(const BTreeKind&) const = default;
};
enum class GinOpClass : uint8_t { JsonbOps, JsonbPathOps };
struct GinKind {
  GinOpClass op_class = GinOpClass::JsonbOps;
  bool operator==(const GinKind&) const = default;
};
struct FtsKind {
  uint8_t config_id = 0;  // the text-search configuration
  bool operator==(const FtsKind&) const = default;
};
struct AnnKind {
  Metric metric = Metric::L2;
  bool operator==(const AnnKind&) const = default;
};
using IndexKind = std::variant<BTreeKind, GinKind, FtsKind, AnnKind>;

// Whether the index has postings or a graph instead of one entry for each row.
inline bool is_inverted(const IndexKind& kind) noexcept { return !std::holds_alternative<BTreeKind>(kind); }

// Whether rows have entries in the tree of the index. That of an ANN index stays empty: its graph is made of
// the table when somebody searches.
inline bool has_entries(const IndexKind& kind) noexcept { return !std::holds_alternative<AnnKind>(kind); }

struct IndexKeySpec {
  std::variant<std::string, StoredExpr> value;  // the name of a column, or what is computed
  std::optional<Collation> collation;
  bool operator==(const IndexKeySpec&) const = default;
};

enum class TriggerTiming : uint8_t { Before, After, InsteadOf };
enum class TriggerGranularity : uint8_t { ForEachRow, ForEachStatement };

struct TriggerEvent {
  enum Kind : uint8_t { Insert, Update, Delete };

  Kind kind = Insert;
  std::vector<std::string> columns;  // of UPDATE OF; empty means every column
  bool operator==(const TriggerEvent&) const = default;
};

struct TransitionTables {
  std::optional<std::string> new_table_alias;
  std::optional<std::string> old_table_alias;
  bool operator==(const TransitionTables&) const = default;
};

}  // namespace vorlane
