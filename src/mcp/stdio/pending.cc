#include "mcp/stdio/pending.h"

#include "json/members.h"

namespace vorlane {

std::optional<PendingRequests::Refusal> PendingRequests::add(JsonValue message, size_t bytes) {
  std::optional<RequestKey> key = request_key_of(member_or_null(message, "id"));
  const auto request =
      std::make_shared<PendingRequest>(PendingRequest{std::move(message), std::move(key), bytes});
  {
    const std::lock_guard lock(mutex_);
    if (closed_) return std::nullopt;
    if (request->key && in_flight_.contains(*request->key)) return DuplicateId;
    if (bytes > kMaxBytes - bytes_) return TooManyBytes;
    if (queue_.size() == kMaxQueued) return QueueFull;
    queue_.push_back(request);
    bytes_ += bytes;
    if (request->key) in_flight_.emplace(*request->key, request->cancel);
  }
  arrived_.notify_one();
  return std::nullopt;
}

bool PendingRequests::in_flight(const RequestKey& id) const {
  const std::lock_guard lock(mutex_);
  return in_flight_.contains(id);
}

void PendingRequests::cancel(const RequestKey& id) {
  const std::lock_guard lock(mutex_);
  if (const auto found = in_flight_.find(id); found != in_flight_.end()) found->second->trip();
}

void PendingRequests::wait_until_empty() {
  std::unique_lock lock(mutex_);
  emptied_.wait(lock, [this] { return bytes_ == 0 || closed_; });
}

std::shared_ptr<PendingRequest> PendingRequests::next() {
  for (;;) {
    std::shared_ptr<PendingRequest> request;  // a large one that is skipped ends outside the lock
    std::unique_lock lock(mutex_);
    arrived_.wait(lock, [this] { return !queue_.empty() || closed_; });
    if (queue_.empty()) return nullptr;
    request = std::move(queue_.front());
    queue_.pop_front();
    if (!request->cancel->tripped()) return request;
    release(*request);
  }
}

// Flags are tripped under the mutex, so a cancellation comes either before this or too late.
bool PendingRequests::claim(const PendingRequest& request) const {
  const std::lock_guard lock(mutex_);
  return !request.cancel->tripped();
}

void PendingRequests::finish(const PendingRequest& request) {
  const std::lock_guard lock(mutex_);
  release(request);
}

void PendingRequests::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  for (const auto& [id, flag] : in_flight_) flag->trip();
  arrived_.notify_one();
  emptied_.notify_one();
}

bool PendingRequests::closed() const {
  const std::lock_guard lock(mutex_);
  return closed_;
}

void PendingRequests::release(const PendingRequest& request) {
  if (request.key) in_flight_.erase(*request.key);
  bytes_ -= request.bytes;
  if (bytes_ == 0) emptied_.notify_one();
}

}  // namespace vorlane
