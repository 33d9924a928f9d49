#include "llm/prices.h"

namespace vorlane {
namespace {

struct PricedModels {
  std::string_view prefix;
  ModelPrice price;
};

// The first that fits holds.
constexpr PricedModels kPrices[] = {
    {"claude-fable-5", {10.0, 50.0}}, {"claude-opus-4", {5.0, 25.0}}, {"claude-sonnet-4", {3.0, 15.0}},
    {"claude-haiku-4", {1.0, 5.0}},   {"gpt-4o-mini", {0.15, 0.6}},   {"gpt-4o", {2.5, 10.0}},
    {"gemini-3.5-flash", {1.5, 9.0}},
};

}  // namespace

ModelFamily model_family(std::string_view model_id) noexcept {
  if (model_id == "gpt-5" || model_id == "gpt-5-2025-08-07") return ModelFamily::Gpt5;
  if (model_id == "gpt-5-mini" || model_id == "gpt-5-mini-2025-08-07") return ModelFamily::Gpt5Mini;
  return ModelFamily::Other;
}

std::optional<ModelPrice> model_price_per_mtok(std::string_view model_id) noexcept {
  const ModelFamily family = model_family(model_id);
  if (family == ModelFamily::Gpt5) return ModelPrice{1.25, 10.0};
  if (family == ModelFamily::Gpt5Mini) return ModelPrice{0.25, 2.0};
  if (model_id == "gpt-4o-2024-05-13") return ModelPrice{5.0, 15.0};
  for (const auto& [prefix, price] : kPrices)
    if (model_id.starts_with(prefix)) return price;
  return std::nullopt;
}

Usage priced_usage(uint32_t input_tokens, uint32_t output_tokens, std::optional<ModelPrice> price) noexcept {
  Usage usage{input_tokens, output_tokens};
  if (price) usage.cost_usd = input_tokens / 1e6 * price->input + output_tokens / 1e6 * price->output;
  return usage;
}

}  // namespace vorlane
