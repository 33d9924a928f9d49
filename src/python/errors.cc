#include "python/errors.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <string_view>
#include <utility>

#include "ai/error.h"
#include "ai/graph/error.h"
#include "ai/tools/tool.h"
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

constexpr const char* kTimeOfText = "DATETIME(x) makes a time of a text, in UTC, and also of 'now'";
constexpr const char* kPartOfTime =
    "EXTRACT(YEAR FROM d) is the year of a date; MONTH, DAY and HOUR go likewise";
constexpr const char* kUpsert =
    "ON CONFLICT DO NOTHING, or ON CONFLICT (id) DO UPDATE SET a = excluded.a, stands behind the values";
constexpr const char* kMoney = "REAL has fractions, but only an INTEGER of cents keeps money exactly";

// Where habits from other databases end, by how the message begins, and what to write instead. The first that
// fits counts.
constexpr std::pair<std::string_view, const char*> kReplacements[] = {
    {"column 'default' not found",
     "an INSERT without the column gives it its DEFAULT; an UPDATE needs the value itself"},
    {"plan error: ON CONFLICT without target", "DO UPDATE names the key: ON CONFLICT (id) DO UPDATE"},
    {"scalar subquery returned more than one row",
     "IN compares with several rows; for a single value, the WHERE of the subquery must find one row"},
    {"storage error: key too large", "longer texts fit in no column with an index"},
    {"type mismatch: expected BOOLEAN, got JSON", "doc ->> 'done' = 'true' holds where a document says so"},
    {"type mismatch: expected BOOLEAN, got TEXT",
     "x = 'true' makes a truth value of a text, and each side of OR needs one"},
    {"type mismatch: expected JSON or JSONB, got TEXT", "x::JSONB makes a document of a text"},
    {"type mismatch: expected TEXT, got JSON", "doc ->> 'name' gives a text of a document"},
    {"type mismatch: expected TEXT, got", "CAST(x AS TEXT) makes a text of other values"},
    {"type mismatch: expected TIMESTAMP or DATE", kTimeOfText},
    {"type mismatch: expected numeric, got BOOLEAN", "CAST(x AS INTEGER) makes 1 of TRUE and 0 of FALSE"},
    {"type mismatch: expected temporal", kTimeOfText},
    {"unsupported: UNION/INTERSECT/EXCEPT in subqueries",
     "it may stand in FROM: IN (SELECT id FROM (SELECT ... UNION SELECT ...) u)"},
    {"unsupported: INSERT OR", kUpsert},
    {"unsupported: REPLACE INTO", kUpsert},
    {"unsupported: data type: DATETIME", "TIMESTAMP holds a date with its time"},
    {"unsupported: data type: DECIMAL", kMoney},
    {"unsupported: data type: NUMERIC", kMoney},
    {"unsupported: identity columns", "an INTEGER PRIMARY KEY makes no keys, either: each row needs a value"},
    {"unsupported: scalar function: DAY", kPartOfTime},
    {"unsupported: scalar function: MONTH", kPartOfTime},
    {"unsupported: scalar function: YEAR", kPartOfTime},
};

void note_remedy(const SqlError& error) noexcept {
  note_remedy(error.storage());
  const std::string_view message = error.what();
  const auto* const replacement = std::ranges::find_if(
      kReplacements, [&](const auto& known) { return message.starts_with(known.first); });
  if (replacement != std::end(kReplacements)) add_note(replacement->second);
  if (error.kind() == SqlError::Parse && has_foreign_placeholder(error.text()))
    add_note("parameters are written $1, $2, ... and given as a list");
  if (error.kind() == SqlError::ColumnNotFound) {
    add_note("if a text is meant, it stands in single quotes; a column never does");
    if (error.text().find('.') != std::string::npos)
      add_note(
          "an ON sees no table that comes later; and if a subquery has two columns of this name, it must "
          "rename them with AS");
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
