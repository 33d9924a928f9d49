#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "sql/tree/expr.h"

namespace vorlane {

struct SelectStmt;
struct CompoundSelect;
struct InsertStmt;
struct UpdateStmt;
struct DeleteStmt;
struct DerivedTable;

extern template struct BoxOperations<CompoundSelect>;
extern template struct BoxOperations<InsertStmt>;
extern template struct BoxOperations<UpdateStmt>;
extern template struct BoxOperations<DeleteStmt>;
extern template struct BoxOperations<DerivedTable>;

// What stands in a WITH entry, or behind it. The last three occur only in WITH entries that modify data.
struct SelectBody {
  std::variant<Box<SelectStmt>, Box<CompoundSelect>, Box<InsertStmt>, Box<UpdateStmt>, Box<DeleteStmt>> node;

  // Whether it is an INSERT, UPDATE or DELETE.
  bool is_dml() const noexcept { return node.index() >= 2; }

  template <class T>
  const T* as() const noexcept {
    const Box<T>* box = std::get_if<Box<T>>(&node);
    return box != nullptr ? &**box : nullptr;
  }
  template <class T>
  T* as() noexcept {
    return const_cast<T*>(std::as_const(*this).template as<T>());
  }

  bool operator==(const SelectBody&) const = default;
};

struct CteDefinition {
  std::string name;
  std::vector<std::string> column_aliases;
  SelectBody body;
  bool operator==(const CteDefinition&) const = default;
};

struct SelectQuery {
  std::vector<CteDefinition> ctes;
  bool recursive = false;
  SelectBody body;
  bool operator==(const SelectQuery&) const = default;
};

// An item of a select list or of RETURNING.
struct SelectColumn {
  enum Kind : uint8_t { AllColumns, AllFromOld, AllFromNew, Expression };

  Kind kind = AllColumns;
  Expr expr;                         // of Expression
  std::optional<std::string> alias;  // of Expression
  // Of an Expression that is no column and was written without an alias. It is called like its text, which
  // becomes its alias where something in it changes.
  bool is_named_by_text = false;
  bool operator==(const SelectColumn&) const = default;
};

struct DerivedTable {
  SelectQuery query;
  bool lateral = false;
  // It stands for the only entry of a WITH, and is all that the block behind that reads.
  bool is_only_entry = false;
  bool operator==(const DerivedTable&) const = default;
};

struct JsonTableColumn {
  enum Kind : uint8_t { Ordinality, Named, Nested };

  Kind kind = Named;
  std::string name;                      // of Ordinality and Named
  DataType type;                         // of Named
  std::string path;                      // of Named and Nested
  bool exists = false;                   // of Named
  std::vector<JsonTableColumn> columns;  // of Nested
  bool operator==(const JsonTableColumn&) const = default;
};

struct JsonTableSpec {
  Expr source;
  std::string root_path;
  std::vector<JsonTableColumn> columns;
  bool operator==(const JsonTableSpec&) const = default;
};

// One source of a SELECT block, be it behind FROM or behind JOIN. At most one of the last three is there.
struct FromItem {
  std::string name;  // of a derived table and of JSON_TABLE: the alias
  std::optional<std::string> alias;
  std::optional<std::vector<Expr>> args;  // of a table function; there, but empty, for f()
  Box<DerivedTable> subquery;
  std::optional<JsonTableSpec> json_table;

  // What stands in front of its columns.
  const std::string& qualifier() const noexcept { return alias ? *alias : name; }
  // Whether the name alone says what it is: an entry of WITH, a view, a table.
  bool is_named() const noexcept { return !name.empty() && !args && !subquery && !json_table; }
  bool is_lateral() const noexcept { return subquery && subquery->lateral; }

  bool operator==(const FromItem&) const = default;
};

enum class JoinType : uint8_t { Inner, Cross, Left, Right, FullOuter };

struct JoinClause {
  JoinType join_type = JoinType::Inner;
  FromItem source;
  std::optional<Expr> on_clause;
  bool operator==(const JoinClause&) const = default;
};

// One SELECT block.
struct SelectStmt {
  std::vector<SelectColumn> columns;
  FromItem from;  // the first source; without a name when there is no FROM
  std::vector<JoinClause> joins;
  bool distinct = false;
  std::optional<Expr> where_clause;
  std::vector<OrderByItem> order_by;
  std::optional<Expr> limit;
  std::optional<Expr> offset;
  std::vector<Expr> group_by;
  std::optional<Expr> having;
  // Of what a star gives, the block around reads only columns with these names. Nothing: all.
  std::optional<std::vector<std::string>> read_of_star;
  bool operator==(const SelectStmt&) const = default;
};

enum class SetOp : uint8_t { Union, Intersect, Except };

struct CompoundSelect {
  SetOp op = SetOp::Union;
  bool all = false;
  SelectBody left;
  SelectBody right;
  std::vector<OrderByItem> order_by;
  std::optional<Expr> limit;
  std::optional<Expr> offset;
  bool operator==(const CompoundSelect&) const = default;
};

struct Assignment {
  std::string column;
  Expr value;
  bool operator==(const Assignment&) const = default;
};

struct ConflictColumns {
  std::vector<std::string> names;
  bool operator==(const ConflictColumns&) const = default;
};
struct ConflictConstraint {
  std::string name;
  bool operator==(const ConflictConstraint&) const = default;
};
using ConflictTarget = std::variant<ConflictColumns, ConflictConstraint>;

struct DoUpdate {
  std::vector<Assignment> assignments;
  std::optional<Expr> where_clause;
  bool operator==(const DoUpdate&) const = default;
};

struct OnConflictClause {
  std::optional<ConflictTarget> target;
  std::optional<DoUpdate> update;  // DO NOTHING when there is none
  bool operator==(const OnConflictClause&) const = default;
};

struct InsertStmt {
  std::string table;
  std::vector<std::string> columns;
  std::variant<std::vector<std::vector<Expr>>, SelectQuery> source;  // the rows of VALUES, or a query
  std::optional<OnConflictClause> on_conflict;
  std::optional<std::vector<SelectColumn>> returning;
  bool operator==(const InsertStmt&) const = default;
};

struct UpdateStmt {
  std::string table;
  std::vector<Assignment> assignments;
  std::optional<Expr> where_clause;
  std::optional<std::vector<SelectColumn>> returning;
  bool operator==(const UpdateStmt&) const = default;
};

struct DeleteStmt {
  std::string table;
  std::optional<Expr> where_clause;
  std::optional<std::vector<SelectColumn>> returning;
  bool operator==(const DeleteStmt&) const = default;
};

}  // namespace vorlane
