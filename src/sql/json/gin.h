#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "json/value.h"

namespace vorlane {

// The terms under which a document stands in an inverted index, in no order and with repetitions. They are
// stored, as is their hash: both must stay as they are.

// For questions about keys as well as containment. Every member gives its key, every scalar member its key
// and value, every scalar element its value; each kind of term begins with a byte of its own.
inline constexpr char kGinKeyTerm = 1;  // begins the terms that are a key and nothing else
void gin_terms_ops(const JsonValue& document, std::vector<std::string>& terms,
                   const CancelFlag* cancel = nullptr);

// For containment only: four bytes for each scalar, from the keys that lead to it and its value.
void gin_terms_path_ops(const JsonValue& document, std::vector<std::string>& terms,
                        const CancelFlag* cancel = nullptr);

uint64_t gin_hash_bytes(std::string_view bytes) noexcept;

}  // namespace vorlane
