#include "sql/value/sql_error.h"

#include <array>

namespace vorlane {
namespace {

// In the order of SqlError::Kind.
constexpr std::array<ErrorForm, SqlError::GeneratedColumnReference + 1> kForms = {{
    {"parse error: {}", "Parse({})"},
    {"plan error: {}", "Plan({})"},
    {"table '{}' not found", "TableNotFound({})"},
    {"table '{}' already exists", "TableAlreadyExists({})"},
    {"column '{}' not found", "ColumnNotFound({})"},
    {"duplicate primary key", "DuplicateKey"},
    {"NOT NULL constraint failed: {}", "NotNullViolation({})"},
    {"type mismatch: expected {}, got {}", "TypeMismatch {{ expected: {}, got: {} }}"},
    {"primary key required", "PrimaryKeyRequired"},
    {"duplicate column: {}", "DuplicateColumn({})"},
    {"row too large: encoded size {} exceeds limit {}", "RowTooLarge {{ size: {}, max: {} }}"},
    {"key too large: encoded size {} exceeds limit {}", "KeyTooLarge {{ size: {}, max: {} }}"},
    {"unsupported: {}", "Unsupported({})"},
    {"invalid value: {}", "InvalidValue({})"},
    {"division by zero", "DivisionByZero"},
    {"integer overflow", "IntegerOverflow"},
    {"column '{}' is ambiguous", "AmbiguousColumn({})"},
    {"index '{}' not found", "IndexNotFound({})"},
    {"index '{}' already exists", "IndexAlreadyExists({})"},
    {"unique constraint violated on index '{}'", "UniqueViolation({})"},
    {"CHECK constraint failed: {}", "CheckViolation({})"},
    {"FOREIGN KEY constraint violated: {}", "ForeignKeyViolation({})"},
    {"transaction already active", "TransactionAlreadyActive"},
    {"no active transaction", "NoActiveTransaction"},
    {"savepoint '{}' does not exist", "SavepointNotFound({})"},
    {"subquery must return exactly one column", "SubqueryMultipleColumns"},
    {"scalar subquery returned more than one row", "SubqueryMultipleRows"},
    {"query returned no rows", "QueryReturnedNoRows"},
    {"parameter count mismatch: expected {}, got {}", "ParameterCountMismatch {{ expected: {}, got: {} }}"},
    {"compound column count mismatch: left has {}, right has {}",
     "CompoundColumnCountMismatch {{ left: {}, right: {} }}"},
    {"CTE '{}' column alias count mismatch: expected {}, got {}",
     "CteColumnAliasMismatch {{ name: {}, expected: {}, got: {} }}"},
    {"duplicate CTE name: '{}'", "DuplicateCteName({})"},
    {"recursive CTE '{}' requires UNION or UNION ALL", "RecursiveCteNoUnion({})"},
    {"recursive CTE '{}' exceeded maximum iterations ({})", "RecursiveCteMaxIterations({}, {})"},
    {"window function '{}' requires ORDER BY", "WindowFunctionRequiresOrderBy({})"},
    {"view '{}' not found", "ViewNotFound({})"},
    {"view '{}' already exists", "ViewAlreadyExists({})"},
    {"cannot modify view '{}'", "CannotModifyView({})"},
    {"circular or too deeply nested view reference: '{}'", "CircularViewReference({})"},
    {"storage error: {}", "Storage({})"},
    {"invalid DATE literal: {}", "InvalidDateLiteral({})"},
    {"invalid TIME literal: {}", "InvalidTimeLiteral({})"},
    {"invalid TIMESTAMP literal: {}", "InvalidTimestampLiteral({})"},
    {"invalid INTERVAL literal: {}", "InvalidIntervalLiteral({})"},
    {"invalid EXTRACT field: {}", "InvalidExtractField({})"},
    {"invalid DATE_TRUNC unit: {}", "InvalidDateTruncUnit({})"},
    {"time zone not supported: {}", "TimeZoneUnsupported({})"},
    {"invalid timezone: {}", "InvalidTimezone({})"},
    {"cannot insert into generated column '{}'", "CannotInsertIntoGeneratedColumn({})"},
    {"cannot update generated column '{}'", "CannotUpdateGeneratedColumn({})"},
    {"GENERATED column '{}' cannot reference another generated column", "GeneratedColumnReference({})"},
}};
static_assert(kForms.back().message != nullptr, "a kind lacks its text");

}  // namespace

SqlError::SqlError(Kind kind, std::initializer_list<ErrorField> fields)
    : Error(error_message(kForms[kind], fields)),
      kind_(kind),
      fields_(std::make_shared<const std::vector<ErrorField>>(fields)) {}

SqlError::SqlError(const StorageError& error) : SqlError(Storage, std::initializer_list<ErrorField>{error}) {
  storage_ = std::make_shared<const StorageError>(error);
}

const std::string& SqlError::text() const { return std::get<std::string>(fields_->front().value); }

std::string SqlError::debug_text() const { return error_debug_text(kForms[kind_], *fields_); }

}  // namespace vorlane
