#include "sql/executor/scan/posting_cursor.h"

#include <algorithm>

#include "base/short_bytes.h"
#include "sql/encoding/postings.h"
#include "sql/fts/match.h"
#include "txn/tree/cursor.h"

namespace vorlane {
namespace {

// Words behind the last position that a document can have are in the index, with the position 0, but no
// search finds them.
constexpr std::string_view kBehindDocument("\0\0", 2);

// To descend from the root takes about as long as so many steps from one posting to the next.
constexpr int kStepsPerSeek = 32;

}  // namespace

// A position among the postings of one term. Once it has come to their end, it must not move again.
class PostingCursor {
 public:
  PostingCursor(Txn& txn, PageId root, std::string_view term, ScanDirection direction)
      : cursor_(txn, root),
        prefix_(make_posting_key(term, {})),
        backward_(direction == ScanDirection::Backward) {}

  bool next() { return settle(has_begun_ ? step() : seek_first()); }

  enum class Stop : uint8_t { AtRow, BehindRow, AtEnd };

  // Moves on to this row, or to the first one behind it. Stays if it is there already.
  Stop advance_to(std::string_view row) {
    if (!has_begun_ && !settle(seek(row))) return Stop::AtEnd;
    int order = compare_short(row_key(), row);
    if (!is_before(order)) return order == 0 ? Stop::AtRow : Stop::BehindRow;
    for (int steps = 0; is_before(order); ++steps) {
      if (!is_posting(steps < kStepsPerSeek ? step() : seek(row))) return Stop::AtEnd;
      order = compare_short(row_key(), row);
    }
    if (counts()) return order == 0 ? Stop::AtRow : Stop::BehindRow;
    return next() ? Stop::BehindRow : Stop::AtEnd;
  }

  std::string_view row_key() const noexcept { return cursor_.key().substr(prefix_.size()); }

  // The term as the row's TSVECTOR has it.
  DocEntry entry() {
    std::string_view words = words_;
    if (words.starts_with(kBehindDocument)) words.remove_prefix(kBehindDocument.size());
    words = words.substr(0, kMaxPositions * sizeof(uint16_t));
    const PositionWords stored(words);
    const bool has_one_weight =
        stored.empty() || weight_of(stored[0]) == weight_of(stored[stored.size() - 1]);
    return {{prefix_.data(), prefix_.size() - 1}, has_one_weight ? stored : sort_by_position(stored)};
  }

 private:
  bool step() { return backward_ ? cursor_.previous() : cursor_.next(); }

  bool seek_first() {
    if (!backward_) return cursor_.seek(prefix_);
    buffer_ = prefix_;
    ++buffer_.back();
    return cursor_.seek_before(buffer_);
  }

  bool seek(std::string_view row) {
    buffer_.assign(prefix_).append(row);
    return backward_ ? cursor_.seek_before(buffer_ += '\0') : cursor_.seek(buffer_);
  }

  bool is_before(int order) const noexcept { return backward_ ? order > 0 : order < 0; }

  // Whether the cursor, if it found an entry, is at a posting of the term.
  bool is_posting(bool found) const noexcept { return found && starts_with_short(cursor_.key(), prefix_); }

  bool counts() {
    words_ = cursor_.value();
    // The first test nearly always decides; whether there is just one word, no processor can foresee.
    return !words_.starts_with(kBehindDocument) || words_.size() > kBehindDocument.size();
  }

  // Goes on to a posting that counts, unless it is at one. False when there is none.
  bool settle(bool found) {
    has_begun_ = true;
    for (; is_posting(found); found = step())
      if (counts()) return true;
    return false;
  }

  // A posting has its words in the order of their weights first.
  PositionWords sort_by_position(PositionWords words) {
    sorted_.clear();
    for (size_t i = 0; i < words.size(); ++i) sorted_.push_back(words[i]);
    std::ranges::sort(sorted_, position_word_less);
    buffer_.clear();
    for (const uint16_t word : sorted_) append_le<uint16_t>(buffer_, word);
    return PositionWords(buffer_);
  }

  Cursor cursor_;
  const std::string prefix_;  // of the keys of all its postings
  const bool backward_;
  bool has_begun_ = false;
  std::string_view words_;  // what the posting holds
  std::string buffer_;      // a key to seek, or the sorted words
  std::vector<uint16_t> sorted_;
};

CommonPostings::CommonPostings(Txn& txn, PageId index_root, const AccessPath& path, ScanDirection direction)
    : ticker_(txn.limits.cancel.get()) {
  for (const std::string& term : path.terms)
    cursors_.push_back(std::make_unique<PostingCursor>(txn, index_root, term, direction));
  if (!path.positional_query.is_null()) positional_query_ = TsQuery::decode(path.positional_query.as_bytes());
}

CommonPostings::~CommonPostings() = default;

bool CommonPostings::next() {
  while (!is_at_end_ && next_with_all_terms())
    if (!positional_query_ || tsquery_matches(document(), *positional_query_, ticker_)) return true;
  is_at_end_ = true;
  return false;
}

// The cursors take turns. One that overshoots names the next row to try.
bool CommonPostings::next_with_all_terms() {
  if (!cursors_.front()->next()) return false;
  row_key_ = cursors_.front()->row_key();
  for (size_t agreeing = 1, turn = 0; agreeing < cursors_.size(); ++agreeing) {
    ticker_.tick();
    if (++turn == cursors_.size()) turn = 0;
    PostingCursor& cursor = *cursors_[turn];
    const PostingCursor::Stop stop = cursor.advance_to(row_key_);
    if (stop == PostingCursor::Stop::AtEnd) return false;
    if (stop == PostingCursor::Stop::AtRow) continue;
    row_key_ = cursor.row_key();
    agreeing = 0;
  }
  return true;
}

const TsDocument& CommonPostings::document() {
  document_.clear();
  for (const auto& cursor : cursors_) document_.add(cursor->entry());
  return document_;
}

}  // namespace vorlane
