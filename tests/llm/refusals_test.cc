#include "llm/providers/refusals.h"

#include <gtest/gtest.h>

namespace vorlane {
namespace {

TEST(ModelRefusals, FollowFromTheName) {
  const std::pair<const char*, const char*> models[] = {
      {"claude-3-7-sonnet-20250219", ""},
      {"claude-opus-4", ""},
      {"claude-sonnet-4-20250514", ""},
      {"claude-opus-4-6", ""},
      {"claude-opus-4-7-20260416", "temperature"},
      {"claude-sonnet-5-20260416", "temperature"},
      {"claude-fable-5-1", "temperature, forced tool"},
      {"claude-fable", "temperature, forced tool"},
      {"gpt-4-0613", ""},
      {"gpt-4o", ""},
      {"gpt-audio", ""},
      {"gpt-oss-20b", ""},
      {"gpt-5-2025-08-07", "temperature"},
      {"gpt-5.3", "temperature"},
      {"gpt-5.4-mini", "temperature, reasoning with tools"},
      {"gpt-6", "temperature, reasoning with tools"},
      {"o3-mini", "temperature"},
      {"llama3.2", ""},
  };
  for (const auto& [model, expected] : models) {
    const ModelRefusals refused = refusals_of(model);
    std::string text = refused.temperature ? "temperature" : "";
    if (refused.forced_tool) text += ", forced tool";
    if (refused.reasoning_with_tools) text += ", reasoning with tools";
    EXPECT_EQ(text, expected) << model;
  }
}

}  // namespace
}  // namespace vorlane
