// The transport over pipes, with a function in place of the server.

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <future>
#include <semaphore>
#include <thread>

#include "json/members.h"
#include "mcp/stdio/frames.h"
#include "mcp/stdio/serve.h"
#include "mcp/stdio/tool_call_bucket.h"
#include "support/failure.h"

namespace vorlane {
namespace {

using namespace std::chrono_literals;

constexpr StdioLimits kSmall = {.frame_limit = 1024, .reply_limit = 512, .tool_rate_limit = 1};

// A modern request, which needs no handshake. The id and the further parameters are JSON.
std::string request(std::string_view id, std::string_view method = "echo", std::string_view params = "") {
  return fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"{}","params":{{{}"_meta":{{)"
                     R"("io.modelcontextprotocol/protocolVersion":"2026-07-28",)"
                     R"("io.modelcontextprotocol/clientCapabilities":{{}}}}}}}})",
                     id, method, params);
}

std::string cancellation(std::string_view params) {
  return fmt::format(R"({{"jsonrpc":"2.0","method":"notifications/cancelled","params":{{{}}}}})", params);
}

std::string result(std::string_view id, std::string_view text = "") {
  return fmt::format(R"({{"id":{},"jsonrpc":"2.0","result":{{"text":"{}"}}}})", id, text);
}

std::string error(std::string_view id, int code, std::string_view message, std::string_view data = "") {
  return fmt::format(R"({{"error":{{"code":{},{}"message":"{}"}},"id":{},"jsonrpc":"2.0"}})", code,
                     data.empty() ? "" : fmt::format(R"("data":{{{}}},)", data), message, id);
}

std::string busy(std::string_view id, std::string_view reason) {
  return error(id, -31998, "server is busy",
               fmt::format(R"("maxPendingBytes":33554432,"maxPendingRequests":16,"reason":"{}")", reason));
}

const std::string kDuplicate = error("null", -32600, "invalid request: duplicate in-flight id");
const std::string kNoJson = error("null", -32700, "parse error: invalid JSON");

struct Pipe {
  Pipe() { EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0); }
  ~Pipe() { close_end(0), close_end(1); }
  void close_end(int end) { close(std::exchange(ends[end], -1)); }

  int ends[2];
};

// A client with a server of its own, which answers with the "text" of a request. One with "hold" runs until
// it is let go or cancelled, and one with "throw" breaks the promise of an answer.
class Client {
 public:
  explicit Client(StdioLimits limits = kSmall) {
    signal(SIGPIPE, SIG_IGN);
    server_ = std::async(std::launch::async, [this, limits] {
      const std::string failure = failure_of([&] {
        run_stdio_server(input_.ends[0], output_.ends[1], limits, std::bind_front(&Client::answer, this));
      });
      output_.close_end(1);
      return failure;
    });
  }
  ~Client() { input_.close_end(1); }

  void write(std::string_view bytes) {
    ASSERT_EQ(::write(input_.ends[1], bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
  }
  void send(const std::string& line) { write(line + "\n"); }
  std::string receive() { return std::string(view(replies_.next().value_or(to_secret("the end")))); }
  std::string ask(const std::string& line) { return send(line), receive(); }

  void hold(const std::string& line) { send(line), held_.acquire(); }
  void let_go() { go_.release(); }

  void stop_listening() { output_.close_end(0); }
  std::string outcome() { return server_.get(); }  // the server's failure, if any
  std::string hang_up() { return input_.close_end(1), outcome(); }

 private:
  std::optional<JsonValue> answer(const JsonValue& message, std::shared_ptr<CancelFlag> cancel) {
    const JsonValue& params = member_or_null(message, "params");
    if (params.find("throw")) throw std::bad_alloc();
    if (params.find("hold"))
      for (held_.release(); !cancel->tripped() && !go_.try_acquire();) std::this_thread::sleep_for(1ms);
    return jsonrpc_result(request_id_parse(message), {{"text", string_or_empty(params, "text")}});
  }

  Pipe input_, output_;
  FrameReader replies_{output_.ends[0], UINT64_MAX};
  std::counting_semaphore<> held_{0}, go_{0};
  std::future<std::string> server_;
};

const std::string kHeld = request("1", "echo", R"("hold":1,)");

TEST(McpStdio, EachLineGetsItsReply) {
  const std::string longest_id = '"' + std::string(254, 'i') + '"';
  const std::string longest_text(kSmall.reply_limit - result("1").size(), 't');
  const std::string padding(kSmall.frame_limit - request("1").size(), ' ');
  const std::pair<std::string, std::string> cases[] = {
      {request("12.0") + "\r", result("12.0")},
      {"\n \u00a0\t\r\n" + request("18446744073709551615"), result("18446744073709551615")},
      {request("1") + padding, result("1")},
      {"[1,", kNoJson},
      {request("1") + "1", kNoJson},
      {request("\"\xff\""), kNoJson},
      {std::string(128, '[') + std::string(128, ']'), kNoJson},
      {std::string(127, '[') + std::string(127, ']'), result("null")},
      {request(longest_id), result(longest_id)},
      {request("\"i" + longest_id.substr(1)),
       error("null", -32600, "invalid request: serialized id exceeds 256 bytes")},
      {request("1", "echo", R"("text":")" + longest_text + "\","), result("1", longest_text)},
      {request(longest_id, "echo", R"("text":")" + longest_text + "\","),
       error(longest_id, -32603, "response exceeds stdio frame limit",
             R"("hint":"narrow the query or lower its limit","maxFrameBytes":1024)")},
  };
  Client client;
  for (const auto& [line, reply] : cases) EXPECT_EQ(client.ask(line), reply) << line;
  EXPECT_EQ(client.hang_up(), "");
  EXPECT_EQ(client.receive(), "the end");
}

TEST(McpStdio, WhatEndsTheServer) {
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {std::string(kSmall.frame_limit, ' ') + "\r\n", "stdio frame exceeds 1024 bytes"},
      {request("1"), "stdio frame ended before newline delimiter"},
  };
  for (const auto& [bytes, failure] : cases) {
    Client client;
    client.write(bytes);
    EXPECT_EQ(client.hang_up(), failure);
    EXPECT_EQ(client.receive(), "the end");
  }
  for (const StdioLimits limits : {StdioLimits{511, 512, 1}, StdioLimits{512, 512, 0}})
    EXPECT_EQ(Client(limits).outcome(),
              "stdio frame limit must be at least 512 bytes and tool rate limit must be non-zero");

  Client deaf;
  deaf.stop_listening();
  deaf.send("[");
  EXPECT_EQ(deaf.outcome(), "");

  Client broken;
  broken.send(R"({"params":{"throw":1}})");
  EXPECT_EQ(broken.hang_up(), "stdio worker panicked");
}

TEST(McpStdio, SixteenWaitAndEachIdIsInFlightOnce) {
  Client client;
  client.hold(kHeld);
  for (int id = 2; id <= 17; ++id) client.send(request(std::to_string(id)));
  EXPECT_EQ(client.ask(request("1")), kDuplicate);
  EXPECT_EQ(client.ask(request("1.7e1")), kDuplicate);
  EXPECT_EQ(client.ask(request("\"1\"")), busy("\"1\"", "request queue is full"));
  client.let_go();
  for (int id = 1; id <= 17; ++id) EXPECT_EQ(client.receive(), result(std::to_string(id)));
  for (int round = 0; round < 500; ++round) ASSERT_EQ(client.ask(request("17")), result("17"));
}

TEST(McpStdio, PendingFramesShareOneBudget) {
  Client client({.frame_limit = 20 << 20, .reply_limit = 512, .tool_rate_limit = 1});
  const std::string padding(16 << 20, ' ');
  client.hold(kHeld + padding);
  EXPECT_EQ(client.ask(request("2") + padding), busy("2", "pending byte budget exceeded"));
  client.let_go();
  EXPECT_EQ(client.receive(), result("1"));
  EXPECT_EQ(client.ask(request("2") + padding), result("2"));
}

TEST(McpStdio, WhatIsCancelledIsNeverAnswered) {
  Client client;
  client.hold(kHeld);
  for (const char* id : {"2", "3", "4"}) client.send(request(id));
  client.send(cancellation(R"("requestId":2.0,"reason":"too slow")"));
  client.send(cancellation(R"("requestId":3,"reason":5)"));
  client.send(cancellation(R"("requestId":"4")"));
  client.send(cancellation(R"("requestId":1)"));
  EXPECT_EQ(client.receive(), result("3"));
  EXPECT_EQ(client.receive(), result("4"));

  // The end of the input cancels all that has an id.
  client.hold(kHeld);
  client.send(request("2"));
  client.send("[]");
  EXPECT_EQ(client.hang_up(), "");
  EXPECT_EQ(client.receive(), result("null"));
  EXPECT_EQ(client.receive(), "the end");
}

TEST(McpStdio, InitializeWaitsForWhatCameBefore) {
  const auto initialize = [](int id) {
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"initialize","params":{{"protocolVersion":"",)"
                       R"("capabilities":{{}},"clientInfo":{{"name":"","version":""}}}}}})",
                       id);
  };
  Client client;
  client.hold(request("1", "server/discover", R"("hold":1,)"));
  EXPECT_EQ(client.ask(initialize(1)), kDuplicate);
  client.send(initialize(2));
  std::this_thread::sleep_for(20ms);
  client.let_go();
  EXPECT_EQ(client.receive(), result("1"));
  EXPECT_NE(client.receive().find(R"("protocolVersion":"2025-11-25")"), std::string::npos);
}

TEST(McpStdio, OnlyToolsAreRateLimited) {
  Client client;
  EXPECT_EQ(client.ask(request("1", "tools/call")), result("1"));
  EXPECT_NE(client.ask(request("2", "tools/call")).find("-31999"), std::string::npos);
  EXPECT_EQ(client.ask(request("3", "tools/list")), result("3"));
}

TEST(McpStdio, TokensComeBackWithTime) {
  const ToolCallBucket::Clock::time_point start;
  ToolCallBucket bucket(120, start);
  const auto retry_after = [&](std::chrono::microseconds time) {
    const std::optional<McpError> refusal = bucket.take(start + time);
    return refusal ? *find_integer<int>(refusal->data(), "retryAfterMs") : 0;
  };
  for (int call = 0; call < 20; ++call) EXPECT_EQ(retry_after(1h), 0);
  EXPECT_EQ(bucket.take(start + 1h)->data(),
            JsonValue(JsonObject{{"burst", 20}, {"limitPerMinute", 120}, {"retryAfterMs", 500}}));
  EXPECT_EQ(retry_after(1h + 125ms), 375);
  EXPECT_EQ(retry_after(1h + 499'900us), 1);
  EXPECT_EQ(retry_after(1h + 501ms), 0);
  EXPECT_GT(retry_after(1h + 501ms), 0);
}

}  // namespace
}  // namespace vorlane
