#include "mcp/stdio/reader.h"

#include "base/utf8.h"
#include "json/members.h"
#include "json/read.h"
#include "json/write.h"
#include "mcp/generation.h"
#include "mcp/stdio/connection_state.h"
#include "mcp/stdio/frames.h"
#include "mcp/stdio/pending.h"

namespace vorlane {
namespace {

constexpr size_t kMaxIdBytes = 256;

McpError busy(const char* reason) {
  return {McpError::Busy, "server is busy",
          JsonObject{{"maxPendingBytes", PendingRequests::kMaxBytes},
                     {"maxPendingRequests", PendingRequests::kMaxQueued},
                     {"reason", reason}}};
}

std::optional<RequestKey> cancelled_notification_request_id(const JsonValue& notification) {
  const JsonValue& params = member_or_null(notification, "params");
  if (find_envelope_fault(notification) || !is_absent_or(params, "reason", JsonValue::String))
    return std::nullopt;
  return request_key_of(member_or_null(params, "requestId"));
}

// Decides what becomes of each frame of a connection.
class StdioReader {
 public:
  StdioReader(PendingRequests& pending, ReplyWriter& replies) : pending_(pending), replies_(replies) {}

  void take_frame(std::string_view frame) {
    if (trim_white_space(frame).empty()) return;
    Result<JsonValue, JsonError> message = read_secret_json(frame);
    if (!message) return refuse(nullptr, {McpError::ParseError, "parse error: invalid JSON"});
    const JsonValue id = request_id_parse(*message);
    if (!render_json_within(id, kMaxIdBytes))
      return refuse(nullptr, {McpError::InvalidRequest, "invalid request: serialized id exceeds 256 bytes"});
    if (!message->find("id") && take_notification(*message)) return;
    try {
      take_request(*std::move(message), id, frame.size());
    } catch (const McpError& error) {
      refuse(id, error);
    }
  }

 private:
  // False for a faulty one, which gets an error like a request.
  bool take_notification(const JsonValue& notification) {
    if (string_or_empty(notification, "method") == "notifications/cancelled") {
      if (const std::optional<RequestKey> key = cancelled_notification_request_id(notification))
        pending_.cancel(*key);
      return true;
    }
    if (find_envelope_fault(notification)) return false;
    state_ = state_after_notification(state_, notification);
    return true;
  }

  // What is wrong with an envelope, the dispatcher says.
  void take_request(JsonValue request, const JsonValue& id, size_t bytes) {
    const bool sound = !id.is_null() && !find_envelope_fault(request);
    const StdioConnectionState next = sound ? state_after_request(state_, request) : state_;
    if (next != state_ && next == StdioConnectionState::LegacyInitialized) return initialize(request, id);

    const std::optional<PendingRequests::Refusal> refusal = pending_.add(std::move(request), bytes);
    if (refusal == PendingRequests::DuplicateId) return refuse_duplicate();
    if (refusal == PendingRequests::TooManyBytes) return refuse(id, busy("pending byte budget exceeded"));
    state_ = next;
    if (refusal == PendingRequests::QueueFull) refuse(id, busy("request queue is full"));
  }

  // It waits for what came before, so that answers keep their order.
  void initialize(const JsonValue& request, const JsonValue& id) {
    JsonObject result = handle_initialize(member_or_null(request, "params"));
    if (pending_.in_flight(*request_key_of(id))) return refuse_duplicate();
    pending_.wait_until_empty();
    send(jsonrpc_result(id, std::move(result)));
    state_ = StdioConnectionState::LegacyInitialized;
  }

  // With the id, the client would take this for the answer to the request that is in flight.
  void refuse_duplicate() {
    refuse(nullptr, {McpError::InvalidRequest, "invalid request: duplicate in-flight id"});
  }

  void refuse(const JsonValue& id, const McpError& error) { send(jsonrpc_error(id, error)); }

  void send(const JsonValue& reply) {
    if (!replies_.write(reply)) pending_.close();
  }

  PendingRequests& pending_;
  ReplyWriter& replies_;
  StdioConnectionState state_ = StdioConnectionState::Fresh;
};

}  // namespace

void stdio_reader_loop(FrameReader& frames, PendingRequests& pending, ReplyWriter& replies,
                       const StopCheck& check) {
  StdioReader reader(pending, replies);
  while (!pending.closed()) {
    check();
    const std::optional<SecretBytes> frame = frames.next();
    if (!frame) return;
    reader.take_frame(view(*frame));
  }
}

}  // namespace vorlane
