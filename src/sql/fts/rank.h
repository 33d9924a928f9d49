#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "sql/value/value.h"

namespace vorlane {

class TsDocument;
struct TsQuery;

// What the occurrences of one lexeme add to the score of a document: their weights, and a little more for
// each.
double lexeme_score(std::span<const uint16_t> position_words) noexcept;

// How often the lexemes of a TSQUERY occur in a TSVECTOR. The bits of `normalization` choose what divides the
// score.
double ts_rank(const Value& document, const Value& query, int64_t normalization, const CancelFlag* cancel);
// The same for what is spread out already, and divided by nothing. `words` is room to work in.
double ts_rank(const TsDocument& document, const TsQuery& query, std::vector<uint16_t>& words,
               CancelTicker& ticker);

// How close together the lexemes occur: the greatest density of a stretch that has them all, or 0.
double ts_rank_cd(const Value& document, const Value& query, int64_t normalization, const CancelFlag* cancel);

}  // namespace vorlane
