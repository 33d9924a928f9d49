#include "sync/error.h"

#include <array>
#include <utility>

namespace vorlane {
namespace {

// In the order of the kinds.

constexpr std::array<ErrorForm, PatchError::TrailingBytes + 1> kPatchForms = {{
    {"invalid patch magic: expected {:#010x}, got {:#010x}"},
    {"unsupported patch version: {}"},
    {"patch data truncated: expected at least {} bytes, got {}"},
    {"invalid entry kind: {}"},
    {"unsupported patch flags: {:#04x}"},
    {"invalid patch entry count {}: maximum is {}"},
    {"invalid patch entry {}: {}"},
    {"invalid CRDT patch entry {}: {}"},
    {"serialized patch is {} bytes, sync payload limit is {}"},
    {"patch has {} bytes, but entries end at {}"},
}};
static_assert(kPatchForms.back().message != nullptr, "a kind lacks its text");

constexpr std::array<ErrorForm, ProtocolError::BadBool + 1> kProtocolForms = {{
    {"{}: expected at least {} bytes, got {}"},
    {"unknown message type: {}"},
    {"{}: count {} exceeds the {} entries present"},
    {"{}: expected exactly {} bytes, got {}"},
    {"invalid page type in page digest: {}"},
    {"invalid value type in diff entry: {}"},
    {"sync message is {} bytes, maximum is {}"},
    {"sync value is {} bytes, maximum is {}; streaming sync is required"},
    {"{} length {} is invalid; maximum is {}"},
    {"{}: invalid boolean byte {}"},
}};
static_assert(kProtocolForms.back().message != nullptr, "a kind lacks its text");

constexpr std::array<ErrorForm, SyncError::Handshake + 1> kSyncForms = {{
    {"transport I/O error: {}"},
    {"protocol error: {}"},
    {"unexpected message: expected {}, got {}"},
    {"remote error: {}"},
    {"transport closed"},
    {"patch error: {}"},
    {"handshake failed: {}"},
}};
static_assert(kSyncForms.back().message != nullptr, "a kind lacks its text");

}  // namespace

PatchError::PatchError(Kind kind, std::initializer_list<ErrorField> fields)
    : Error(error_message(kPatchForms[kind], fields)) {}

ProtocolError::ProtocolError(Kind kind, std::initializer_list<ErrorField> fields)
    : Error(error_message(kProtocolForms[kind], fields)) {}

SyncError::SyncError(Kind kind, std::initializer_list<ErrorField> fields)
    : Error(error_message(kSyncForms[kind], fields)), kind_(kind) {}

SyncError::SyncError(IoError failure) : SyncError(Io, {failure.message()}) { io_error_ = std::move(failure); }

StorageError SyncError::into_database_error() const {
  if (kind_ == Io) return StorageError(StorageError::Io, io_error_);
  return StorageError(StorageError::Sync, what());
}

}  // namespace vorlane
