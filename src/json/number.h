#pragma once

#include <optional>
#include <string>

#include "json/value.h"

namespace vorlane {

// The shortest text that reads back as the same float, as in 12.5, 100.0, 1e-6 and -0.0. The value must be
// finite.
std::string json_float_text(double value);

// The number for a float; nothing for NaN and the infinities.
std::optional<JsonValue> json_number_from_f64(double value);

// The same with the digits that a 32-bit float needs: 0.7, not 0.699999988079071.
std::optional<JsonValue> json_number_from_f32(float value);

// The same as members of a document: null for what is absent or not finite.
JsonValue f64_to_json(std::optional<double> value);
JsonValue f32_to_json(std::optional<float> value);

}  // namespace vorlane
