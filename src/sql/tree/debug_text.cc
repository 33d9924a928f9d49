#include "sql/tree/debug_text.h"

#include <string_view>
#include <utility>

#include "base/quote.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

// A word that stands in the text without quotes, such as the name of an enumerator.
struct Word {
  std::string_view text;
};

// The enumerator of this number among the names of its enumeration.
template <size_t Count, class Enum>
Word name_of(const char* const (&names)[Count], Enum value) {
  return {names[static_cast<size_t>(value)]};
}

template <class T>
struct Named {
  const char* name;
  const T& value;
};
template <class T>
Named(const char*, const T&) -> Named<T>;

class DebugWriter {
 public:
  void write(const Expr& expr) {
    std::visit([this](const auto& node) { write(node); }, expr.node);
  }
  void write(const Statement& statement) {
    std::visit([this](const auto& node) { write(node); }, statement.node);
  }

  std::string take() { return std::move(out_); }

 private:
  // --- Plain values and what holds them.

  void write(Word word) { out_ += word.text; }
  void write(const std::string& text) { out_ += debug_quote(text); }
  void write(const Text& text) { out_ += debug_quote(text); }
  void write(const DataType& type) { out_ += type.to_string(); }
  void write(Collation collation) { out_ += collation_debug_name(collation); }
  void write(uint32_t number) { out_ += std::to_string(number); }
  void write(int32_t number) { out_ += std::to_string(number); }

  template <class T>
  void write(const Box<T>& box) {
    check_stack();
    write(*box);
  }
  template <class T>
  void write(const std::optional<T>& value) {
    if (value)
      write(*value);
    else
      out_ += '-';
  }
  template <class... Types>
  void write(const std::variant<Types...>& value) {
    std::visit([this](const auto& chosen) { write(chosen); }, value);
  }
  template <class T>
  void write(const std::vector<T>& list) {
    out_ += '[';
    write_items(list);
    out_ += ']';
  }
  template <class T>
  void write_items(const std::vector<T>& list) {
    const char* separator = "";
    for (const T& item : list) {
      out_ += std::exchange(separator, ", ");
      write(item);
    }
  }

  // --- Nodes and records. Parts that are absent, empty or off leave no trace.

  template <class T>
  static bool is_absent(const T& value) {
    if constexpr (std::is_same_v<T, Word>)
      return value.text.empty();
    else if constexpr (requires { value.empty(); })
      return value.empty();
    else if constexpr (requires { value.has_value(); })
      return !value.has_value();
    else if constexpr (std::is_constructible_v<bool, const T&>)
      return !value;
    else
      return false;
  }

  // Kind(part, part)
  template <class... Parts>
  void node(std::string_view kind, const Parts&... parts) {
    out_ += kind;
    out_ += '(';
    const char* separator = "";
    const auto add = [&](const auto& part) {
      if (is_absent(part)) return;
      out_ += std::exchange(separator, ", ");
      write(part);
    };
    (add(parts), ...);
    out_ += ')';
  }

  // Kind { name: value, flag }
  template <class... Types>
  void record(std::string_view kind, const Named<Types>&... fields) {
    out_ += kind;
    const char* separator = " { ";
    const auto add = [&]<class T>(const Named<T>& field) {
      if (is_absent(field.value)) return;
      out_ += std::exchange(separator, ", ");
      out_ += field.name;
      if constexpr (!std::is_same_v<T, bool>) {
        out_ += ": ";
        write(field.value);
      }
    };
    (add(fields), ...);
    if (separator[0] == ',') out_ += " }";
  }

  // --- Expressions.

  void write(const LiteralExpr& x) { out_ += x.value.debug_text(); }
  void write(const BoundColumnExpr& x) { node("BoundColumn", Word{x.value.debug_text()}, x.collation); }
  void write(const InputRefExpr& x) { node("InputRef", std::optional(x.index), x.collation); }
  void write(const ColumnExpr& x) { out_ += x.name; }
  void write(const QualifiedColumnExpr& x) { out_.append(x.table).append(".").append(x.column); }
  void write(const BinaryExpr& x) { node(operator_debug_name(x.op), x.left, x.right); }
  void write(const UnaryExpr& x) { node(x.op == UnOp::Neg ? "Neg" : "Not", x.operand); }
  void write(const IsNullExpr& x) { node("IsNull", x.operand); }
  void write(const IsNotNullExpr& x) { node("IsNotNull", x.operand); }
  void write(const FunctionExpr& x) {
    out_.append(x.call->name).append(x.call->distinct ? "(DISTINCT " : "(");
    write_items(x.call->args);
    out_ += ')';
    if (x.call->filter) node(" FILTER", x.call->filter);
  }
  void write(const CountStarExpr&) { out_ += "COUNT(*)"; }
  void write(const InSubqueryExpr& x) {
    node(x.negated ? "NotInSubquery" : "InSubquery", x.operand, x.subquery);
  }
  void write(const InListExpr& x) { node(x.negated ? "NotInList" : "InList", x.operand, x.list); }
  void write(const ExistsExpr& x) { node(x.negated ? "NotExists" : "Exists", x.subquery); }
  void write(const ScalarSubqueryExpr& x) { node("ScalarSubquery", x.subquery); }
  void write(const InSetExpr& x) {
    const std::string size = std::to_string(x.values->size()) + " values";
    node(x.negated ? "NotInSet" : "InSet", x.operand, Word{size});
  }
  void write(const BetweenExpr& x) { node(x.negated ? "NotBetween" : "Between", x.operand, x.low, x.high); }
  void write(const IsDistinctFromExpr& x) {
    node(x.negated ? "IsNotDistinctFrom" : "IsDistinctFrom", x.left, x.right);
  }
  void write(const LikeExpr& x) { node(x.negated ? "NotLike" : "Like", x.operand, x.pattern, x.escape); }
  void write(const CaseExpr& x) { node("Case", x.operand, x.branches, x.else_result); }
  void write(const CaseBranch& x) { node("", x.condition, x.result); }
  void write(const CoalesceExpr& x) { node("Coalesce", x.operands); }
  void write(const CastExpr& x) { node("Cast", x.operand, x.data_type); }
  void write(const ParameterExpr& x) { out_.append("$").append(std::to_string(x.number)); }
  void write(const WindowFunctionExpr& x) {
    out_.append(x.call->name).append("(");
    write_items(x.call->args);
    out_ += ')';
    write(x.call->spec);
  }
  void write(const AllOfExpr& x) { node(x.is_attempt ? "Attempt" : "AllOf", x.conditions); }
  void write(const CollateExpr& x) { node("Collate", x.operand, x.collation); }
  void write(const TypedNullRecordExpr& x) { node("TypedNullRecord", x.type_name); }
  void write(const ArrayLiteralExpr& x) { write(x.elements); }
  void write(const QuantifiedExpr& x) {
    node(x.quantifier == Quantifier::Any ? "Any" : "All", Word{operator_debug_name(x.op)}, x.left, x.right);
  }

  void write(const WindowSpec& x) {
    record(" OVER", Named{"partition_by", x.partition_by}, Named{"order_by", x.order_by},
           Named{"frame", x.frame});
  }
  void write(const WindowFrame& x) {
    constexpr const char* kUnits[] = {"Rows", "Range", "Groups"};
    node(name_of(kUnits, x.units).text, x.start, x.end);
  }
  void write(const FrameBound& x) {
    constexpr const char* kKinds[] = {"UnboundedPreceding", "Preceding", "CurrentRow", "Following",
                                      "UnboundedFollowing"};
    write(name_of(kKinds, x.kind));
    if (x.offset) node("", x.offset);
  }

  // --- Queries.

  void write(const SelectQuery& x) {
    if (x.ctes.empty()) return write(x.body);
    record(x.recursive ? "WithRecursive" : "With", Named{"ctes", x.ctes}, Named{"body", x.body});
  }
  void write(const CteDefinition& x) {
    record(x.name, Named{"column_aliases", x.column_aliases}, Named{"body", x.body});
  }
  void write(const SelectBody& x) { write(x.node); }
  void write(const SelectStmt& x) {
    record("Select", Named{"distinct", x.distinct}, Named{"columns", x.columns}, Named{"from", x.from.name},
           Named{"from_alias", x.from.alias}, Named{"from_subquery", x.from.subquery},
           Named{"from_args", x.from.args}, Named{"from_json_table", x.from.json_table},
           Named{"joins", x.joins}, Named{"where", x.where_clause}, Named{"group_by", x.group_by},
           Named{"having", x.having}, Named{"order_by", x.order_by}, Named{"limit", x.limit},
           Named{"offset", x.offset});
  }
  void write(const CompoundSelect& x) {
    constexpr const char* kOps[] = {"Union", "Intersect", "Except"};
    record(name_of(kOps, x.op).text, Named{"all", x.all}, Named{"left", x.left}, Named{"right", x.right},
           Named{"order_by", x.order_by}, Named{"limit", x.limit}, Named{"offset", x.offset});
  }
  void write(const SelectColumn& x) {
    constexpr const char* kKinds[] = {"*", "old.*", "new.*"};
    if (x.kind != SelectColumn::Expression) return write(name_of(kKinds, x.kind));
    write(x.expr);
    if (x.alias) out_.append(" AS ").append(*x.alias);
  }
  void write(const DerivedTable& x) { node(x.lateral ? "Lateral" : "Derived", x.query); }
  void write(const JsonTableSpec& x) {
    record("JsonTable", Named{"source", x.source}, Named{"root_path", x.root_path},
           Named{"columns", x.columns});
  }
  void write(const JsonTableColumn& x) {
    if (x.kind == JsonTableColumn::Ordinality) return node("Ordinality", x.name);
    if (x.kind == JsonTableColumn::Nested) return node("Nested", x.path, x.columns);
    node(x.exists ? "Exists" : "Named", x.name, x.type, x.path);
  }
  void write(const JoinClause& x) {
    constexpr const char* kTypes[] = {"Inner", "Cross", "Left", "Right", "FullOuter"};
    record(name_of(kTypes, x.join_type).text, Named{"table", x.source.name}, Named{"alias", x.source.alias},
           Named{"args", x.source.args}, Named{"subquery", x.source.subquery}, Named{"on", x.on_clause});
  }
  void write(const OrderByItem& x) {
    write(x.expr);
    if (x.output_ordinal) out_.append(" #").append(std::to_string(*x.output_ordinal));
    if (x.output_name) out_.append(" AS ").append(*x.output_name);
    if (x.descending) out_ += " DESC";
    if (x.nulls_first) out_ += *x.nulls_first ? " NULLS FIRST" : " NULLS LAST";
  }

  // --- Statements that change rows.

  void write(const Assignment& x) {
    out_.append(x.column).append(" = ");
    write(x.value);
  }
  void write(const InsertStmt& x) {
    record("Insert", Named{"table", x.table}, Named{"columns", x.columns}, Named{"source", x.source},
           Named{"on_conflict", x.on_conflict}, Named{"returning", x.returning});
  }
  void write(const ConflictColumns& x) { write(x.names); }
  void write(const ConflictConstraint& x) { write(x.name); }
  void write(const OnConflictClause& x) {
    record(x.update ? "DoUpdate" : "DoNothing", Named{"target", x.target}, Named{"update", x.update});
  }
  void write(const DoUpdate& x) { node("Set", x.assignments, x.where_clause); }
  void write(const UpdateStmt& x) {
    record("Update", Named{"table", x.table}, Named{"assignments", x.assignments},
           Named{"where", x.where_clause}, Named{"returning", x.returning});
  }
  void write(const DeleteStmt& x) {
    record("Delete", Named{"table", x.table}, Named{"where", x.where_clause},
           Named{"returning", x.returning});
  }

  // --- Definitions and the statements that make them.

  void write(const StoredExpr& x) { write(x.sql); }
  void write(const ColumnSpec& x) {
    constexpr const char* kGenerated[] = {"Stored", "Virtual"};
    const Word generated = x.generated_kind ? name_of(kGenerated, *x.generated_kind) : Word{""};
    const bool collated = x.collation != Collation::Binary;
    record(x.name, Named{"type", x.data_type}, Named{"not_null", !x.nullable},
           Named{"primary_key", x.is_primary_key}, Named{"default", x.default_value},
           Named{"check_name", x.check_name}, Named{"check", x.check}, Named{"generated", x.generated},
           Named{"kind", generated},
           Named{"collation", collated ? std::optional(x.collation) : std::nullopt});
  }
  void write(const TableCheckConstraint& x) {
    record("Check", Named{"name", x.name}, Named{"sql", x.condition});
  }
  void write(const UniqueIndexDef& x) {
    record("Unique", Named{"name", x.name}, Named{"columns", x.columns});
  }
  void write(const ForeignKeyDef& x) {
    record("ForeignKey", Named{"name", x.name}, Named{"columns", x.columns}, Named{"table", x.foreign_table},
           Named{"referred", x.referred_columns}, Named{"on_delete", action(x.on_delete)},
           Named{"on_update", action(x.on_update)}, Named{"deferrable", x.deferrable},
           Named{"initially_deferred", x.initially_deferred});
  }
  static Word action(ReferentialAction action) {
    constexpr const char* kActions[] = {"", "Restrict", "Cascade", "SetNull", "SetDefault"};
    return name_of(kActions, action);
  }
  void write(const CreateTableStmt& x) {
    record("CreateTable", Named{"name", x.name}, Named{"columns", x.columns},
           Named{"primary_key", x.primary_key}, Named{"if_not_exists", x.if_not_exists},
           Named{"checks", x.check_constraints}, Named{"foreign_keys", x.foreign_keys},
           Named{"unique", x.unique_indices}, Named{"strict", x.strict}, Named{"temporary", x.temporary});
  }

  void write(const IndexKeySpec& x) {
    if (const auto* computed = std::get_if<StoredExpr>(&x.value))
      node("Computed", computed->sql, computed->expr, x.collation);
    else
      node("Column", x.value, x.collation);
  }
  void write(const BTreeKind&) { out_ += "BTree"; }
  void write(const GinKind& x) { node("Gin", Word{x.op_class == GinOpClass::JsonbOps ? "ops" : "path_ops"}); }
  void write(const FtsKind& x) { node("Fts", Word{std::to_string(x.config_id)}); }
  void write(const AnnKind& x) {
    constexpr const char* kMetrics[] = {"L2", "Inner", "Cosine"};
    node("Ann", name_of(kMetrics, x.metric));
  }
  void write(const CreateIndexStmt& x) {
    record("CreateIndex", Named{"name", x.index_name}, Named{"table", x.table_name}, Named{"keys", x.keys},
           Named{"unique", x.unique}, Named{"if_not_exists", x.if_not_exists}, Named{"where", x.predicate},
           Named{"kind", x.kind}, Named{"filters", x.ann_filter_cols}, Named{"concurrently", x.concurrently});
  }

  void write(const CreateViewStmt& x) {
    record("CreateView", Named{"name", x.name}, Named{"sql", x.sql},
           Named{"column_aliases", x.column_aliases}, Named{"or_replace", x.or_replace},
           Named{"if_not_exists", x.if_not_exists});
  }
  void write(const CreateMatviewStmt& x) {
    record("CreateMaterializedView", Named{"name", x.name}, Named{"sql", x.select_sql},
           Named{"with_data", x.with_data}, Named{"if_not_exists", x.if_not_exists});
  }
  void write(const RefreshMatviewStmt& x) {
    record("RefreshMaterializedView", Named{"name", x.name}, Named{"concurrently", x.concurrently});
  }
  void write(const ReindexStmt& x) {
    constexpr const char* kTargets[] = {"All", "Table", "Index", "TableOrIndex"};
    record("Reindex", Named{"target", name_of(kTargets, x.target)}, Named{"name", x.name});
  }

  void write(const DropTableStmt& x) { drop("DropTable", x.name, x.if_exists); }
  void write(const DropIndexStmt& x) { drop("DropIndex", x.index_name, x.if_exists); }
  void write(const DropViewStmt& x) { drop("DropView", x.name, x.if_exists); }
  void write(const DropMatviewStmt& x) {
    record("DropMaterializedView", Named{"name", x.name}, Named{"if_exists", x.if_exists},
           Named{"cascade", x.cascade});
  }
  void write(const DropTriggerStmt& x) {
    record("DropTrigger", Named{"name", x.name}, Named{"table", x.table}, Named{"if_exists", x.if_exists});
  }
  void drop(const char* kind, const std::string& name, bool if_exists) {
    record(kind, Named{"name", name}, Named{"if_exists", if_exists});
  }

  void write(const TriggerEvent& x) {
    constexpr const char* kEvents[] = {"Insert", "Update", "Delete"};
    write(name_of(kEvents, x.kind));
    if (!x.columns.empty()) write(x.columns);
  }
  void write(const TransitionTables& x) {
    record("Tables", Named{"new", x.new_table_alias}, Named{"old", x.old_table_alias});
  }
  void write(const CreateTriggerStmt& x) {
    constexpr const char* kTimings[] = {"Before", "After", "InsteadOf"};
    record("CreateTrigger", Named{"name", x.name}, Named{"timing", name_of(kTimings, x.timing)},
           Named{"events", x.events}, Named{"target", x.target},
           Named{"for_each_statement", x.granularity == TriggerGranularity::ForEachStatement},
           Named{"referencing", x.referencing}, Named{"when", x.when}, Named{"body", x.body_sql},
           Named{"if_not_exists", x.if_not_exists});
  }

  void write(const AddColumn& x) {
    record("AddColumn", Named{"column", x.column}, Named{"checks", x.further_checks},
           Named{"foreign_keys", x.foreign_keys}, Named{"if_not_exists", x.if_not_exists});
  }
  void write(const DropColumn& x) { drop("DropColumn", x.name, x.if_exists); }
  void write(const RenameColumn& x) { node("RenameColumn", x.old_name, x.new_name); }
  void write(const RenameTable& x) { node("RenameTable", x.new_name); }
  void write(const SwitchTrigger& x) { node(x.enable ? "EnableTrigger" : "DisableTrigger", x.name); }
  void write(const AlterTableStmt& x) { record("AlterTable", Named{"table", x.table}, Named{"op", x.op}); }

  // --- The other statements.

  void write(const TruncateStmt& x) { node("Truncate", x.tables); }
  void write(const BeginStmt& x) {
    constexpr const char* kModes[] = {"", "ReadWrite", "ReadOnly"};
    node("Begin", Word{name_of(kModes, x.access_mode)});
  }
  void write(const CommitStmt&) { out_ += "Commit"; }
  void write(const RollbackStmt&) { out_ += "Rollback"; }
  void write(const SavepointStmt& x) { node("Savepoint", x.name); }
  void write(const ReleaseSavepointStmt& x) { node("ReleaseSavepoint", x.name); }
  void write(const RollbackToStmt& x) { node("RollbackTo", x.name); }
  void write(const SetTimezoneStmt& x) {
    constexpr const char* kSettings[] = {"Default", "Local", "Named", "OffsetSeconds"};
    record("SetTimezone", Named{"setting", name_of(kSettings, x.setting)}, Named{"zone", x.zone_name},
           Named{"seconds", x.offset_seconds}, Named{"local", x.local});
  }
  void write(const ExplainStmt& x) { node(x.analyze ? "ExplainAnalyze" : "Explain", x.inner); }

  std::string out_;
};

}  // namespace

std::string debug_text(const Expr& expr) {
  DebugWriter writer;
  writer.write(expr);
  return writer.take();
}

std::string debug_text(const Statement& statement) {
  DebugWriter writer;
  writer.write(statement);
  return writer.take();
}

}  // namespace vorlane
