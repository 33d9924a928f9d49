#include "mcp/stdio/serve.h"

#include <atomic>
#include <thread>

#include "json/members.h"
#include "mcp/blocked_signals.h"
#include "mcp/stdio/frames.h"
#include "mcp/stdio/pending.h"
#include "mcp/stdio/reader.h"
#include "mcp/stdio/tool_call_bucket.h"

namespace vorlane {
namespace {

// Room for the longest error that the transport itself answers with.
constexpr uint64_t kLeastFrameLimit = 512;

// The thread that runs the requests of a connection, one after the other. Its end closes what is pending,
// and waits for it.
class StdioWorker {
 public:
  StdioWorker(PendingRequests& pending, ReplyWriter& replies, uint32_t rate_limit, const McpAnswer& answer)
      : pending_(pending),
        replies_(replies),
        answer_(answer),
        bucket_(rate_limit, ToolCallBucket::Clock::now()) {
    const BlockedSignals blocked;  // Ctrl-C must interrupt the reader
    thread_ = std::thread([this] { run(); });
  }
  ~StdioWorker() { stop(); }

  void stop() {
    pending_.close();
    if (thread_.joinable()) thread_.join();
  }

  bool failed() const { return failed_; }

 private:
  void run() {
    try {
      while (const std::shared_ptr<PendingRequest> request = pending_.next()) serve(*request);
    } catch (const std::exception&) {
      failed_ = true;
      pending_.close();
    }
  }

  void serve(PendingRequest& request) {
    const std::optional<JsonValue> reply = reply_to(request);
    if (!pending_.claim(request) || !reply) return pending_.finish(request);
    // A client may use the id again as soon as it has read the reply.
    if (!replies_.write(*reply, [&] { pending_.finish(request); })) pending_.close();
  }

  std::optional<JsonValue> reply_to(const PendingRequest& request) {
    if (request.key && string_or_empty(request.message, "method") == "tools/call")
      if (const std::optional<McpError> refusal = bucket_.take(ToolCallBucket::Clock::now()))
        return jsonrpc_error(request_id_parse(request.message), *refusal);
    return answer_(request.message, request.cancel);
  }

  PendingRequests& pending_;
  ReplyWriter& replies_;
  const McpAnswer& answer_;
  ToolCallBucket bucket_;
  std::atomic<bool> failed_ = false;
  std::thread thread_;
};

}  // namespace

void run_stdio_server(int input, int output, const StdioLimits& limits, const McpAnswer& answer,
                      const StopCheck& check) {
  if (std::min(limits.frame_limit, limits.reply_limit) < kLeastFrameLimit || limits.tool_rate_limit == 0)
    throw Error("stdio frame limit must be at least 512 bytes and tool rate limit must be non-zero");
  FrameReader frames(input, limits.frame_limit);
  ReplyWriter replies(output, limits);
  PendingRequests pending;
  StdioWorker worker(pending, replies, limits.tool_rate_limit, answer);
  stdio_reader_loop(frames, pending, replies, check);
  worker.stop();
  if (worker.failed()) throw Error("stdio worker panicked");
}

}  // namespace vorlane
