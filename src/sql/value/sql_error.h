#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/storage_error.h"

namespace vorlane {

// Every failure of SQL. The fields of each kind stand beside its name, in the order in which the constructor
// takes them. Failures of the storage below pass through the SQL rooms as the StorageError they are; the
// entry points of a connection wrap them, so that nobody who catches an SqlError swallows a cancellation.
class SqlError : public Error {
 public:
  enum Kind : uint8_t {
    Parse,               // text
    Plan,                // text
    TableNotFound,       // table
    TableAlreadyExists,  // table
    ColumnNotFound,      // column
    DuplicateKey,
    NotNullViolation,  // column
    TypeMismatch,      // expected, got
    PrimaryKeyRequired,
    DuplicateColumn,  // column
    RowTooLarge,      // size, max
    KeyTooLarge,      // size, max
    Unsupported,      // text
    InvalidValue,     // text
    DivisionByZero,
    IntegerOverflow,
    AmbiguousColumn,      // column
    IndexNotFound,        // index
    IndexAlreadyExists,   // index
    UniqueViolation,      // index
    CheckViolation,       // text
    ForeignKeyViolation,  // text
    TransactionAlreadyActive,
    NoActiveTransaction,
    SavepointNotFound,  // savepoint
    SubqueryMultipleColumns,
    SubqueryMultipleRows,
    QueryReturnedNoRows,
    ParameterCountMismatch,           // expected, got
    CompoundColumnCountMismatch,      // left, right
    CteColumnAliasMismatch,           // name, expected, got
    DuplicateCteName,                 // name
    RecursiveCteNoUnion,              // name
    RecursiveCteMaxIterations,        // name, limit
    WindowFunctionRequiresOrderBy,    // function
    ViewNotFound,                     // view
    ViewAlreadyExists,                // view
    CannotModifyView,                 // view
    CircularViewReference,            // view
    Storage,                          // StorageError
    InvalidDateLiteral,               // text
    InvalidTimeLiteral,               // text
    InvalidTimestampLiteral,          // text
    InvalidIntervalLiteral,           // text
    InvalidExtractField,              // text
    InvalidDateTruncUnit,             // text
    TimeZoneUnsupported,              // text
    InvalidTimezone,                  // text
    CannotInsertIntoGeneratedColumn,  // column
    CannotUpdateGeneratedColumn,      // column
    GeneratedColumnReference,         // column
  };

  template <class... Fields>
  explicit SqlError(Kind kind, Fields&&... fields)
      : SqlError(kind, std::initializer_list<ErrorField>{ErrorField(std::forward<Fields>(fields))...}) {}

  explicit SqlError(const StorageError& error);

  Kind kind() const noexcept { return kind_; }
  // The first field, which must be a text.
  const std::string& text() const;
  // The failure below, or null when the kind is another than Storage.
  const StorageError* storage() const noexcept { return storage_.get(); }
  std::string debug_text() const;

 private:
  SqlError(Kind kind, std::initializer_list<ErrorField> fields);

  Kind kind_;
  std::shared_ptr<const std::vector<ErrorField>> fields_;  // shared, so that copying never throws
  std::shared_ptr<const StorageError> storage_;
};

// For a value that an operation cannot take.
inline SqlError invalid_value(std::string_view text) { return SqlError(SqlError::InvalidValue, text); }

}  // namespace vorlane
