#include "base/storage_error.h"

#include <fmt/format.h>

#include <array>
#include <cerrno>
#include <system_error>
#include <vector>

#include "base/cancel.h"
#include "base/quote.h"

namespace vorlane {
namespace {

// In the order of StorageError::Kind.
constexpr std::array<ErrorForm, StorageError::AtomInUse + 1> kForms = {{
    {"page page:{} failed MAC verification: data has been tampered with", "PageTampered(PageId({}))"},
    {"incorrect passphrase or wrong key file", "BadPassphrase"},
    {"database file is locked by another process", "DatabaseLocked"},
    {"key file does not match data file (file_id mismatch)", "KeyFileMismatch"},
    {"transaction requires more pages than buffer pool capacity ({})",
     "TransactionTooLarge {{ capacity: {} }}"},
    {"database page ID space is exhausted", "PageIdExhausted"},
    {"database transaction ID space is exhausted", "TxnIdExhausted"},
    {"database file is corrupted", "DatabaseCorrupted"},
    {"commit-slot downgrade detected: this file requires authenticated (V1) slots but holds a valid legacy "
     "slot; a pre-v1 binary or a rollback wrote to it - reopen with the binary that wrote it or restore from "
     "a trusted backup",
     "SlotDowngradeDetected"},
    {"refusing to write an unauthenticated (legacy) commit slot into a V1-flagged file: stale named-table "
     "entries exceed the V1 slot capacity",
     "LegacySlotWriteOnV1File"},
    {"page checksum mismatch on page page:{} (post-decrypt integrity failure)",
     "ChecksumMismatch(PageId({}))"},
    {"invalid page type {} on page page:{}", "InvalidPageType({}, PageId({}))"},
    {"key too large: {} bytes (max {})", "KeyTooLarge {{ size: {}, max: {} }}"},
    {"value too large: {} bytes (max {})", "ValueTooLarge {{ size: {}, max: {} }}"},
    {"read materialization budget exceeded: value is {} bytes, per-value limit is {} bytes, {} bytes remain",
     "ReadBudgetExceeded {{ size: {}, max_value: {}, remaining: {} }}"},
    {"invalid magic number: expected 0x{:08X}, found 0x{:08X}", "InvalidMagic {{ expected: {}, found: {} }}"},
    {"unsupported format version: {}", "UnsupportedVersion({})"},
    {"key file integrity check failed (HMAC mismatch)", "KeyFileIntegrity"},
    {"invalid key file magic", "InvalidKeyFileMagic"},
    {"key unwrap failed (AES-KW integrity check)", "KeyUnwrapFailed"},
    {"no write transaction active", "NoWriteTransaction"},
    {"a write transaction is already active", "WriteTransactionActive"},
    {"page page:{} is out of bounds (beyond high water mark)", "PageOutOfBounds(PageId({}))"},
    {"buffer pool is full and all pages are pinned", "BufferPoolFull"},
    {"unsupported cipher: {}", "UnsupportedCipher({})"},
    {"unsupported KDF algorithm: {}", "UnsupportedKdf({})"},
    {"FIPS mode violation: {}", "FipsViolation({})"},
    {"table not found: {}", "TableNotFound({})"},
    {"table already exists: {}", "TableAlreadyExists({})"},
    {"table name {} collides with existing table {} in commit-slot hash 0x{:08x}",
     "NamedTableHashCollision {{ requested: {}, existing: {}, hash: {} }}"},
    {"passphrase is required", "PassphraseRequired"},
    {"sync error: {}", "Sync({})"},
    {"I/O error: {}", "Io({})"},
    {"{} completed, but audit logging failed: {}",
     "AuditFailureAfterOperation {{ operation: {}, source: {} }}"},
    {"{} completed, but its directory entry could not be confirmed durable: {}",
     "DurabilityFailureAfterOperation {{ operation: {}, source: {} }}"},
    {"{} completed, but its directory entry could not be confirmed durable: {}; audit logging also failed: "
     "{}",
     "DurabilityAndAuditFailureAfterOperation {{ operation: {}, durability: {}, audit: {} }}"},
    {"corrupted overflow chain: {}", "CorruptOverflowChain({})"},
    {"region content failed authentication (wrong key or erased region)", "RegionSealTampered"},
    {"region key store is corrupt: {}", "RegionStoreCorrupt({})"},
    {"per-region cryptographic erasure is not enabled for this database", "RegionKeysDisabled"},
    {"per-region cryptographic erasure requires a file-backed database (not in-memory)",
     "RegionKeysRequireFile"},
    {"the operation was cancelled", "Interrupted"},
    {"write transaction cannot be committed because an earlier mutation failed; roll it back",
     "TransactionFailed"},
    {"an earlier commit's durability is unknown; reopen the database before writing", "ReopenRequired"},
    {"memory region {} is in use by another operation", "RegionInUse {{ region_id: {} }}"},
    {"memory atom {} is in use by an external callback", "AtomInUse {{ atom_id: {} }}"},
}};
static_assert(kForms.back().message != nullptr, "a kind lacks its text");

}  // namespace

std::string IoError::message() const {
  if (code == 0 || !text.empty()) return text;
  return fmt::format("{} (os error {})", std::generic_category().message(code), code);
}

std::string IoError::debug_text() const {
  if (code == 0 || !text.empty()) return fmt::format("Custom({})", debug_quote(text));
  return fmt::format("Os {{ code: {}, message: {} }}", code,
                     debug_quote(std::generic_category().message(code)));
}

IoError::operator ErrorField() const { return ErrorText{message(), debug_text(), code}; }

struct StorageError::Details {
  std::vector<ErrorField> fields;
  std::string remedy;
};

StorageError::StorageError(Kind kind, std::initializer_list<ErrorField> fields)
    : Error(error_message(kForms[kind], fields)),
      kind_(kind),
      details_(std::make_shared<const Details>(Details{fields, {}})) {}

StorageError StorageError::last_io_error() { return StorageError(Io, IoError::from_errno(errno)); }

StorageError StorageError::io(std::string text) { return StorageError(Io, IoError{0, std::move(text)}); }

std::string StorageError::debug_text() const { return error_debug_text(kForms[kind_], details_->fields); }

StorageError::operator ErrorField() const { return ErrorText{what(), debug_text()}; }

uint64_t StorageError::number(size_t position) const {
  return std::get<uint64_t>(details_->fields[position].value);
}

IoError StorageError::io_error() const {
  VORLANE_CHECK(kind_ == Io, "only an I/O error holds one");
  const auto& error = std::get<ErrorText>(details_->fields.front().value);
  IoError by_number = IoError::from_errno(error.code);
  return by_number.message() == error.message ? by_number : IoError{error.code, error.message};
}

StorageError StorageError::with_remedy(std::string text) const {
  StorageError error = *this;
  error.details_ = std::make_shared<const Details>(Details{details_->fields, std::move(text)});
  return error;
}

const std::string& StorageError::remedy() const noexcept { return details_->remedy; }

std::string StorageError::full_text() const {
  return remedy().empty() ? what() : fmt::format("{}\n{}", what(), remedy());
}

void throw_interrupted() { throw StorageError(StorageError::Interrupted); }

}  // namespace vorlane
