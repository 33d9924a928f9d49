#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "core/slot_file.h"
#include "json/value.h"
#include "sql/value/value.h"

namespace vorlane {

// Anybody may write to the tables of the memory engine with SQL, so each column is read strictly: what is not
// of its type is `Invalid`.

int64_t expect_integer_value(const Value& value);
const Text& expect_text_value(const Value& value);
std::string_view expect_blob_value(const Value& value);
bool decode_stored_bool(const Value& value, std::string_view label);  // the INTEGER 0 or 1

// These take NULL for JSON's null, the empty text, 0, 0 and nothing.
JsonValue decode_stored_payload(const Value& value);  // of CAST(payload AS TEXT)
Text decode_stored_text(const Value& value);
float decode_stored_f32(const Value& value);
int64_t decode_stored_timestamp(const Value& value);
std::optional<int64_t> decode_stored_opt_timestamp(const Value& value);

KeyRef decode_atom_key_ref(int64_t atom_id, const Value& key_slot, const Value& key_gen);

}  // namespace vorlane
