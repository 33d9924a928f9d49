#include "mem/tables/stored_row.h"

#include <cmath>

#include "base/float_digits.h"
#include "json/read.h"
#include "mem/error.h"

namespace vorlane {
namespace {

// A number that is too large for a float has no fraction.
std::string huge_number_text(double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  const FloatDigits digits(value);
  return fmt::format("{}{:0<{}}", digits.negative() ? "-" : "", digits.digits(), digits.point());
}

std::optional<int64_t> micros_of(const Value& value) {
  if (value.tag() == ValueTag::Timestamp) return value.as_timestamp();
  if (value.tag() == ValueTag::Integer) return value.as_integer();
  return std::nullopt;
}

}  // namespace

int64_t expect_integer_value(const Value& value) {
  if (value.tag() != ValueTag::Integer) throw invalid("expected integer, got {}", value.debug_text());
  return value.as_integer();
}

const Text& expect_text_value(const Value& value) {
  if (value.tag() != ValueTag::Text) throw invalid("expected text, got {}", value.debug_text());
  return value.as_text();
}

std::string_view expect_blob_value(const Value& value) {
  if (value.tag() != ValueTag::Blob) throw invalid("expected blob, got {}", value.debug_text());
  return value.as_bytes();
}

bool decode_stored_bool(const Value& value, std::string_view label) {
  if (value.tag() != ValueTag::Integer || (value.as_integer() != 0 && value.as_integer() != 1))
    throw invalid("stored {} must be INTEGER 0 or 1, got {}", label, value.debug_text());
  return value.as_integer() == 1;
}

JsonValue decode_stored_payload(const Value& value) {
  if (value.is_null()) return {};
  if (value.tag() != ValueTag::Text)
    throw invalid("stored payload has unexpected type: {}", value.debug_text());
  auto payload = read_json(value.as_text().view());
  if (!payload) throw invalid("stored payload is invalid JSON: {}", payload.failure().message());
  return *std::move(payload);
}

Text decode_stored_text(const Value& value) {
  if (value.is_null()) return {};
  if (value.tag() != ValueTag::Text) throw invalid("stored text has unexpected type: {}", value.debug_text());
  return value.as_text();
}

float decode_stored_f32(const Value& value) {
  if (value.is_null()) return 0;
  if (value.tag() == ValueTag::Integer) return static_cast<float>(value.as_integer());
  if (value.tag() != ValueTag::Real)
    throw invalid("stored number has unexpected type: {}", value.debug_text());
  const auto narrow = static_cast<float>(value.as_real());
  if (!std::isfinite(narrow))
    throw invalid("stored number is outside the finite f32 range: {}", huge_number_text(value.as_real()));
  return narrow;
}

int64_t decode_stored_timestamp(const Value& value) {
  const std::optional<int64_t> micros = micros_of(value);
  if (!micros && !value.is_null())
    throw invalid("stored timestamp has unexpected type: {}", value.debug_text());
  return micros.value_or(0);
}

std::optional<int64_t> decode_stored_opt_timestamp(const Value& value) {
  const std::optional<int64_t> micros = micros_of(value);
  if (!micros && !value.is_null())
    throw invalid("expected nullable stored timestamp, got {}", value.debug_text());
  return micros;
}

KeyRef decode_atom_key_ref(int64_t atom_id, const Value& key_slot, const Value& key_gen) {
  const int64_t slot = expect_integer_value(key_slot);
  if (!std::in_range<uint32_t>(slot)) throw invalid("atom {} key_slot is out of range", atom_id);
  if (atom_id < 0) throw invalid("atom id {} is out of range", atom_id);
  const int64_t generation = expect_integer_value(key_gen);
  if (generation < 0) throw invalid("atom {} key generation is out of range", atom_id);
  return {atom_id, static_cast<uint32_t>(slot), static_cast<uint64_t>(generation)};
}

}  // namespace vorlane
