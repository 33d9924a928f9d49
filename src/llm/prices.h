#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "llm/completion.h"

namespace vorlane {

enum class ModelFamily : uint8_t { Gpt5, Gpt5Mini, Other };

ModelFamily model_family(std::string_view model_id) noexcept;

// In US dollars for a million tokens.
struct ModelPrice {
  double input;
  double output;
};

std::optional<ModelPrice> model_price_per_mtok(std::string_view model_id) noexcept;

// The counts with their cost, if there is a price.
Usage priced_usage(uint32_t input_tokens, uint32_t output_tokens, std::optional<ModelPrice> price) noexcept;

}  // namespace vorlane
