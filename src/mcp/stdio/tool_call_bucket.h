#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <optional>

#include "mcp/rpc.h"

namespace vorlane {

// Limits the rate at which tools are called: each call takes a token, and tokens come back with time, up to
// a short burst. It begins full, and belongs to one thread.
class ToolCallBucket {
 public:
  using Clock = std::chrono::steady_clock;

  ToolCallBucket(uint32_t calls_per_minute, Clock::time_point now)
      : limit_(calls_per_minute), burst_(std::min(limit_, kMaxBurst)), tokens_(burst_), filled_at_(now) {}

  // Nothing when the call may run. A refusal costs no token, and says when there will be one.
  std::optional<McpError> take(Clock::time_point now) {
    const double per_second = limit_ / 60.0;
    tokens_ = std::min<double>(tokens_ + Seconds(now - filled_at_).count() * per_second, burst_);
    filled_at_ = now;
    if (tokens_ < 1) return refusal(Seconds((1 - tokens_) / per_second));
    tokens_ -= 1;
    return std::nullopt;
  }

 private:
  using Seconds = std::chrono::duration<double>;

  static constexpr uint32_t kMaxBurst = 20;

  McpError refusal(Seconds wait) const {
    const int64_t millis = std::chrono::round<std::chrono::nanoseconds>(wait) / std::chrono::milliseconds(1);
    return {
        McpError::RateLimited, "tool invocation rate limit exceeded",
        JsonObject{
            {"burst", burst_}, {"limitPerMinute", limit_}, {"retryAfterMs", std::max<int64_t>(millis, 1)}}};
  }

  const uint32_t limit_;
  const uint32_t burst_;
  double tokens_;
  Clock::time_point filled_at_;
};

}  // namespace vorlane
