#include "mem/recall/keywords.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <cstdint>
#include <optional>

#include "base/ascii.h"
#include "base/eager.h"
#include "sql/fts/fold.h"
#include "sql/fts/word_break.h"

namespace vorlane {
namespace {

constexpr float kK1 = 1.2F, kK1PlusOne = 2.2F, kB = 0.75F;

// Finds the words of a text among those of the query, its terms.
class Terms {
 public:
  explicit Terms(std::span<const Text> words) : words_(words) {
    for (const Text& word : words) hashes_.set(ascii_hash(word).value_or(0));
  }

  // The position of a word that stands in any letter case.
  std::optional<uint32_t> find(std::string_view word) {
    if (is_surely_none(word)) return std::nullopt;
    lower_case_secret(word, lower_);
    const auto found = std::ranges::lower_bound(words_, view(lower_), {}, &Text::view);
    if (found == words_.end() || *found != view(lower_)) return std::nullopt;
    return static_cast<uint32_t>(found - words_.begin());
  }

 private:
  static constexpr size_t kHashes = unless_eager(4096, 16);

  // Of its lower case. Nothing when it has other letters.
  static std::optional<size_t> ascii_hash(std::string_view word) noexcept {
    uint32_t hash = 0;
    uint8_t bits = 0;
    for (const char letter : word) {
      bits |= static_cast<uint8_t>(letter);
      hash = (hash ^ static_cast<uint8_t>(to_ascii_lower(letter))) * 16'777'619;
    }
    return bits < 0x80 ? std::optional(hash / (UINT32_MAX / kHashes + 1)) : std::nullopt;
  }

  // Most words need not be copied to be told apart.
  bool is_surely_none(std::string_view word) const noexcept {
    const std::optional<size_t> hash = ascii_hash(word);
    return hash && !hashes_[*hash];
  }

  std::span<const Text> words_;
  std::bitset<kHashes> hashes_;  // of the terms
  SecretBytes lower_;
};

// How often a term stands in the text of a candidate: at least once.
struct Occurrence {
  size_t candidate;
  uint32_t term;
  uint32_t count;
};

// All that BM25 asks of the texts.
struct Corpus {
  std::vector<float> lengths;           // in words
  std::vector<Occurrence> occurrences;  // by candidate, then by term
};

Corpus count_terms(std::span<const RecallCandidate> candidates, Terms terms, const CancelFlag* cancel) {
  Corpus corpus;
  CancelTicker ticker(cancel);
  std::vector<uint32_t> found;
  for (size_t candidate = 0; candidate < candidates.size(); ++candidate) {
    size_t length = 0;
    found.clear();
    WordSegments segments(candidates[candidate].text);
    for (std::string_view word; ticker.tick(), !(word = segments.next_word()).empty(); ++length)
      if (const auto term = terms.find(word)) found.push_back(*term);

    corpus.lengths.push_back(static_cast<float>(length));
    std::ranges::sort(found);
    for (size_t i = 0; i < found.size(); ++i) {
      if (i == 0 || found[i] != found[i - 1]) corpus.occurrences.push_back({candidate, found[i], 0});
      ++corpus.occurrences.back().count;
    }
  }
  return corpus;
}

std::vector<float> inverse_document_frequencies(const Corpus& corpus, size_t term_count) {
  std::vector<size_t> holders(term_count);
  for (const Occurrence& occurrence : corpus.occurrences) ++holders[occurrence.term];
  const auto all = static_cast<float>(corpus.lengths.size());
  std::vector<float> weights;
  for (const size_t count : holders) {
    const auto some = static_cast<float>(count);
    weights.push_back(std::log((all - some + 0.5F) / (some + 0.5F) + 1));
  }
  return weights;
}

float average_length(const Corpus& corpus) {
  float total = 0;
  for (const float length : corpus.lengths) total += length;
  return std::max(total / static_cast<float>(corpus.lengths.size()), 1.0F);
}

}  // namespace

std::vector<Text> query_words(std::string_view text) {
  std::vector<Text> words;
  SecretBytes lower;
  WordSegments segments(text);
  for (std::string_view word; !(word = segments.next_word()).empty();) {
    lower_case_secret(word, lower);
    words.push_back(Text::secret(view(lower)));
  }
  std::ranges::sort(words, {}, &Text::view);
  words.erase(std::unique(words.begin(), words.end()), words.end());
  return words;
}

void bm25_score_candidates(std::span<RecallCandidate> candidates, std::span<const Text> words,
                           const CancelFlag* cancel) {
  if (candidates.empty() || words.empty()) return;
  poll_cancel(cancel);
  const Corpus corpus = count_terms(candidates, Terms(words), cancel);
  const std::vector<float> idf = inverse_document_frequencies(corpus, words.size());
  const float average = average_length(corpus);

  for (RecallCandidate& candidate : candidates) candidate.keyword_score = 0;
  for (const auto [candidate, term, count] : corpus.occurrences) {
    const auto times = static_cast<float>(count);
    const float damping = (corpus.lengths[candidate] * kB / average + (1 - kB)) * kK1;
    candidates[candidate].keyword_score += idf[term] * (times * kK1PlusOne) / (damping + times);
  }
}

}  // namespace vorlane
