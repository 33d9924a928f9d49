#include <gtest/gtest.h>

#include <cmath>

#include "json/read.h"
#include "json/write.h"
#include "llm/mock.h"
#include "llm/prices.h"
#include "llm/replay.h"
#include "llm/request_hash.h"
#include "support/failure.h"

namespace vorlane {
namespace {

JsonValue json(std::string_view text) { return *read_json(text); }

TEST(Request, HasOneCanonicalForm) {
  EXPECT_EQ(request_hash("m", {}), "38eccb4cc04b2f54b50b747b9d652d324a47c6e0b0502022cb76b3c1f8c02ffb");

  const ToolChoice choice{ToolChoice::Tool, "x"};
  const CompletionRequest request{
      .messages = {Message::system("Be brief."), Message::user("h\x01"), Message::assistant(""),
                   Message::assistant("", {{"1", "ls", json(R"({"b":1.50,"a":[]})"), "never hashed"}}),
                   Message::tool_failure("1", "no")},
      .tools = {{"x", "first", nullptr}, {"x", "after", nullptr}, {"B", "", JsonObject()}},
      .tool_choice = choice,
      .max_tokens = 256,
      .temperature = 0.7F,
      .seed = 7,
      .effort = Effort::High,
      .output_schema = true,
      .stop = {"END"}};
  EXPECT_EQ(render_json_text(canonical_json(request)),
            R"({"effort":"high","max_tokens":256,"messages":[{"content":"Be brief.","role":"system"},)"
            R"({"content":"h\u0001","role":"user"},{"content":"","role":"assistant","tool_calls":[]},)"
            R"({"content":"","role":"assistant","tool_calls":[{"arguments":{"a":[],"b":1.50},"id":"1",)"
            R"("name":"ls"}]},{"call_id":"1","content":"no","is_error":true,"role":"tool"}],)"
            R"("output_schema":true,"seed":7,"stop":["END"],"temperature":0.7,)"
            R"("tool_choice":{"name":"x","type":"tool"},"tools":[{"description":"","input_schema":{},)"
            R"("name":"B"},{"description":"first","input_schema":null,"name":"x"},)"
            R"({"description":"after","input_schema":null,"name":"x"}]})");

  const std::pair<float, const char*> temperatures[] = {
      {1, "1.0"},    {-0.0F, "-0.0"},     {1e-6F, "0.000001"},       {1e-7F, "1e-7"},
      {NAN, "null"}, {1.5e13F, "1.5e13"}, {1e12F, "1000000000000.0"}};
  for (const auto& [value, text] : temperatures) EXPECT_EQ(render_json_text(temperature_json(value)), text);
}

TEST(ClientIdentity, TellsEndpointsAndDefaultsApart) {
  const auto identity = [](const char* endpoint, std::vector<WireDefault> defaults) {
    return ClientIdentity::of("p", endpoint, defaults);
  };
  const ClientIdentity plain = identity("http://h/v1", {{"a", "b"}, {"c", "d"}});
  EXPECT_EQ(plain, identity("http://h/v1///", {{"a", "b"}, {"c", "d"}}));
  EXPECT_NE(plain, identity("http://h/V1", {{"a", "b"}, {"c", "d"}}));
  EXPECT_NE(plain, identity("http://h/v1", {{"c", "d"}, {"a", "b"}}));
  EXPECT_NE(plain, identity("http://h/v1", {{"ab", "cd"}}));

  // Traces hold these digests.
  EXPECT_EQ(ClientIdentity::in_process().endpoint_sha256,
            "53f41fc57454b3f9005e7ec66cd16538568ec8f69e612657ff3bca0ff7e8032d");
  EXPECT_EQ(ClientIdentity::in_process().wire_defaults_sha256,
            "18f7af68c1da65ff0c2a0c8d062b85c891648a2d5717ba2f9a3b843e4fc8c2f7");
}

TEST(Prices, FollowTheFirstRowThatFits) {
  const std::pair<const char*, std::optional<double>> costs[] = {
      {"gpt-5-2025-08-07", 21.25},  {"gpt-5-mini", 4.25},
      {"gpt-5-nano", std::nullopt}, {"gpt-4o-mini-2024", 1.35},
      {"gpt-4o-2024-05-13", 35.0},  {"gpt-4o-2024-08-06", 22.5},
      {"claude-sonnet-4-5", 33.0},  {"claude-3-5-haiku", std::nullopt}};
  for (const auto& [model, cost] : costs)
    EXPECT_DOUBLE_EQ(priced_usage(1'000'000, 2'000'000, model_price_per_mtok(model)).cost_usd.value_or(-1),
                     cost.value_or(-1))
        << model;
}

TEST(Outcome, IsReadAsItWasRecorded) {
  for (
      const char* recorded : {
          R"({"attempt":1,"content":"hi","finish_reason":"ToolUse","tool_calls":[{"arguments":{},"id":"1",)"
          R"("name":"f"}],"usage":{"cost_usd":0.25,"input_tokens":5,"output_tokens":2}})",
          R"({"attempt":1,"error":{"kind":"http","message":"overloaded","retry_after":7,"status":529},)"
          R"("pre_dispatch":false,"usage":null})",
          R"({"attempt":1,"error":{"kind":"unsupported_request","message":""},"pre_dispatch":true,"usage":null})",
          R"({"attempt":1,"error":{"kind":"transport","message":"x"},"pre_dispatch":false,"usage":null})",
      })
    EXPECT_EQ(render_json_text(outcome_json(read_outcome(json(recorded)), 1)), recorded);
}

TEST(Outcome, IsMadeOfAnyDocument) {
  const std::pair<const char*, LlmOutcome> cases[] = {
      {"7", CompletionResponse()},
      {R"({"content":1,"finish_reason":"tool_use","usage":{"input_tokens":5.0,"output_tokens":2}})",
       CompletionResponse()},
      {R"({"tool_calls":[1,{"name":"f"},{"id":"","name":"g"}],)"
       R"("usage":{"input_tokens":5,"output_tokens":2,"cost_usd":-1}})",
       CompletionResponse{.tool_calls = {{"", "g", nullptr}}, .usage = Usage{5, 2}}},
      {R"({"error":"boom"})", LlmError(LlmError::Backend, "recorded provider failure")},
      {R"({"error":{"kind":"http","status":70000,"message":"m"}})", LlmError::http(0, "m", std::nullopt)}};
  for (const auto& [recorded, outcome] : cases)
    EXPECT_TRUE(outcome_json(read_outcome(json(recorded)), 1) == outcome_json(outcome, 1)) << recorded;
}

TEST(ReplayClient, AnswersWhatWasRecordedAndCountsTheRest) {
  const CompletionRequest asked{.tools = {{"a", "", nullptr}, {"b", "", nullptr}}};
  const CompletionRequest reordered{.tools = {{"b", "", nullptr}, {"a", "", nullptr}}};
  const CompletionRequest other{.tools = {{"a", "changed", nullptr}, {"b", "", nullptr}}};
  ReplayClient client("m", {{request_hash("m", asked), json(R"({"content":"first"})")},
                            {request_hash("m", {}), outcome_json(LlmError::http(429, "slow down", 3), 1)},
                            {request_hash("m", asked), json(R"({"content":"last"})")}});

  const std::pair<CompletionRequest, const char*> answers[] = {
      {asked, "first"}, {reordered, "last"}, {asked, "last"}};
  for (const auto& [request, answer] : answers)
    EXPECT_EQ(client.complete(request, never_stop).content, answer);
  EXPECT_EQ(failure_of([&] { client.complete({}, never_stop); }), "llm http 429: slow down");
  EXPECT_EQ(client.replay_misses(), 0U);
  EXPECT_EQ(failure_of([&] { client.complete(other, never_stop); }),
            "llm backend error: replay: no recorded response for " + request_hash("m", other));
  EXPECT_EQ(client.replay_misses(), 1U);
}

TEST(MockLlmClient, FollowsItsScript) {
  MockLlmClient client({LlmError(LlmError::Transport, "reset"), CompletionResponse{.content = "hi"}});
  const auto ask = [&] { EXPECT_EQ(client.complete({}, never_stop).content, "hi"); };
  for (const char* failure :
       {"llm transport error: reset", "", "llm backend error: mock: no scripted responses left"})
    EXPECT_EQ(failure_of(ask), failure);
}

}  // namespace
}  // namespace vorlane
