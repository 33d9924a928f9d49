#include "sql/fts/rank.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/scratch.h"
#include "base/sort.h"
#include "sql/fts/document.h"
#include "sql/fts/match.h"
#include "sql/fts/tsvector.h"

namespace vorlane {
namespace {

constexpr double kWeights[] = {0.1, 0.2, 0.4, 1.0};  // of D, C, B and A

// What divides a score, one bit each.
enum Normalization : int64_t {
  kLogPositions = 1,
  kPositions = 2,
  kLexemes = 8,
  kLogLexemes = 16,
  kBelowOne = 32,
};

// One occurrence of one lexeme of the query.
struct CoverItem {
  uint32_t term;
  uint16_t word;
};

// Scores one document after another, in buffers that it keeps.
class Ranker {
 public:
  double frequency_score(const Value& document, const Value& query, CancelTicker& ticker) {
    return ts_rank(document_, read(document, query, ticker), words_, ticker);
  }

  double cover_score(const Value& document, const Value& query, CancelTicker& ticker) {
    items_.clear();
    counts_.clear();
    if (!collect_items(read(document, query, ticker), ticker)) return 0;
    const auto by_position = [](const CoverItem& a, const CoverItem& b) {
      return position_of(a.word) < position_of(b.word);
    };
    stable_sort(items_, by_position, ticker.flag());
    return best_density(ticker);
  }

  // Of the document whose score it is.
  double normalize(double score, int64_t normalization, CancelTicker& ticker) const {
    const auto lexemes = static_cast<double>(document_.entries().size());
    double positions = 0;
    for (const DocEntry& entry : document_.entries()) {
      ticker.tick();
      positions += static_cast<double>(entry.positions.size());
    }
    if ((normalization & kLogPositions) != 0 && positions > 1) score /= std::log(positions) + 1;
    if ((normalization & kPositions) != 0 && positions > 0) score /= positions;
    if ((normalization & kLexemes) != 0 && lexemes > 0) score /= lexemes;
    if ((normalization & kLogLexemes) != 0 && lexemes > 1) score /= std::log(lexemes) + 1;
    if ((normalization & kBelowOne) != 0) score /= 1 + score;
    return score;
  }

 private:
  const TsQuery& read(const Value& document, const Value& query, CancelTicker& ticker) {
    ticker.poll();
    document_.read(document.as_bytes(), ticker);
    return query_.decode(query);
  }

  // False when a lexeme does not occur. What stands under a Not is left out.
  bool collect_items(const TsQuery& query, CancelTicker& ticker) {
    if (query.kind == TsQuery::Not) return true;
    for (const TsQuery& operand : query.operands)
      if (!collect_items(operand, ticker)) return false;
    if (query.kind != TsQuery::Lexeme) return true;

    words_.clear();
    document_.append_positions(query, words_, ticker);
    const auto term = static_cast<uint32_t>(counts_.size());
    for (const uint16_t word : words_) items_.push_back({term, word});
    counts_.push_back(0);
    return !words_.empty();
  }

  // Moves a window over the items: it grows until it has every term, then shrinks until it lacks one.
  double best_density(CancelTicker& ticker) {
    double best = 0;
    size_t terms = 0;  // that the window has
    size_t first = 0;
    for (size_t last = 0; last < items_.size(); ++last) {
      terms += static_cast<size_t>(counts_[items_[last].term]++ == 0);
      while (terms == counts_.size()) {
        best = std::max(best, density(first, last, ticker));
        terms -= static_cast<size_t>(--counts_[items_[first++].term] == 0);
      }
    }
    return best;
  }

  double density(size_t first, size_t last, CancelTicker& ticker) const {
    double weights = 0;
    for (size_t i = first; i <= last; ++i) {
      ticker.tick();
      weights += kWeights[weight_of(items_[i].word)];
    }
    return weights / (position_of(items_[last].word) - position_of(items_[first].word) + 1);
  }

  LastTsQuery query_;
  TsDocument document_;
  std::vector<uint16_t> words_;
  std::vector<CoverItem> items_;
  std::vector<uint32_t> counts_;  // how often the window has each term
};

}  // namespace

double lexeme_score(std::span<const uint16_t> position_words) noexcept {
  double weights = 0;
  for (const uint16_t word : position_words) weights += kWeights[weight_of(word)];
  return weights * (std::log1p(static_cast<double>(position_words.size())) + 1);
}

double ts_rank(const Value& document, const Value& query, int64_t normalization, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  Scratch<Ranker> ranker;
  const double score = ranker->frequency_score(document, query, ticker);
  return ranker->normalize(score, normalization, ticker);
}

double ts_rank(const TsDocument& document, const TsQuery& query, std::vector<uint16_t>& words,
               CancelTicker& ticker) {
  double score = 0;
  for_each_wanted_lexeme(query, [&](const TsQuery& lexeme) {
    words.clear();
    document.append_positions(lexeme, words, ticker);
    score += lexeme_score(words);
  });
  return score;
}

double ts_rank_cd(const Value& document, const Value& query, int64_t normalization,
                  const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  Scratch<Ranker> ranker;
  const double score = ranker->cover_score(document, query, ticker);
  return ranker->normalize(score, normalization, ticker);
}

}  // namespace vorlane
