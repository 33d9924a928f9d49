#pragma once

#include "sync/message.h"

namespace vorlane {

// Exchanges whole messages with the peer, for one thread. Every failure ends the session: a SyncError, or
// `Interrupted`.
class SyncTransport {
 public:
  virtual ~SyncTransport() = default;

  virtual void send(const SyncMessage& message) = 0;

  // The views in a message are good until the next one is received.
  virtual SyncMessage receive() = 0;

  virtual void shut_down() noexcept = 0;
};

}  // namespace vorlane
