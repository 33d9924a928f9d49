#include "python/errors.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <string_view>
#include <utility>

#include "ai/error.h"
#include "ai/graph/error.h"
#include "ai/tools/tool.h"
#include "base/ascii.h"
#include "base/storage_error.h"
#include "llm/providers/select.h"
#include "mem/error.h"
#include "python/binding/call_python.h"
#include "python/binding/guarded.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

struct ExceptionClass {
  const char* name;  // with the package that people import it from
  const char* doc;
  PyObject* object = nullptr;
};

ExceptionClass base_class = {"vorlanedb.VorlaneError", "Base class for every error raised by Vorlane."};

// In the order of ErrorKind.
ExceptionClass classes[] = {
    {"vorlanedb.EncryptionError",
     "Wrong passphrase/key, failed key unwrap, or access to a forgotten region."},
    {"vorlanedb.IntegrityError",
     "Tamper/corruption detected, or a violated SQL constraint (unique/FK/check/not-null)."},
    {"vorlanedb.OperationalError",
     "Operation interrupted or failed at runtime (cancellation, lock, I/O, resource limit)."},
    {"vorlanedb.ProgrammingError",
     "API misuse: missing object, malformed query, or out-of-order transaction call."},
    {"vorlanedb.DataError", "Invalid value, type mismatch, overflow, or out-of-range data."},
    {"vorlanedb.NotSupportedError", "Unsupported feature, format version, cipher, or KDF."},
    {"vorlanedb.LlmError", "LLM client backend, HTTP, or transport failure."},
    {"vorlanedb.AgentError", "Agent loop, proposal, or verification failure."},
};

void create(ExceptionClass& exception, PyObject* base) {
  if (exception.object != nullptr) return;
  exception.object =
      checked(PyErr_NewExceptionWithDoc(exception.name, exception.doc, base, nullptr)).release();
}

const char* short_name(const ExceptionClass& exception) {
  return exception.name + std::string_view(exception.name).find('.') + 1;
}

ErrorKind kind_of(const StorageError& error) {
  switch (error.kind()) {
    case StorageError::BadPassphrase:
    case StorageError::KeyFileMismatch:
    case StorageError::KeyFileIntegrity:
    case StorageError::InvalidKeyFileMagic:
    case StorageError::KeyUnwrapFailed:
    case StorageError::PassphraseRequired:
      return ErrorKind::Encryption;
    case StorageError::PageTampered:
    case StorageError::DatabaseCorrupted:
    case StorageError::SlotDowngradeDetected:
    case StorageError::LegacySlotWriteOnV1File:
    case StorageError::ChecksumMismatch:
    case StorageError::InvalidPageType:
    case StorageError::InvalidMagic:
    case StorageError::CorruptOverflowChain:
    case StorageError::RegionSealTampered:
    case StorageError::RegionStoreCorrupt:
      return ErrorKind::Integrity;
    case StorageError::DatabaseLocked:
    case StorageError::TransactionTooLarge:
    case StorageError::PageIdExhausted:
    case StorageError::TxnIdExhausted:
    case StorageError::PageOutOfBounds:
    case StorageError::BufferPoolFull:
    case StorageError::FipsViolation:
    case StorageError::Sync:
    case StorageError::Io:
    case StorageError::AuditFailureAfterOperation:
    case StorageError::DurabilityFailureAfterOperation:
    case StorageError::DurabilityAndAuditFailureAfterOperation:
    case StorageError::Interrupted:
    case StorageError::TransactionFailed:
    case StorageError::ReopenRequired:
    case StorageError::RegionInUse:
    case StorageError::AtomInUse:
      return ErrorKind::Operational;
    case StorageError::NoWriteTransaction:
    case StorageError::WriteTransactionActive:
    case StorageError::TableNotFound:
    case StorageError::TableAlreadyExists:
    case StorageError::NamedTableHashCollision:
    case StorageError::RegionKeysDisabled:
    case StorageError::RegionKeysRequireFile:
      return ErrorKind::Programming;
    case StorageError::KeyTooLarge:
    case StorageError::ValueTooLarge:
    case StorageError::ReadBudgetExceeded:
      return ErrorKind::Data;
    case StorageError::UnsupportedVersion:
    case StorageError::UnsupportedCipher:
    case StorageError::UnsupportedKdf:
      return ErrorKind::NotSupported;
  }
  return ErrorKind::Operational;
}

ErrorKind kind_of(const SqlError& error) {
  switch (error.kind()) {
    case SqlError::DuplicateKey:
    case SqlError::NotNullViolation:
    case SqlError::UniqueViolation:
    case SqlError::CheckViolation:
    case SqlError::ForeignKeyViolation:
      return ErrorKind::Integrity;
    case SqlError::TypeMismatch:
    case SqlError::RowTooLarge:
    case SqlError::KeyTooLarge:
    case SqlError::InvalidValue:
    case SqlError::DivisionByZero:
    case SqlError::IntegerOverflow:
    case SqlError::InvalidDateLiteral:
    case SqlError::InvalidTimeLiteral:
    case SqlError::InvalidTimestampLiteral:
    case SqlError::InvalidIntervalLiteral:
    case SqlError::InvalidExtractField:
    case SqlError::InvalidDateTruncUnit:
    case SqlError::InvalidTimezone:
      return ErrorKind::Data;
    case SqlError::Unsupported:
    case SqlError::TimeZoneUnsupported:
      return ErrorKind::NotSupported;
    case SqlError::RecursiveCteMaxIterations:
      return ErrorKind::Operational;
    case SqlError::Storage:
      return kind_of(*error.storage());
    default:  // the statement does not fit the database or the state of its session
      return ErrorKind::Programming;
  }
}

ErrorKind kind_of(const MemError& error) {
  switch (error.kind()) {
    case MemError::Sql:
      return kind_of(*error.sql());
    case MemError::Storage:
      return kind_of(*error.storage());
    case MemError::Embedding:
      return ErrorKind::Operational;
    case MemError::RegionForgotten:
      return ErrorKind::Encryption;
    case MemError::RegionNotFound:
    case MemError::RegionNotAttached:
      return ErrorKind::Programming;
    case MemError::LinkCycle:
      return ErrorKind::Integrity;
    default:
      return ErrorKind::Data;
  }
}

ErrorKind kind_of(const GraphError& error) {
  if (error.kind() == GraphError::TooManyAtoms) return ErrorKind::Operational;
  return error.kind() == GraphError::SelfModelChainCorrupt ? ErrorKind::Integrity : ErrorKind::Programming;
}

PyObject* class_for(ErrorKind kind) noexcept { return classes[static_cast<size_t>(kind)].object; }

void set_error(ErrorKind kind, const std::exception& error) noexcept {
  PyErr_SetString(class_for(kind), error.what());
}

// The exception with which an embedder or a reranker has failed is the cause of the pending one.
void set_cause(const EmbedError* failure) noexcept {
  if (failure == nullptr || failure->cause() == nullptr) return;
  set_pending_cause(static_cast<const KeptRef*>(failure->cause().get())->get());
}

// Whose message does not say what the program has to mend gets a note.
void note_remedy(const StorageError* error) noexcept {
  if (error == nullptr) return;
  if (!error->remedy().empty()) add_note(error->remedy().c_str());
  if (error->kind() == StorageError::RegionKeysDisabled)
    add_note("encrypted regions need connect(..., region_keys=True)");
  if (error->kind() == StorageError::KeyFileIntegrity) add_note("a wrong passphrase can look like this, too");
  if (error->kind() == StorageError::BadPassphrase)
    add_note("if it is forgotten, see \"When something is lost\" in docs/python.md");
  if (error->kind() == StorageError::PageTampered || error->kind() == StorageError::DatabaseCorrupted)
    add_note(
        "the file is damaged, or was copied while it was open. Much of it may still be readable: see \"When "
        "something is lost\" in docs/python.md");
  if (error->kind() == StorageError::WriteTransactionActive)
    add_note("another thread is at work, or a transaction is open: do it again when that has ended");
  if (error->kind() == StorageError::DatabaseLocked)
    add_note(
        "one process has a file open at a time: close the database there, or end that process. If both "
        "belong to one program, let only one of them open it: see \"In a web server\" in docs/python.md");
}

// The placeholders of other drivers: ? and :name, and %s.
bool has_foreign_placeholder(const std::string& text) {
  return text.starts_with("invalid placeholder") || text.find(", found % at") != text.npos;
}

constexpr const char* kDate =
    "a DATE is written '2024-12-31' and has to exist; SUBSTR(x, 1, 10) takes it out of a text with a time";
constexpr const char* kForeignKey =
    "a foreign key goes only with its table: see \"Changing a table\" in docs/sql.md";
constexpr const char* kInFrom = "it may stand in FROM: SELECT * FROM (...) u";
constexpr const char* kKeys =
    "id INTEGER PRIMARY KEY DEFAULT (RANDOM()) makes keys; without the DEFAULT, each row needs a value";
constexpr const char* kLike =
    "INSTR(a, 'b') = 1 stands for a ~~ 'b%', and INSTR(a, 'b') > 0 for a ~~ '%b%'; LIKE ignores the case of "
    "ASCII letters";
constexpr const char* kMedian =
    "a median is SELECT AVG(a) FROM (SELECT a, ROW_NUMBER() OVER (ORDER BY a) AS nth, COUNT(*) OVER () AS n "
    "FROM t WHERE a IS NOT NULL) u WHERE nth IN ((n + 1) / 2, (n + 2) / 2)";
constexpr const char* kMoney = "REAL has fractions, but only an INTEGER of cents keeps money exactly";
constexpr const char* kPartOfTime =
    "EXTRACT(YEAR FROM d) is the year of a date; MONTH, DAY and HOUR go likewise";
constexpr const char* kPattern =
    "a ~ '^b' is TO_JSONB(a) @? '$ ? (@ like_regex \"^b\" flag \"s\")', with \\\\ for \\; for ~* the flag is "
    "\"is\", and for !~ a NOT stands before it";
constexpr const char* kTime = "a TIME is written '13:30:00'; the last one is '24:00:00'";
constexpr const char* kTimeOfDate = "CAST(day AS TIMESTAMP) is the moment when a day begins";
constexpr const char* kTimeOfText = "DATETIME(x) makes a time of a text, in UTC, and also of 'now'";
constexpr const char* kTimestamp = "a TIMESTAMP is written '2024-12-31 13:30:00' and has to exist";
constexpr const char* kUnnamed = "what is computed has a name only where AS gives it one: COUNT(*) AS count";
constexpr const char* kUpsert =
    "ON CONFLICT DO NOTHING, or ON CONFLICT (id) DO UPDATE SET a = excluded.a, stands behind the values";
constexpr const char* kValuesOfGroup =
    "JSON_AGG(a) FILTER (WHERE a IS NOT NULL) gathers the values of a group";

// Where habits from other databases end, by the message, in which * is any text, and what to write instead.
// The first that fits counts. People put their own names into a note and run it: that must not change other
// rows than what they had written.
constexpr std::pair<std::string_view, const char*> kReplacements[] = {
    {"column 'abort' not found",
     "RAISE(ABORT, ...) in a trigger is an INSERT into a table with CHECK (FALSE): see \"Triggers\" in "
     "docs/sql.md"},
    {"column 'avg' not found", kUnnamed},
    {"column 'count' not found", kUnnamed},
    {"column 'default' not found",
     "an INSERT without the column gives it its DEFAULT; an UPDATE needs the value itself"},
    {"column 'max' not found", kUnnamed},
    {"column 'min' not found", kUnnamed},
    {"column 'sum' not found", kUnnamed},
    {"invalid value: cannot cast TEXT to DATE", kDate},
    {"invalid value: cannot cast TEXT to TIME", kTime},
    {"invalid value: cannot cast TEXT to TIMESTAMP", kTimestamp},
    {"parse error: sql parser error: expected DO, found WHERE*",
     "an index with a WHERE is called by its name: ON CONFLICT ON CONSTRAINT by_email"},
    {"plan error: ON CONFLICT without target*", "DO UPDATE names the key: ON CONFLICT (id) DO UPDATE"},
    {"scalar subquery returned more than one row",
     "IN compares with several rows; for a single value, the WHERE of the subquery must find one row"},
    {"storage error: key too large*", "longer texts fit in no column with an index"},
    {"type mismatch: expected BOOLEAN, got JSON*", "doc ->> 'done' = 'true' holds where a document says so"},
    {"type mismatch: expected BOOLEAN, got TEXT*",
     "CAST(x AS BOOLEAN) makes a truth value of 'true' or 'no', and each side of OR needs one"},
    {"type mismatch: expected DATE, got TEXT*", kDate},
    {"type mismatch: expected JSON or JSONB, got TEXT*", "x::JSONB makes a document of a text"},
    {"type mismatch: expected TEXT, got JSON*", "doc ->> 'name' gives a text of a document"},
    {"type mismatch: expected TEXT, got*", "CAST(x AS TEXT) makes a text of other values"},
    {"type mismatch: expected TIME, got TEXT*", kTime},
    {"type mismatch: expected TIMESTAMP or DATE*", kTimeOfText},
    {"type mismatch: expected TIMESTAMP, got TEXT*", kTimestamp},
    {"type mismatch: expected numeric, got BOOLEAN*", "CAST(x AS INTEGER) makes 1 of TRUE and 0 of FALSE"},
    {"type mismatch: expected numeric, got DATE and TIMESTAMP", kTimeOfDate},
    {"type mismatch: expected numeric, got TIMESTAMP and DATE", kTimeOfDate},
    {"type mismatch: expected temporal*", kTimeOfText},
    {"unsupported: CTEs in subqueries", kInFrom},
    {"unsupported: DELETE USING",
     "DELETE FROM a WHERE EXISTS (SELECT 1 FROM b WHERE ...), with all conditions in the "
     "subquery, and nothing else called a"},
    {"unsupported: DISTINCT ON",
     "SELECT ... FROM (SELECT *, ROW_NUMBER() OVER (PARTITION BY a ORDER BY b NULLS LAST) AS nth FROM t) u "
     "WHERE nth = 1; behind DESC, NULLS FIRST"},
    {"unsupported: DISTINCT on scalar*",
     "JSON_AGG(DISTINCT a) FILTER (WHERE a IS NOT NULL) gathers the different values of a group"},
    {"unsupported: FETCH", "FETCH FIRST 10 ROWS ONLY is LIMIT 10"},
    {"unsupported: INSERT OR*", kUpsert},
    {"unsupported: ORDER BY, LIMIT and OFFSET in a recursive query",
     "they belong where the rows are read, as in FROM (SELECT * FROM s LIMIT 50) s, and a WHERE must end the "
     "steps; for a tree depth first, see \"Refused, and what to write instead\" in docs/sql.md"},
    {"unsupported: REPLACE INTO", kUpsert},
    {"unsupported: UNION/INTERSECT/EXCEPT in subqueries", kInFrom},
    {"unsupported: UPDATE FROM",
     "UPDATE a SET x = (SELECT b.x FROM b WHERE ...) WHERE EXISTS (SELECT 1 FROM b WHERE ...), with all "
     "conditions in both subqueries, and nothing else called a"},
    {"unsupported: WINDOW definitions", "the window may stand in each OVER"},
    {"unsupported: WITHIN GROUP", kMedian},
    {"unsupported: a subquery in a JOIN condition*",
     "for an inner JOIN, it may stand in WHERE; for LEFT JOIN, write LEFT JOIN LATERAL (SELECT ... WHERE "
     "...) b ON TRUE"},
    {"unsupported: binary op: !~~", kLike},
    {"unsupported: binary op: !~~*", "!~~* is NOT ILIKE"},
    {"unsupported: binary op: !~*", kPattern},
    {"unsupported: binary op: ~~", kLike},
    {"unsupported: binary op: ~~*", "~~* is ILIKE"},
    {"unsupported: binary op: ~*", kPattern},
    {"unsupported: cannot drop index '*': required to enforce a foreign key*", kForeignKey},
    {"unsupported: column '*' is indexed by '__fk_*", kForeignKey},
    {"unsupported: data type: *]",
     "a column of lists is JSONB; a list as parameter needs no type: id = ANY($1)"},
    {"unsupported: data type: BIGSERIAL", kKeys},
    {"unsupported: data type: DATETIME*", "TIMESTAMP holds a date with its time"},
    {"unsupported: data type: DECIMAL*", kMoney},
    {"unsupported: data type: NUMERIC*", kMoney},
    {"unsupported: data type: SERIAL", kKeys},
    {"unsupported: data type: UUID", "TEXT holds one"},
    {"unsupported: expression: * IS FALSE", "CAST(a AS BOOLEAN) IS NOT DISTINCT FROM FALSE does the same"},
    {"unsupported: expression: * IS NOT FALSE", "CAST(a AS BOOLEAN) IS DISTINCT FROM FALSE does the same"},
    {"unsupported: expression: * IS NOT TRUE", "CAST(a AS BOOLEAN) IS DISTINCT FROM TRUE does the same"},
    {"unsupported: expression: * IS TRUE", "CAST(a AS BOOLEAN) IS NOT DISTINCT FROM TRUE does the same"},
    {"unsupported: expression: (*)",
     "(a, b) = (1, 2) is (a = 1 AND b = 2), and (a, b) <= (1, 2) is (a < 1 OR a = 1 AND b <= 2); for IN, see "
     "\"Refused, and what to write instead\" in docs/sql.md"},
    {"unsupported: function argument ORDER BY",
     "SELECT JSON_AGG(a) FROM (SELECT ... ORDER BY b) t keeps the order, with all joins in the subquery"},
    {"unsupported: identity columns*", kKeys},
    {"unsupported: join constraint: USING*",
     "ON a.id = b.id joins the same rows; id is then a.id, and for RIGHT and FULL JOIN COALESCE(a.id, b.id)"},
    {"unsupported: join type: OUTER JOIN", "LEFT, RIGHT or FULL stands before it"},
    {"unsupported: qualified wildcard*", "write the columns out, or * alone for those of all tables"},
    {"unsupported: scalar function: DAY", kPartOfTime},
    {"unsupported: scalar function: GROUP_CONCAT", kValuesOfGroup},
    {"unsupported: scalar function: IFNULL", "COALESCE does the same"},
    {"unsupported: scalar function: LEFT",
     "LEFT(a, 3) is SUBSTR(a, 1, 3), and LEFT(a, -3) is SUBSTR(a, 1, LENGTH(a) - 3)"},
    {"unsupported: scalar function: MEDIAN", kMedian},
    {"unsupported: scalar function: MONTH", kPartOfTime},
    {"unsupported: scalar function: STRING_AGG", kValuesOfGroup},
    {"unsupported: scalar function: TO_CHAR", "TO_CHAR(day, 'YYYY-MM') is STRFTIME('%Y-%m', day)"},
    {"unsupported: scalar function: YEAR", kPartOfTime},
    {"unsupported: tuple assignment*",
     "each column has a value of its own: SET a = (SELECT x FROM t WHERE ...), b = (SELECT y FROM t WHERE "
     "...)"},
    {"unsupported: unsupported set expression: (*", kInFrom},
    {"unsupported: unsupported set expression: VALUES*", "SELECT 1 AS a UNION ALL SELECT 2 gives such rows"},
};

// Ignores case, since the name of an unknown type is told as it was written.
bool has_form(std::string_view message, std::string_view form) noexcept {
  const size_t star = form.find('*');
  if (star == form.npos) return equals_ignore_case(message, form);
  if (!starts_with_ignore_case(message, form.substr(0, star))) return false;
  for (size_t end = star; end <= message.size(); ++end)
    if (has_form(message.substr(end), form.substr(star + 1))) return true;
  return false;
}

void note_remedy(const SqlError& error) noexcept {
  note_remedy(error.storage());
  const std::string_view message = error.what();
  const auto* const replacement =
      std::ranges::find_if(kReplacements, [&](const auto& known) { return has_form(message, known.first); });
  if (replacement != std::end(kReplacements)) add_note(replacement->second);
  if (error.kind() == SqlError::Parse && has_foreign_placeholder(error.text()))
    add_note("parameters are written $1, $2, ... and given as a list");
  if (error.kind() == SqlError::ColumnNotFound) {
    add_note(
        "a text stands in single quotes, a column never; and a WHERE sees no name that its own SELECT gives "
        "with AS: SELECT * FROM (SELECT ...) q WHERE ...");
    if (error.text().find('.') != std::string::npos)
      add_note(
          "SET takes a column without its table; an ON sees no table that comes later; and if a subquery has "
          "two columns of this name, it must rename them with AS");
  }
  if (error.kind() == SqlError::NotNullViolation)
    add_note("each row needs a value here, and no key is made for you");
}

void note_remedy(const MemError& error) noexcept {
  note_remedy(error.sql() == nullptr ? error.storage() : error.sql()->storage());
  if (error.kind() == MemError::RegionForgotten) add_note(std::string(error.remedy()).c_str());
  if (error.kind() == MemError::RegionNotFound)
    add_note("create_region makes a plaintext region; create_encrypted_region one whose atoms can be erased");
}

}  // namespace

ModuleError json_failure(const JsonError& error) { return ModuleError(ErrorKind::Data, error.message()); }

void add_exceptions(void (*add)(PyObject* module, const char* name, PyObject* object), PyObject* module) {
  create(base_class, PyExc_Exception);
  add(module, short_name(base_class), base_class.object);
  for (ExceptionClass& exception : classes) {
    create(exception, base_class.object);
    add(module, short_name(exception), exception.object);
  }
  // Only an error that has lost traces has its own.
  for (const char* name : {"recovery", "storage_error"})
    check_status(PyObject_SetAttrString(class_for(ErrorKind::Agent), name, Py_None));
}

void set_python_error() noexcept {
  try {
    throw;
  } catch (const PythonError&) {  // it is pending already
  } catch (const ModuleError& error) {
    set_error(error.kind(), error);
    if (error.remedy() != nullptr) add_note(error.remedy());
  } catch (const StorageError& error) {
    set_error(kind_of(error), error);
    note_remedy(&error);
  } catch (const SqlError& error) {
    set_error(kind_of(error), error);
    note_remedy(error);
  } catch (const MemError& error) {
    set_error(kind_of(error), error);
    set_cause(error.embedding());
    note_remedy(error);
  } catch (const GraphError& error) {
    set_error(kind_of(error), error);
  } catch (const AgentError& error) {
    set_error(ErrorKind::Agent, error);
  } catch (const ProposeError& error) {
    set_error(ErrorKind::Agent, error);
  } catch (const LlmError& error) {
    set_error(ErrorKind::Llm, error);
  } catch (const ProviderError& error) {
    set_error(ErrorKind::Llm, error);
  } catch (const ToolError& error) {
    set_error(error.kind() == ToolError::Failed ? ErrorKind::Operational : ErrorKind::Programming, error);
  } catch (const EmbedError& error) {
    set_error(ErrorKind::Operational, error);
    set_cause(&error);
  } catch (const std::bad_alloc&) {
    PyErr_NoMemory();
  } catch (const std::exception& error) {  // a fault of the library
    PyErr_SetString(PyExc_SystemError, error.what());
  }
}

}  // namespace vorlane
