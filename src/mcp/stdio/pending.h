#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "base/cancel.h"
#include "json/value.h"
#include "mcp/rpc.h"

namespace vorlane {

// A message that waits for the worker, or that it works on.
struct PendingRequest {
  JsonValue message;
  std::optional<RequestKey> key;  // nothing without a valid id: then nobody can cancel it
  size_t bytes;                   // of its frame
  std::shared_ptr<CancelFlag> cancel = std::make_shared<CancelFlag>();
};

// The requests of one connection, from their arrival until they are answered. The reader and the worker share
// it; its mutex is never held across I/O.
class PendingRequests {
 public:
  static constexpr size_t kMaxQueued = 16;       // beside the one that runs
  static constexpr size_t kMaxBytes = 32 << 20;  // with it

  enum Refusal : uint8_t { DuplicateId, TooManyBytes, QueueFull };  // tested in this order

  // For the reader.
  std::optional<Refusal> add(JsonValue message, size_t bytes);  // never waits
  bool in_flight(const RequestKey& id) const;
  void cancel(const RequestKey& id);
  void wait_until_empty();  // or closed

  // For the worker.
  std::shared_ptr<PendingRequest> next();  // waits; skips what was cancelled; null when closed and empty
  bool claim(const PendingRequest& request) const;  // false: it was cancelled, nothing may be written
  void finish(const PendingRequest& request);       // its id and its bytes are free again

  // Cancels everything, and drops what is added later. What has no id is still answered.
  void close();
  bool closed() const;

 private:
  void release(const PendingRequest& request);

  mutable std::mutex mutex_;
  std::condition_variable arrived_;
  std::condition_variable emptied_;
  std::deque<std::shared_ptr<PendingRequest>> queue_;
  std::map<RequestKey, std::shared_ptr<CancelFlag>> in_flight_;
  size_t bytes_ = 0;  // 0 exactly when nothing is pending: no frame is empty
  bool closed_ = false;
};

}  // namespace vorlane
