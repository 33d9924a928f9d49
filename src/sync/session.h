#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "sync/error.h"
#include "sync/transport.h"

namespace vorlane {

// What both ends of a session have in common.

// A table for which a patch was applied.
struct SyncedTable {
  std::string name;
  uint64_t entries;
};

// For whoever is about to fail, and has his own reason whether the peer hears it or not.
void report_error_to_peer(SyncTransport& peer, std::string text);

// Tells the peer, and throws a StorageError of the kind `Sync`.
[[noreturn]] void refuse_session(SyncTransport& peer, const std::string& reason);

// Refuses the session unless the list, one's own or the peer's, is valid.
void check_table_list(SyncTransport& peer, std::span<const TableInfo> tables);

// Gives what `work` gives. When the database fails, the peer learns why.
template <class Work>
auto report_failure_to_peer(SyncTransport& peer, const Work& work) {
  try {
    return work();
  } catch (const StorageError& error) {
    report_error_to_peer(peer, error.what());
    throw;
  }
}

// The message that is due. Any other one ends the session, without an answer.
template <class Message>
Message expect_message(SyncMessage received) {
  if (auto* const expected = std::get_if<Message>(&received)) return std::move(*expected);
  if (const auto* error = std::get_if<message::Error>(&received))
    throw SyncError(SyncError::Remote, {error->message});
  throw SyncError(SyncError::UnexpectedMessage, {Message::kKind.name, message_kind_name(received)});
}

}  // namespace vorlane
