#include "sql/executor/scan/posted_rows.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "base/eager.h"
#include "base/error.h"
#include "base/large_vector.h"
#include "base/short_bytes.h"
#include "base/sort.h"
#include "sql/encoding/postings.h"
#include "sql/executor/scan/path_rows.h"
#include "sql/executor/scan/range_cursor.h"
#include "sql/fts/fold.h"
#include "sql/fts/match.h"
#include "txn/tree/cursor.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

// Of so many rows that have the words of a phrase, about one has the phrase.
constexpr uint64_t kRowsPerPhrase = 8;

// Words behind the last position that a document can have are in the index with the position 0.
constexpr std::string_view kBehindDocument("\0\0", 2);

// To descend from the root takes about as long as so many steps from one posting to the next.
constexpr int kStepsPerSeek = unless_eager(32, 2);

PositionWords sort_by_position(const PositionWords& words, std::string& room) {
  std::vector<uint16_t> sorted;
  for (size_t i = 0; i < words.size(); ++i) sorted.push_back(words[i]);
  std::ranges::sort(sorted, position_word_less);
  room.clear();
  for (const uint16_t word : sorted) append_le<uint16_t>(room, word);
  return PositionWords(room);
}

// The words of a posting as a TSVECTOR has them. A posting has them in the order of their weights first;
// those that must be sorted are put into `room`.
inline PositionWords document_positions(std::string_view posting, std::string& room) {
  if (posting.starts_with(kBehindDocument)) posting.remove_prefix(kBehindDocument.size());
  const PositionWords words(posting.substr(0, kMaxPositions * sizeof(uint16_t)));
  const bool has_one_weight = words.empty() || weight_of(words[0]) == weight_of(words[words.size() - 1]);
  return has_one_weight ? words : sort_by_position(words, room);
}

// The rows that have a term.
class TermPostings {
 public:
  TermPostings(Txn& txn, PageId root, std::string_view term, ScanDirection direction)
      : cursor_(txn, root),
        prefix_(make_posting_key(term, {})),
        backward_(direction == ScanDirection::Backward) {}

  bool advance_to(std::string_view row) {
    if (!std::exchange(has_begun_, true)) {
      settle(row.empty() ? seek_first() : seek(row));
      return row_key_ == row;
    }
    if (row_key_.empty() || row.empty()) return false;
    int order = order_against(row);
    if (order >= 0) return order == 0;
    for (int steps = 0; order < 0; ++steps) {
      if (!is_posting(steps < kStepsPerSeek ? step() : seek(row))) return end();
      order = order_against(row);
    }
    posting_ = cursor_.value();
    row_key_ = row_here();
    return order == 0;
  }

  void next() { settle(step()); }

  std::string_view row_key() const noexcept { return row_key_; }

  void add_to(TsDocument& document) {
    document.add({prefix_.data(), prefix_.size() - 1}, document_positions(posting_, buffer_));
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

  std::string_view row_here() const noexcept { return cursor_.key().substr(prefix_.size()); }

  // Negative when the row where it stands comes before this one.
  int order_against(std::string_view row) const noexcept {
    return backward_ ? compare_short(row, row_here()) : compare_short(row_here(), row);
  }

  bool end() noexcept {
    row_key_ = {};
    return false;
  }

  // Whether the cursor, if it found an entry, is at a posting of the term.
  bool is_posting(bool found) const noexcept { return found && starts_with_short(cursor_.key(), prefix_); }

  void settle(bool found) {
    if (!is_posting(found)) return void(end());
    posting_ = cursor_.value();
    row_key_ = row_here();
  }

  Cursor cursor_;
  const std::string prefix_;  // of the keys of all its postings
  const bool backward_;
  bool has_begun_ = false;
  std::string_view row_key_;
  std::string_view posting_;
  std::string buffer_;  // a key to seek, or the sorted words
};

// The terms that begin alike lie one behind the other, so their rows must be sorted.
class BeginningPostings {
 public:
  BeginningPostings(Txn& txn, PageId root, std::string_view beginning, ScanDirection direction,
                    bool wants_positions)
      : txn_(txn),
        root_(root),
        beginning_(beginning),
        backward_(direction == ScanDirection::Backward),
        wants_positions_(wants_positions) {}

  bool advance_to(std::string_view row) {
    if (!std::exchange(has_begun_, true)) read();
    const auto rest = std::ranges::subrange(postings_.begin() + at_, postings_.end());
    const auto is_before = [&](const Posting& posting) { return this->is_before(row_of(posting), row); };
    move_to(row.empty() ? at_ : std::ranges::partition_point(rest, is_before) - postings_.begin());
    return row_key_ == row;
  }

  void next() {
    size_t next = at_ + 1;
    while (next < postings_.size() && row_of(postings_[next]) == row_key_) ++next;
    move_to(next);
  }

  std::string_view row_key() const noexcept { return row_key_; }

  void add_to(TsDocument& document) const {
    if (!wants_positions_) return;
    for (size_t i = at_; i < postings_.size() && row_of(postings_[i]) == row_key_; ++i) {
      const Posting& posting = postings_[i];
      const char* const term = bytes_.data() + posting.begin + posting.row_size;
      document.add({term, posting.term_size},
                   PositionWords({term + posting.term_size, posting.positions_size}));
    }
  }

 private:
  // The row's key, the term and its positions lie in `bytes_` one behind the other. The last two are there
  // only if positions are wanted.
  struct Posting {
    uint64_t begin;
    uint32_t row_size;
    uint16_t term_size, positions_size;
  };

  std::string_view row_of(const Posting& posting) const noexcept {
    return {bytes_.data() + posting.begin, posting.row_size};
  }
  void append(std::string_view bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }

  // No text has words with that apostrophe any more, but an older version may have left them in the index.
  void read() {
    RangeCursor entries(txn_, root_, {KeyRange::starting_with(beginning_)});
    for (std::string room; entries.next();) {
      const std::string_view key = entries.key(), value = entries.value();
      const size_t end = key.find(kPostingSeparator);
      const std::string_view term = key.substr(0, end);
      if (term.find(kTypographicApostrophe) != std::string_view::npos) continue;
      const std::string_view row = key.substr(end + 1);
      Posting& posting = postings_.emplace_back(Posting{bytes_.size(), static_cast<uint32_t>(row.size())});
      append(row);
      if (!wants_positions_) continue;
      const std::string_view positions = document_positions(value, room).bytes();
      posting.term_size = static_cast<uint16_t>(term.size());
      posting.positions_size = static_cast<uint16_t>(positions.size());
      append(term);
      append(positions);
    }
    const auto comes_first = [this](const Posting& a, const Posting& b) {
      return is_before(row_of(a), row_of(b));
    };
    stable_sort(postings_, comes_first, txn_.limits.cancel.get());
  }

  bool is_before(std::string_view a, std::string_view b) const noexcept {
    return backward_ ? compare_short(b, a) < 0 : compare_short(a, b) < 0;
  }

  void move_to(size_t posting) {
    at_ = posting;
    row_key_ = at_ < postings_.size() ? row_of(postings_[at_]) : std::string_view();
  }

  Txn& txn_;
  const PageId root_;
  const std::string beginning_;
  const bool backward_, wants_positions_;
  bool has_begun_ = false;
  LargeVector<Posting> postings_;  // in the order of their rows
  LargeVector<char> bytes_;
  size_t at_ = 0;
  std::string_view row_key_;
};

bool is_any_term(const TsQuery& query) {
  if (query.kind == TsQuery::Or) return std::ranges::all_of(query.operands, is_any_term);
  return query.kind == TsQuery::Lexeme && query.weights == 0;
}

// Whether a row matches as soon as it has a term of every group.
bool is_said_by_groups(const TsQuery& query) {
  if (query.kind == TsQuery::And) return std::ranges::all_of(query.operands, is_said_by_groups);
  return is_any_term(query);
}

// Where the postings of a lexeme lie for the rows in the ranges. Those of a beginning lie everywhere.
std::vector<KeyRange> find_postings(const TsQuery& lexeme, std::span<const KeyRange> ranges) {
  if (lexeme.prefix) return {KeyRange::starting_with(lexeme.text)};
  const KeyRange all = KeyRange::starting_with(make_posting_key(lexeme.text, {}));
  std::vector<KeyRange> found;
  for (const KeyRange& range : ranges)
    found.push_back({all.begin + range.begin, range.end.empty() ? all.end : all.begin + range.end});
  return found;
}

uint64_t estimate_postings(Txn& txn, const TreeInfo& index, const TsQuery& lexeme,
                           std::span<const KeyRange> ranges) {
  return estimate_entries(txn, index, find_postings(lexeme, ranges));
}

bool is_same_term(const TsQuery& a, const TsQuery& b) { return a.text == b.text && a.prefix == b.prefix; }

}  // namespace

// Goes through the rows that have a lexeme of the query, or one that begins like it, in the order of their
// keys or against it.
class PostingCursor {
 public:
  // Positions are wanted by whoever asks for a document.
  PostingCursor(Txn& txn, PageId root, const TsQuery& lexeme, ScanDirection direction, bool wants_positions)
      : term_(txn, root, lexeme.text, direction) {
    if (lexeme.prefix)
      beginning_ = std::make_unique<BeginningPostings>(txn, root, lexeme.text, direction, wants_positions);
  }

  // Moves to this row or to the first one behind it, if it is not there yet. True when it is at this one. An
  // empty key is before all rows.
  bool advance_to(std::string_view row) {
    return beginning_ == nullptr ? term_.advance_to(row) : beginning_->advance_to(row);
  }
  // Moves to the next row from the one at which it is.
  void next() { beginning_ == nullptr ? term_.next() : beginning_->next(); }

  // Empty when there is none left. Good until the next move.
  std::string_view row_key() const noexcept {
    return beginning_ == nullptr ? term_.row_key() : beginning_->row_key();
  }

  // Appends what the row's TSVECTOR has of the lexeme. Good until the next move.
  void add_to(TsDocument& document) {
    beginning_ == nullptr ? term_.add_to(document) : beginning_->add_to(document);
  }

 private:
  TermPostings term_;
  std::unique_ptr<BeginningPostings> beginning_;  // null for a whole lexeme
};

PostedRows::PostedRows(Txn& txn, const TreeInfo& index, TsQuery query, std::vector<KeyRange> ranges,
                       ScanDirection direction, Documents documents)
    : query_(std::move(query)),
      is_backward_(direction == ScanDirection::Backward),
      tests_document_(!is_said_by_groups(query_)),
      keeps_positions_(tests_document_ || documents == Documents::Wanted),
      ranges_(std::move(ranges)),
      ticker_(txn.limits.cancel.get()) {
  if (is_backward_) std::ranges::reverse(ranges_);
  open_terms(txn, index, query_, direction);
  std::ranges::sort(terms_, {}, [](const Term& term) -> const std::string& { return term.lexeme->text; });
  groups_ = find_groups(query_);
  VORLANE_CHECK(!groups_.empty(), "a search that needs no term");
  if (groups_.front().size() == 1) leader_ = groups_.front().front();
  for (Term& term : terms_) {
    term.is_in_each_row = std::ranges::count(groups_, Group{term.postings.get()}) > 0;
    has_beginnings_ |= term.lexeme->prefix;
  }
}

PostedRows::~PostedRows() = default;

void PostedRows::open_terms(Txn& txn, const TreeInfo& index, const TsQuery& query, ScanDirection direction) {
  for (const TsQuery& operand : query.operands) open_terms(txn, index, operand, direction);
  const auto is_this = [&](const Term& term) { return is_same_term(*term.lexeme, query); };
  if (query.kind != TsQuery::Lexeme || std::ranges::any_of(terms_, is_this)) return;
  terms_.push_back(
      {&query, std::make_unique<PostingCursor>(txn, index.root, query, direction, keeps_positions_)});
}

// An OR makes one group: a row has some term of it, whichever side is true.
std::vector<PostedRows::Group> PostedRows::find_groups(const TsQuery& query) const {
  if (query.kind == TsQuery::Not) return {};
  if (query.kind == TsQuery::Lexeme) {
    const auto is_this = [&](const Term& term) { return is_same_term(*term.lexeme, query); };
    return {{std::ranges::find_if(terms_, is_this)->postings.get()}};
  }
  std::vector<Group> left = find_groups(query.operands[0]), right = find_groups(query.operands[1]);
  if (query.kind != TsQuery::Or) {
    std::ranges::move(right, std::back_inserter(left));
    return left;
  }
  if (left.empty() || right.empty()) return {};
  std::ranges::copy(right.front(), std::back_inserter(left.front()));
  left.resize(1);
  return left;
}

bool PostedRows::next() {
  if (is_at_end_) return false;
  do {
    row_key_ = find_common_row(next_of_first_group());
    is_at_end_ = row_key_.empty();
  } while (!is_at_end_ && tests_document_ && !tsquery_matches(document(), query_, ticker_));
  return !is_at_end_;
}

const TsDocument& PostedRows::document() {
  document_.clear();
  for (const Term& term : terms_)
    if (term.is_in_each_row || term.postings->advance_to(row_key_)) term.postings->add_to(document_);
  if (has_beginnings_) document_.sort();
  return document_;
}

std::string_view PostedRows::next_of_first_group() {
  if (row_key_.empty()) {
    if (ranges_.empty()) return {};
    enter_range(groups_.front());
  } else if (leader_ != nullptr) {
    leader_->next();
    const std::string_view row = leader_->row_key();
    return row.empty() || is_in_range(row) ? row : first_row(groups_.front());
  } else {
    last_row_ = row_key_;
    for (PostingCursor* const term : groups_.front())
      if (term->row_key() == last_row_) term->next();
  }
  return first_row(groups_.front());
}

// The first row from this one of the first group on that is in all groups. They take turns, and one that
// overshoots names the next row to try.
std::string_view PostedRows::find_common_row(std::string_view row) {
  for (size_t agreeing = 1, turn = 0; !row.empty() && agreeing < groups_.size(); ++agreeing) {
    ticker_.tick();
    if (++turn == groups_.size()) turn = 0;
    bool is_at_row = false;
    for (PostingCursor* const term : groups_[turn]) is_at_row |= term->advance_to(row);
    if (is_at_row) continue;
    row = first_row(groups_[turn]);
    agreeing = 0;
  }
  return row;
}

// The first row of a group that lies in a range. Moves the group there.
std::string_view PostedRows::first_row(const Group& group) {
  for (;;) {
    const std::string_view row = nearest_row(group);
    if (row.empty() || is_in_range(row)) return row;
    if (range_ == ranges_.size()) return {};
    enter_range(group);
  }
}

// Gives up the ranges that lie before the row.
bool PostedRows::is_in_range(std::string_view row) noexcept {
  for (; range_ < ranges_.size(); ++range_) {
    const KeyRange& range = ranges_[range_];
    if (is_backward_ ? row >= range.begin : range.reaches(row))
      return is_backward_ ? range.reaches(row) : row >= range.begin;
  }
  return false;
}

void PostedRows::enter_range(const Group& group) {
  const KeyRange& range = ranges_[range_];
  for (PostingCursor* const term : group) {
    const bool is_there = term->advance_to(is_backward_ ? range.end : range.begin);
    if (is_there && is_backward_ && !range.end.empty()) term->next();
  }
}

std::string_view PostedRows::nearest_row(const Group& group) const {
  std::string_view first = group.front()->row_key();
  for (const PostingCursor* const term : std::span(group).subspan(1)) {
    const std::string_view row = term->row_key();
    if (row.empty()) continue;
    const int order = first.empty() ? 0 : compare_short(row, first);
    if (first.empty() || (is_backward_ ? order > 0 : order < 0)) first = row;
  }
  return first;
}

uint64_t count_sorted_postings(Txn& txn, const TreeInfo& index, const TsQuery& query) {
  if (query.prefix) return estimate_postings(txn, index, query, {});
  uint64_t count = 0;
  for (const TsQuery& operand : query.operands) count += count_sorted_postings(txn, index, operand);
  return count;
}

uint64_t estimate_posted_rows(Txn& txn, const TreeInfo& index, const TsQuery& query,
                              std::span<const KeyRange> ranges) {
  const auto estimate = [&](const TsQuery& operand) {
    return estimate_posted_rows(txn, index, operand, ranges);
  };
  switch (query.kind) {
    case TsQuery::Lexeme:
      return estimate_postings(txn, index, query, ranges);
    case TsQuery::Not:
      break;
    case TsQuery::Or:
      return estimate(query.operands[0]) + estimate(query.operands[1]);
    case TsQuery::And:
      return std::min(estimate(query.operands[0]), estimate(query.operands[1]));
    case TsQuery::Phrase:  // most texts have its words elsewhere
      return std::min(estimate(query.operands[0]), estimate(query.operands[1])) / kRowsPerPhrase;
  }
  return index.entries;
}

PostedTerms::PostedTerms(Txn& txn, const TreeInfo& index, TsQuery query)
    : txn_(txn), root_(index.root), query_(std::move(query)), ticker_(txn.limits.cancel.get()) {
  if (is_said_by_groups(query_)) return;
  const auto add_lexemes = [&](const auto& self, const TsQuery& part) -> void {
    if (part.kind == TsQuery::Lexeme) lexemes_.push_back(&part);
    for (const TsQuery& operand : part.operands) self(self, operand);
  };
  add_lexemes(add_lexemes, query_);
  std::ranges::sort(lexemes_, {}, &TsQuery::text);
}

bool PostedTerms::satisfy(std::string_view row_key) {
  ticker_.tick();
  return lexemes_.empty() ? satisfy(query_, row_key) : document_satisfies(row_key);
}

bool PostedTerms::satisfy(const TsQuery& query, std::string_view row_key) {
  const auto is_true = [&](const TsQuery& operand) { return satisfy(operand, row_key); };
  if (query.kind == TsQuery::And) return std::ranges::all_of(query.operands, is_true);
  if (query.kind == TsQuery::Or) return std::ranges::any_of(query.operands, is_true);
  return find_posting(query, row_key).has_value();
}

bool PostedTerms::document_satisfies(std::string_view row_key) {
  TsDocument document;
  std::vector<std::string> values(lexemes_.size()), rooms(lexemes_.size());
  for (size_t i = 0; i < lexemes_.size(); ++i)
    if (const auto posting = find_posting(*lexemes_[i], row_key))
      document.add(lexemes_[i]->text,
                   document_positions(read_stored_row(txn_, *posting, nullptr, values[i]), rooms[i]));
  return tsquery_matches(document, query_, ticker_);
}

std::optional<LeafCell> PostedTerms::find_posting(const TsQuery& lexeme, std::string_view row_key) {
  txn_.check();
  key_ = make_posting_key(lexeme.text, row_key);
  return find_cell(txn_, root_, key_);
}

}  // namespace vorlane
