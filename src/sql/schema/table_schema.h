#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/attachments.h"
#include "sql/tree/definitions.h"

namespace vorlane {

// Where a column stands in its table, counted from 0 in the order of declaration.
using ColumnPosition = uint16_t;

inline constexpr size_t kMaxColumns = 65'535;

struct TableColumn {
  std::string name;
  DataType data_type;
  ColumnPosition position = 0;
  bool nullable = true;
  std::optional<StoredExpr> default_value;
  std::optional<StoredExpr> check;
  std::optional<std::string> check_name;
  std::optional<StoredExpr> generated;
  std::optional<GeneratedKind> generated_kind;
  Collation collation = Collation::Binary;

  bool is_virtual() const noexcept { return generated_kind == GeneratedKind::Virtual; }

  // The collation under which values of this column are equal: that of a TEXT or INTERVAL column, else
  // Binary. Under another one than Binary two keys with different bytes can be equal.
  Collation comparison_collation() const noexcept;
};

// A part of an index key: a column under a collation, or something computed.
struct KeyColumn {
  ColumnPosition position = 0;
  Collation collation = Collation::Binary;
  bool operator==(const KeyColumn&) const = default;
};
using IndexKey = std::variant<KeyColumn, StoredExpr>;

// What the entries of an index are worth. The record of its table keeps that as it is until somebody makes
// them anew. Unless they are current, nobody reads the index or writes to it.
enum class IndexState : uint8_t {
  // They follow what an older version understood by its expressions (index_guard.h).
  Outdated,
  // Current to a version that orders JSONB by its bytes. Whether that matters is known when the whole record
  // is read: then the index is one of the two around this.
  Bytewise,
  Current,
  // It could not be made anew, since rows collide in it or its expressions fail for one. It has no entries
  // until REINDEX succeeds, or a write under other rules makes it anew.
  Failed,
  // UNIQUE, and it could not be made anew under other rules, since this system lacks a zone that it needs.
  // Its entries stay as they are: no row comes or goes that could change them.
  Kept,
};

struct IndexDef {
  std::string name;
  std::vector<IndexKey> keys;
  bool unique = false;
  IndexKind kind;
  std::optional<StoredExpr> predicate;          // of a partial index
  std::vector<ColumnPosition> ann_filter_cols;  // stored beside a vector index
  IndexState state = IndexState::Current;
  bool has_other_rules = false;  // it came to that under other rules of the system (system_rules.h)

  // A B-tree with one plain column for each position; no collations means Binary for all.
  static IndexDef for_columns(std::string name, std::span<const ColumnPosition> positions,
                              std::span<const Collation> collations, bool unique);

  bool is_current() const noexcept { return state == IndexState::Current && !has_other_rules; }
  // Whether it has a say in which rows the table may have.
  bool is_in_force() const noexcept { return state == IndexState::Current || state == IndexState::Kept; }
  // Who writes makes it anew before, or tries to.
  bool is_outdated() const noexcept { return state == IndexState::Outdated || has_other_rules; }
  // Whether it is a B-tree over every row with nothing computed: the kind that can back a constraint.
  bool is_plain() const noexcept;
  // Whether it is of that kind and has exactly these columns as its keys, in order.
  bool is_plain_over(std::span<const ColumnPosition> columns) const noexcept;
  // The collation of each key of a plain one.
  std::vector<Collation> key_collations() const;
};

struct TableForeignKey {
  std::vector<ColumnPosition> columns;
  std::string foreign_table;
  std::vector<std::string> referred_columns;
  std::optional<std::string> name;
  bool deferrable = false;
  bool initially_deferred = false;
  ReferentialAction on_delete = ReferentialAction::NoAction;
  ReferentialAction on_update = ReferentialAction::NoAction;
};

// One table. A schema in the catalog is immutable and shared: a change makes a new one.
//
// The key columns of a row lie in its tree key, in key order; every other column has a slot in the stored
// row. Slots are dealt in column order and never again: a dropped column leaves its slot empty for good.
struct TableSchema {
  static constexpr uint32_t kNoColumn = UINT32_MAX;

  std::string name;  // lower-case; names the table's tree and records
  std::vector<TableColumn> columns;
  std::vector<ColumnPosition> primary_key;
  std::vector<IndexDef> indexes;
  std::vector<TableCheckConstraint> check_constraints;
  std::vector<TableForeignKey> foreign_keys;
  std::vector<uint16_t> dropped_slots;  // ascending
  bool strict = false;

  // Derived from the above by compute_layout.
  std::vector<ColumnPosition> value_columns;  // those outside the key
  std::vector<uint16_t> value_slots;          // parallel to value_columns: where each one is stored
  std::vector<uint32_t> slot_columns;         // for each slot its column, or kNoColumn
  bool has_virtual_columns = false;

  // Whatever other rooms derive from a schema and want to keep with it.
  mutable Attachments attachments;

  // Fills in the derived members, and makes VIRTUAL columns of the key STORED. Fails with `InvalidValue` when
  // the parts do not fit together.
  void compute_layout();
  // Whether rows of this table can be stored; fails with `InvalidValue`.
  void check_physical_layout() const;

  bool is_key_column(ColumnPosition position) const noexcept;
  // Whether a row can have NULL there.
  bool may_be_null(ColumnPosition position) const noexcept {
    return !is_key_column(position) && (columns[position].nullable || columns[position].is_virtual());
  }
  // Where a column outside the key is stored.
  uint16_t slot_of(ColumnPosition position) const noexcept;
  // By name, letter case aside. Null or nothing when there is none.
  std::optional<ColumnPosition> find_column(std::string_view column) const noexcept;
  // The same, failing with `ColumnNotFound`.
  ColumnPosition resolve_column(std::string_view column) const;
  std::vector<ColumnPosition> resolve_columns(std::span<const std::string> names) const;
  const IndexDef* find_index(std::string_view index) const;
};

using TablePtr = std::shared_ptr<const TableSchema>;

}  // namespace vorlane
