#pragma once

#include <cstdint>
#include <span>

#include "base/cancel.h"
#include "sql/value/value.h"

namespace vorlane {

// What the occurrences of one lexeme add to the score of a document: their weights, and a little more for
// each.
double lexeme_score(std::span<const uint16_t> position_words) noexcept;

// How often the lexemes of a TSQUERY occur in a TSVECTOR. The bits of `normalization` choose what divides the
// score.
double ts_rank(const Value& document, const Value& query, int64_t normalization, const CancelFlag* cancel);

// How close together the lexemes occur: the greatest density of a stretch that has them all, or 0.
double ts_rank_cd(const Value& document, const Value& query, int64_t normalization, const CancelFlag* cancel);

}  // namespace vorlane
