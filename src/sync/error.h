#pragma once

#include <cstdint>
#include <initializer_list>

#include "base/error.h"
#include "base/storage_error.h"

namespace vorlane {

// The fields of each kind stand beside its name, in the order in which the constructor takes them.

// Why bytes are no patch.
class PatchError : public Error {
 public:
  enum Kind : uint8_t {
    BadMagic,            // expected, found
    UnsupportedVersion,  // version
    Truncated,           // needed, available
    InvalidEntryKind,    // kind
    UnsupportedFlags,    // flags
    InvalidEntryCount,   // count, maximum
    InvalidEntry,        // index, reason
    InvalidCrdtEntry,    // index, reason
    TooLarge,            // size, limit
    TrailingBytes,       // size, end of the entries
  };

  PatchError(Kind kind, std::initializer_list<ErrorField> fields);
};

// Why bytes are no message, or a message has no bytes. A label names what was being read or written.
class ProtocolError : public Error {
 public:
  enum Kind : uint8_t {
    ShortInput,       // label, needed, available
    UnknownType,      // kind
    CountTooLarge,    // label, count, maximum
    LengthMismatch,   // label, expected, actual
    BadPageType,      // type
    BadValueType,     // type
    MessageTooLarge,  // size, maximum
    ValueTooLarge,    // size, maximum
    BadLength,        // label, length, maximum
    BadBool,          // label, byte
  };

  ProtocolError(Kind kind, std::initializer_list<ErrorField> fields);
};

// What went wrong between two peers. What goes wrong with a database stays a StorageError.
class SyncError : public Error {
 public:
  enum Kind : uint8_t {
    Io,                 // has a constructor of its own
    Protocol,           // text of the ProtocolError
    UnexpectedMessage,  // expected, received
    Remote,             // the peer's text
    TransportClosed,
    Patch,      // text of the PatchError
    Handshake,  // text
  };

  SyncError(Kind kind, std::initializer_list<ErrorField> fields);
  explicit SyncError(IoError failure);

  // Of the kind Io only.
  const IoError& io_error() const noexcept { return io_error_; }

  // The form in which users see it.
  StorageError into_database_error() const;

 private:
  Kind kind_;
  IoError io_error_;
};

}  // namespace vorlane
