#include "llm/providers/anthropic.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <memory>

#include "json/read.h"
#include "json/write.h"
#include "llm/outcome.h"
#include "support/failure.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

// Serves one connection, and answers with the request that it got unless it is told to refuse it.
class Server {
 public:
  explicit Server(const std::string& arguments)
      : program_(popen(("/usr/bin/python3 tests/support/llm_server.py " + arguments).c_str(), "r"), pclose) {
    EXPECT_EQ(fscanf(program_.get(), "%d", &port_), 1);
    setenv("NO_PROXY", "*", 1);
  }

  std::string url(const std::string& host) const {
    return host + ":" + std::to_string(port_) + "/v1/messages";
  }

 private:
  std::unique_ptr<FILE, int (*)(FILE*)> program_;
  int port_ = 0;
};

TEST(Claude, TalksOnlyToAServerThatItTrusts) {
  const TemporaryFolder folder;
  const std::string pem = folder / "localhost.pem";
  const std::string make =
      "openssl req -x509 -newkey ed25519 -nodes -subj /CN=localhost -keyout - 2>/dev/null >";
  ASSERT_EQ(std::system((make + pem).c_str()), 0);
  const auto ask = [&](const char* host, const std::string& trusted) {
    const Server server("--certificate " + pem);
    ClaudeClient client("m", server.url(host), to_secret("key"), HttpAgent(30, trusted));
    return client.complete({}, never_stop).content.str();
  };

  const std::string request = ask("https://localhost", read_file(pem));
  EXPECT_TRUE(request.starts_with("POST /v1/messages HTTP/1.1")) << request;
  EXPECT_NE(request.find("x-api-key: key\nanthropic-version: 2023-06-01\ncontent-type: application/json\n"),
            std::string::npos);
  EXPECT_TRUE(request.ends_with(R"({"max_tokens":4096,"messages":[],"model":"m"})"));

  EXPECT_TRUE(
      failure_of([&] { ask("https://localhost", ""); }).starts_with("llm transport error: SSL certificate"));
  EXPECT_TRUE(
      failure_of([&] { ask("https://127.0.0.1", read_file(pem)); }).starts_with("llm transport error: SSL"));
}

TEST(Claude, PassesOnWhenToRetry) {
  const std::pair<std::string, std::optional<uint64_t>> hints[] = {{"' +7 ' 9", 7},
                                                                   {"18446744073709551615", UINT64_MAX},
                                                                   {"18446744073709551616", {}},
                                                                   {"1.5", {}},
                                                                   {"'' 9", {}}};
  for (const auto& [headers, seconds] : hints) {
    const Server server("--retry-after " + headers);
    try {
      ClaudeClient("m", server.url("http://127.0.0.1"), {}, HttpAgent(30)).complete({}, never_stop);
      ADD_FAILURE();
    } catch (const LlmError& error) {
      EXPECT_EQ(error.status(), 429);
      EXPECT_EQ(error.retry_after(), seconds) << headers;
    }
  }
}

TEST(Claude, PutsRequestsItsOwnWay) {
  const ToolChoice choice{ToolChoice::Any};
  const CompletionRequest request{
      .messages = {Message::system(""), Message::system("a"), Message::user("hi"), Message::system("b"),
                   Message::assistant("so", {{"1", "ls", JsonObject()}}), Message::tool_result("1", "none")},
      .tools = {{"ls", "Lists.", JsonObject()}},
      .tool_choice = choice,
      .max_tokens = 0,
      .temperature = 0.5F,
      .seed = 1,
      .effort = Effort::Max,
      .output_schema = true,
      .stop = {"END"}};
  EXPECT_EQ(render_json_text(ClaudeClient::build_request(request, "claude-opus-4-6")),
            render_json_text(*read_json(R"({
    "model": "claude-opus-4-6", "max_tokens": 0, "system": "a\nb", "temperature": 0.5, "stop_sequences": ["END"],
    "messages": [
      {"role": "user", "content": "hi"},
      {"role": "assistant", "content": [{"type": "text", "text": "so"},
                                        {"type": "tool_use", "id": "1", "name": "ls", "input": {}}]},
      {"role": "user",
       "content": [{"type": "tool_result", "tool_use_id": "1", "content": "none", "is_error": false}]}],
    "tools": [{"name": "ls", "description": "Lists.", "input_schema": {}}], "tool_choice": {"type": "any"},
    "output_config": {"effort": "max", "format": {"type": "json_schema", "schema": true}}})")));

  const JsonValue body = ClaudeClient::build_request(request, "claude-fable-5-1");
  for (const char* refused : {"temperature", "tool_choice"}) EXPECT_FALSE(body.find(refused)) << refused;
}

TEST(Claude, ReadsWhatIsOfUseInAnAnswer) {
  const std::pair<const char*, LlmOutcome> cases[] = {
      {R"({"content": [{"type": "thinking"}, {"type": "text", "text": "a"}, {"type": "text", "text": "b"},
                       {"type": "tool_use", "name": "f", "input": 1}], "stop_reason": "tool_use",
           "usage": {"input_tokens": 1, "cache_read_input_tokens": 999999, "output_tokens": 1000000}})",
       CompletionResponse{"ab", {{"", "f", 1}}, Usage{1'000'000, 1'000'000, 18.0}, FinishReason::ToolUse}},
      {R"({"content": [{"type": "text", "text": "a"}], "stop_reason": "max_tokens",
           "usage": {"input_tokens": 1, "cache_creation_input_tokens": null, "output_tokens": 1}})",
       CompletionResponse{.content = "a", .finish_reason = FinishReason::Length}},
      {R"({"content": [], "stop_reason": "pause_turn",
           "usage": {"input_tokens": 1, "cache_read_input_tokens": 4294967295, "output_tokens": 1}})",
       CompletionResponse{.finish_reason = FinishReason::Error}},
      {R"({"content": [{"type": "thinking"}, 1, {"type": "text"}], "stop_reason": "max_tokens"})",
       LlmError(
           LlmError::Backend,
           "anthropic: hit an output limit with no text or tool_use (skipped blocks: [thinking, untyped]); "
           "raise max_tokens or cap reasoning via output_config effort")},
      {R"({"content": "a"})", LlmError(LlmError::Backend, "anthropic: missing content array")}};
  for (const auto& [answer, expected] : cases) {
    LlmOutcome outcome;
    try {
      outcome = ClaudeClient::read_response(*read_json(answer), "claude-sonnet-4-5");
    } catch (const LlmError& error) {
      outcome = error;
    }
    EXPECT_EQ(render_json_text(outcome_json(outcome, 1)), render_json_text(outcome_json(expected, 1)));
  }
}

}  // namespace
}  // namespace vorlane
