#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/ids.h"

namespace vorlane {

// A failure that the operating system reported by number, or one of I/O code that has a text.
struct IoError {
  int code = 0;      // errno; 0 when there is only a text
  std::string text;  // says more than the system's own words; may be empty when there is a code

  static IoError from_errno(int code) { return {code, {}}; }

  std::string message() const;
  std::string debug_text() const;
  operator ErrorField() const;  // NOLINT: it fills a field as it is
};

// Every failure of pages, files, keys and transactions. The fields of each kind stand beside its name, in the
// order in which the constructor takes them.
class StorageError : public Error {
 public:
  enum Kind : uint8_t {
    PageTampered,  // page
    BadPassphrase,
    DatabaseLocked,
    KeyFileMismatch,
    TransactionTooLarge,  // capacity
    PageIdExhausted,
    TxnIdExhausted,
    DatabaseCorrupted,
    SlotDowngradeDetected,
    LegacySlotWriteOnV1File,
    ChecksumMismatch,    // page
    InvalidPageType,     // type, page
    KeyTooLarge,         // size, max
    ValueTooLarge,       // size, max
    ReadBudgetExceeded,  // size, max_value, remaining
    InvalidMagic,        // expected, found
    UnsupportedVersion,  // version
    KeyFileIntegrity,
    InvalidKeyFileMagic,
    KeyUnwrapFailed,
    NoWriteTransaction,
    WriteTransactionActive,
    PageOutOfBounds,  // page
    BufferPoolFull,
    UnsupportedCipher,        // cipher
    UnsupportedKdf,           // algorithm
    FipsViolation,            // text
    TableNotFound,            // name
    TableAlreadyExists,       // name
    NamedTableHashCollision,  // requested, existing, hash
    PassphraseRequired,
    Sync,                                     // text
    Io,                                       // IoError
    AuditFailureAfterOperation,               // operation, source
    DurabilityFailureAfterOperation,          // operation, IoError
    DurabilityAndAuditFailureAfterOperation,  // operation, IoError, audit
    CorruptOverflowChain,                     // text
    RegionSealTampered,
    RegionStoreCorrupt,  // text
    RegionKeysDisabled,
    RegionKeysRequireFile,
    Interrupted,
    TransactionFailed,
    ReopenRequired,
    RegionInUse,  // region
    AtomInUse,    // atom
  };

  template <class... Fields>
  explicit StorageError(Kind kind, Fields&&... fields)
      : StorageError(kind, std::initializer_list<ErrorField>{ErrorField(std::forward<Fields>(fields))...}) {}

  // The failure of the system call that just returned.
  static StorageError last_io_error();

  // A failure of files that the system knows nothing of.
  static StorageError io(std::string text);

  Kind kind() const noexcept { return kind_; }
  std::string debug_text() const;
  operator ErrorField() const;  // NOLINT: it fills a field of another error

  // The field at that position, which must be a number.
  uint64_t number(size_t position) const;

  // What an error of kind Io holds, for those who report it inside another error.
  IoError io_error() const;

  // What the user can do about it, where the message does not say so; mostly empty.
  StorageError with_remedy(std::string text) const;
  const std::string& remedy() const noexcept;

  // The message, and the remedy on a line of its own.
  std::string full_text() const;

 private:
  struct Details;

  StorageError(Kind kind, std::initializer_list<ErrorField> fields);

  Kind kind_;
  std::shared_ptr<const Details> details_;  // shared, so that copying never throws
};

}  // namespace vorlane
