#pragma once

#include <string_view>

#include "sql/parser/parser.h"
#include "sql/value/collation.h"
#include "sql/value/data_type.h"

namespace vorlane {

// The type of a column, of a CAST or of a typed text, with its modifiers.
DataType parse_type(Parser& parser);

// Whether a word begins a type, be it one that the engine lacks. VECTOR is no such word: it counts only
// together with its dimension.
bool is_type_name(std::string_view word) noexcept;

// The name behind COLLATE.
Collation parse_collation(Parser& parser);

}  // namespace vorlane
