#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "mem/search/candidate.h"

namespace vorlane {

// The words of a text in lower case, each once, in the order of their bytes. They are wiped at their end.
std::vector<Text> query_words(std::string_view text);

// Sets the keyword scores: Okapi BM25 for these query words, with the candidates as the whole corpus.
void bm25_score_candidates(std::span<RecallCandidate> candidates, std::span<const Text> words,
                           const CancelFlag* cancel);

}  // namespace vorlane
