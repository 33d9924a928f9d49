#include "sync/session.h"

#include "sync/table_source.h"

namespace vorlane {

void report_error_to_peer(SyncTransport& peer, std::string text) {
  try {
    peer.send(message::Error{std::move(text)});
  } catch (const SyncError&) {
    // It is gone already.
  }
}

void refuse_session(SyncTransport& peer, const std::string& reason) {
  report_error_to_peer(peer, reason);
  throw StorageError(StorageError::Sync, reason);
}

void check_table_list(SyncTransport& peer, std::span<const TableInfo> tables) {
  if (const auto fault = validate_table_list(tables)) refuse_session(peer, *fault);
}

}  // namespace vorlane
