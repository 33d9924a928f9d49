#include "sql/executor/sort/sort_columns.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numeric>
#include <utility>

#include "base/eager.h"
#include "base/growing_memory.h"
#include "base/sort.h"
#include "base/text_rank.h"
#include "base/worker_pool.h"
#include "sql/eval/shortcuts.h"
#include "sql/value/column_buffer.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// A rank is a number that sorts as a value does among those of its type.

inline uint64_t rank_of(int64_t number) noexcept {
  return static_cast<uint64_t>(number) ^ uint64_t { 1 } << 63;
}

inline uint64_t rank_of(double real) noexcept {
  if (std::isnan(real)) return std::signbit(real) ? 0 : UINT64_MAX;
  const auto bits = std::bit_cast<int64_t>(real + 0.0);  // the sum has only one zero
  return bits < 0 ? ~static_cast<uint64_t>(bits) : rank_of(bits);
}

// Of the first seven bytes and of whether more follow: only then can texts of the same rank differ.
constexpr uint64_t kMoreFollows = 8;  // the bit that says so
inline uint64_t rank_of(std::string_view text) noexcept {
  return (text_rank(text) & ~uint64_t{0xff}) | std::min<uint64_t>(text.size(), kMoreFollows);
}

// Of two values that are not NULL.
std::weak_ordering compare_places(Collation collation, const Column& a, size_t row_a, const Column& b,
                                  size_t row_b) noexcept {
  if (a.form == Column::Values && b.form == Column::Values)
    return compare_values_collated(collation, a.values()[row_a], b.values()[row_b]);
  if (a.type != b.type) return compare_values_collated(collation, a.at(row_a), b.at(row_b));
  if (a.form == Column::Numbers) return a.numbers()[row_a] <=> b.numbers()[row_b];
  if (a.form == Column::Reals) return rank_of(a.reals()[row_a]) <=> rank_of(b.reals()[row_b]);
  return compare_text_collated(collation, a.texts()[row_a], b.texts()[row_b]);
}

// The key over copies of its texts, in `folded`, whose bytes sort as they do under its collation.
SortColumn without_collation(SortColumn column, size_t rows, ColumnBuffer& folded, const CancelFlag* cancel) {
  if (column.values.form != Column::Texts || column.key.collation == Collation::Binary) return column;
  CancelTicker ticker(cancel);
  for (size_t row = 0; row < rows; ++row) {
    ticker.tick();
    folded.push_back(normalize_for_collation(column.key.collation, column.values.at(row)));
  }
  column.values = folded.view();
  column.key.collation = Collation::Binary;
  return column;
}

bool is_in_order(std::span<const SortColumn> keys, size_t rows, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  for (size_t row = 1; row < rows; ++row) {
    ticker.tick();
    if (compare_rows(keys, row - 1, keys, row) > 0) return false;
  }
  return true;
}

// The number of a row in as few bits as that takes, and above it the leading bits of its rank. As numbers,
// entries sort by these and keep the order of their rows.
using Entry = uint64_t;

// Neighbouring entries that nothing has told apart yet. They are in the order of their rows.
struct Run {
  size_t begin = 0;
  size_t end = 0;
  std::span<const SortColumn> keys;  // that are left to do so
  int depth = 0;                     // how many runs it lies in

  size_t size() const noexcept { return end - begin; }
  Run part(size_t from, size_t to) const noexcept { return {from, to, keys, depth + 1}; }
  Run by_next_key() const noexcept { return {begin, end, keys.subspan(1), depth}; }
};

// What some ranks have in common.
struct RankRange {
  uint64_t least = UINT64_MAX;
  uint64_t greatest = 0;
  uint64_t in_all = UINT64_MAX;  // bits
  uint64_t in_any = 0;

  void add(const RankRange& other) noexcept {
    least = std::min(least, other.least);
    greatest = std::max(greatest, other.greatest);
    in_all &= other.in_all;
    in_any |= other.in_any;
  }
  void add(uint64_t rank) noexcept { add({rank, rank, rank, rank}); }
};

// Makes ranks of texts shorter and keeps their order: each byte loses the leading bits that are the same in
// all of them. The names from "name 100000" to "name 999999" differ in six digits, and these in four bits
// each.
class RankPacking {
 public:
  explicit RankPacking(const RankRange& ranks) noexcept {
    for (int byte = 0, packed_bits = 0; byte < 8; ++byte) {
      const int bits = std::bit_width((ranks.in_all ^ ranks.in_any) >> 8 * byte & 0xff);
      parts_[byte] = {((uint64_t{1} << bits) - 1) << 8 * byte, 8 * byte - packed_bits};
      packed_bits += bits;
    }
  }

  uint64_t operator()(uint64_t rank) const noexcept {
    uint64_t packed = 0;
    for (const Part& part : parts_) packed |= (rank & part.mask) >> part.shift;
    return packed;
  }

 private:
  struct Part {
    uint64_t mask;
    int shift;
  };
  std::array<Part, 8> parts_;
};

// Sorts rows without comparing values: by the bits in which the ranks of the first key begin to differ, and
// each run of rows that these hold equal in the same way, by further bits and then by further keys. Threads
// share the pieces of a long run, and take short ones whole. Columns of Texts are sorted by their bytes.
class RankSort {
 public:
  RankSort(size_t rows, size_t limit, const CancelFlag* cancel)
      : rows_(rows),
        row_bits_(std::bit_width(rows)),
        limit_(limit),
        cancel_(cancel),
        memory_(rows * sizeof(Entry)),
        spare_memory_(rows * sizeof(Entry)),
        entries_(static_cast<Entry*>(memory_.data())),
        spare_(static_cast<Entry*>(spare_memory_.data())) {}

  LargeVector<uint32_t> order_by(std::span<const SortColumn> keys) && {
    const Run all{0, rows_, keys};
    for_each_piece(all, [&](size_t, size_t begin, size_t end) { std::iota(at(begin), at(end), begin); });
    sort(all);
    spare_memory_ = GrowingMemory();  // makes room for the result
    LargeVector<uint32_t> order(limit_);
    for_each_piece({0, limit_}, [&](size_t, size_t begin, size_t end) {
      std::transform(at(begin), at(end), &order[begin], [this](Entry entry) { return row_of(entry); });
    });
    return order;
  }

 private:
  static constexpr size_t kPiece = unless_eager(1 << 15, 16);  // a millisecond of work at most
  static constexpr size_t kMostForInserting = unless_eager(4, 2);
  static constexpr size_t kAhead = 16;
  static constexpr size_t kLeastForRadix = unless_eager(256, 8);
  static constexpr int kMostDigitBits = unless_eager(11, 3);
  static constexpr int kMaxDepth = unless_eager(64, 2);

  uint32_t row_of(Entry entry) const noexcept { return entry & ((uint64_t{1} << row_bits_) - 1); }
  uint64_t leading_bits(Entry entry) const noexcept { return entry >> row_bits_; }

  Entry* at(size_t position) const noexcept { return entries_ + position; }
  static size_t pieces_of(const Run& run) noexcept { return (run.size() + kPiece - 1) / kPiece; }

  // Calls work(piece, begin, end).
  template <class Work>
  void for_each_piece(const Run& run, const Work& work) const {
    const auto do_piece = [&](size_t piece) {
      poll_cancel(cancel_);
      const size_t begin = run.begin + piece * kPiece;
      work(piece, begin, std::min(begin + kPiece, run.end));
    };
    const size_t pieces = pieces_of(run);
    if (pieces > 1 && Shortcuts::threads) return parallel_for(pieces, do_piece);
    for (size_t piece = 0; piece < pieces; ++piece) do_piece(piece);
  }

  void sort(const Run& run) {
    if (run.size() < 2 || run.keys.empty() || run.begin >= limit_) return;
    if (run.size() <= kMostForInserting) return sort_by_inserting(run);
    if (run.keys.front().values.form == Column::Values || run.depth > kMaxDepth)
      return sort_by_comparing(run);
    const Run values = set_nulls_apart(run);
    if (values.size() > 1) sort_by_ranks(values);
  }

  bool less(const Run& run, Entry a, Entry b) const noexcept {
    return compare_rows(run.keys, row_of(a), run.keys, row_of(b)) < 0;
  }

  void sort_by_inserting(const Run& run) noexcept {
    for (size_t next = run.begin + 1; next < run.end; ++next)
      for (Entry* entry = at(next); entry != at(run.begin) && less(run, entry[0], entry[-1]); --entry)
        std::swap(entry[0], entry[-1]);
  }

  void sort_by_comparing(const Run& run) {
    std::vector<uint32_t> rows;
    for (size_t i = run.begin; i < run.end; ++i) rows.push_back(row_of(entries_[i]));
    stable_sort(rows, [&](uint32_t a, uint32_t b) { return less(run, a, b); }, cancel_);
    std::ranges::copy(rows, at(run.begin));
  }

  // Moves the rows whose first key is NULL to their end of the run and sorts them. Gives the others.
  Run set_nulls_apart(const Run& run) {
    const auto& [values, key] = run.keys.front();
    if (values.nulls == nullptr && values.form != Column::Nulls) return run;
    CancelTicker ticker(cancel_);
    size_t border = run.begin, behind = run.begin;
    for (size_t i = run.begin; i < run.end; ++i) {
      ticker.tick();
      const bool stays = values.is_null(row_of(entries_[i])) == key.nulls_first;
      (stays ? entries_[border++] : spare_[behind++]) = entries_[i];
    }
    std::copy(spare_ + run.begin, spare_ + behind, at(border));
    const Run front = run.part(run.begin, border), back = run.part(border, run.end);
    sort((key.nulls_first ? front : back).by_next_key());
    return key.nulls_first ? back : front;
  }

  void sort_by_ranks(const Run& run) {
    const auto& [values, key] = run.keys.front();
    RankRange ranks = find_ranks(run);
    if (ranks.least == ranks.greatest) return sort(run.part(run.begin, run.end).by_next_key());
    const bool say_all = values.form != Column::Texts || (ranks.in_any & kMoreFollows) == 0;
    if (values.form == Column::Texts) ranks = pack_ranks(run, ranks);

    const int bits = std::bit_width(ranks.greatest - ranks.least);
    const int dropped = std::max(bits - (64 - row_bits_), 0);
    for_each_piece(run, [&, descending = key.descending](size_t, size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) {
        const uint64_t rank = descending ? ranks.greatest - spare_[i] : spare_[i] - ranks.least;
        entries_[i] = rank >> dropped << row_bits_ | row_of(entries_[i]);
      }
    });
    sort_entries(run, bits - dropped);
    sort_ties(say_all && dropped == 0 ? run.by_next_key() : run);
  }

  RankRange pack_ranks(const Run& run, const RankRange& ranks) const {
    const RankPacking pack(ranks);
    for_each_piece(run, [&](size_t, size_t begin, size_t end) {
      std::transform(spare_ + begin, spare_ + end, spare_ + begin, pack);
    });
    return {.least = pack(ranks.least), .greatest = pack(ranks.greatest)};
  }

  // Puts the ranks by the first key beside the entries. They are all the same only if the values are.
  RankRange find_ranks(const Run& run) {
    const Column& values = run.keys.front().values;
    if (values.form == Column::Numbers)
      return find_ranks(run, [&](uint32_t row) { return rank_of(values.numbers()[row]); });
    if (values.form == Column::Reals)
      return find_ranks(run, [&](uint32_t row) { return rank_of(values.reals()[row]); });
    const size_t common = common_beginning(run, values.texts());
    return find_ranks(run, [&](uint32_t row) { return rank_of(values.texts()[row].substr(common)); });
  }

  template <class Rank>
  RankRange find_ranks(const Run& run, const Rank& rank_of_row) {
    std::vector<RankRange> of_pieces(pieces_of(run));
    for_each_piece(run, [&](size_t piece, size_t begin, size_t end) {
      RankRange range;
      for (size_t i = begin; i < end; ++i) range.add(spare_[i] = rank_of_row(row_of(entries_[i])));
      of_pieces[piece] = range;
    });
    RankRange range;
    for (const RankRange& of_piece : of_pieces) range.add(of_piece);
    return range;
  }

  // How many bytes all texts of the run begin with.
  size_t common_beginning(const Run& run, const std::string_view* texts) const {
    std::vector<size_t> of_pieces(pieces_of(run));
    for_each_piece(run, [&](size_t piece, size_t begin, size_t end) {
      std::string_view common = texts[row_of(entries_[run.begin])];
      CancelTicker ticker(cancel_);
      for (size_t i = begin; i < end && !common.empty(); ++i) {
        ticker.tick();
        // The rows of a run within another lie far apart, and each text would be waited for twice.
        if (i + 2 * kAhead < end) __builtin_prefetch(&texts[row_of(entries_[i + 2 * kAhead])]);
        if (i + kAhead < end) __builtin_prefetch(texts[row_of(entries_[i + kAhead])].data());
        const std::string_view text = texts[row_of(entries_[i])];
        if (!text.starts_with(common))
          common = common.substr(0, std::ranges::mismatch(common, text).in1 - common.begin());
      }
      of_pieces[piece] = common.size();
    });
    return std::ranges::min(of_pieces);
  }

  // As numbers, whose ranks have so many bits.
  void sort_entries(const Run& run, int bits) {
    if (run.size() < kLeastForRadix) return std::sort(at(run.begin), at(run.end));
    const int digits = (bits + kMostDigitBits - 1) / kMostDigitBits;
    const int digit_bits = (bits + digits - 1) / digits;
    Entry *from = entries_, *to = spare_;
    for (int digit = 0; digit < digits; ++digit, std::swap(from, to))
      spread_by_digit(run, from, to, row_bits_ + digit * digit_bits, digit_bits);
    if (from == entries_) return;
    for_each_piece(run,
                   [&](size_t, size_t begin, size_t end) { std::copy(from + begin, from + end, at(begin)); });
  }

  // Copies the entries in the order of some of their bits; those that have the same keep theirs.
  void spread_by_digit(const Run& run, const Entry* from, Entry* to, int shift, int bits) const {
    const size_t digits = size_t{1} << bits, pieces = pieces_of(run);
    const auto digit_of = [shift, digits](Entry entry) { return entry >> shift & (digits - 1); };
    // For each piece and digit: first how many entries there are, then where the next one goes.
    std::vector<uint32_t> places(pieces * digits);
    for_each_piece(run, [&](size_t piece, size_t begin, size_t end) {
      uint32_t* const counts = &places[piece * digits];
      for (size_t i = begin; i < end; ++i) ++counts[digit_of(from[i])];
    });
    auto place = static_cast<uint32_t>(run.begin);
    for (size_t digit = 0; digit < digits; ++digit)
      for (size_t piece = 0; piece < pieces; ++piece)
        place += std::exchange(places[piece * digits + digit], place);
    for_each_piece(run, [&](size_t piece, size_t begin, size_t end) {
      uint32_t* const next = &places[piece * digits];
      for (size_t i = begin; i < end; ++i) to[next[digit_of(from[i])]++] = from[i];
    });
  }

  // Sorts each run of entries with the same leading bits. Those that reach from one piece into another are
  // found before any entry changes, and sorted last.
  void sort_ties(const Run& run) {
    if (run.keys.empty()) return;
    if (pieces_of(run) == 1) return sort_ties_between(run, run.begin, run.end);
    std::vector<Run> at_borders{run.part(run.begin, run.begin)};
    for (size_t border = run.begin + kPiece; border < run.end; border += kPiece) {
      const auto ties = std::ranges::equal_range(at(run.begin), at(run.end), leading_bits(entries_[border]),
                                                 {}, [this](Entry entry) { return leading_bits(entry); });
      at_borders.push_back(run.part(ties.begin() - at(0), ties.end() - at(0)));
    }
    at_borders.push_back(run.part(run.end, run.end));
    for_each_piece(run, [&](size_t piece, size_t, size_t) {
      sort_ties_between(run, at_borders[piece].end, at_borders[piece + 1].begin);
    });
    for (size_t i = 1; i < at_borders.size(); ++i)
      if (at_borders[i].end != at_borders[i - 1].end) sort(at_borders[i]);
  }

  void sort_ties_between(const Run& run, size_t begin, size_t end) {
    CancelTicker ticker(cancel_);
    while (begin < std::min(end, limit_)) {
      ticker.tick();
      size_t next = begin + 1;
      while (next < end && leading_bits(entries_[next]) == leading_bits(entries_[begin])) ++next;
      if (next - begin > 1) sort(run.part(begin, next));
      begin = next;
    }
  }

  const size_t rows_;
  const int row_bits_;
  const size_t limit_;  // what lies behind it need not be in order
  const CancelFlag* const cancel_;
  GrowingMemory memory_, spare_memory_;
  Entry* const entries_;
  Entry* const spare_;  // a run may use the same places as in entries_
};

}  // namespace

std::weak_ordering compare_rows(std::span<const SortColumn> a, size_t row_a, std::span<const SortColumn> b,
                                size_t row_b) noexcept {
  for (size_t i = 0; i < a.size(); ++i) {
    const SortKey& key = a[i].key;
    const bool is_null_a = a[i].values.is_null(row_a), is_null_b = b[i].values.is_null(row_b);
    if (is_null_a != is_null_b) return key.nulls_first ? is_null_b <=> is_null_a : is_null_a <=> is_null_b;
    if (is_null_a) continue;
    const auto order = compare_places(key.collation, a[i].values, row_a, b[i].values, row_b);
    if (order != 0) return key.descending ? 0 <=> order : order;
  }
  return std::weak_ordering::equivalent;
}

void mark_changes(std::span<const SortColumn> keys, std::span<const uint32_t> rows, std::span<uint8_t> marks,
                  const CancelFlag* cancel) {
  // The rows lie far apart. With no branch that hangs on their values, many are fetched at the same time.
  const auto mark = [&](const auto& differ) {
    CancelTicker ticker(cancel);
    for (size_t i = 1; i < rows.size(); ++i) {
      ticker.tick();
      marks[i] |= differ(rows[i - 1], rows[i]);
    }
  };
  for (const SortColumn& key : keys) {
    const Column& values = key.values;
    if (values.form == Column::Numbers && values.nulls == nullptr)
      mark([numbers = values.numbers()](uint32_t a, uint32_t b) { return numbers[a] != numbers[b]; });
    else if (values.form == Column::Reals && values.nulls == nullptr)
      mark([reals = values.reals()](uint32_t a, uint32_t b) {
        return rank_of(reals[a]) != rank_of(reals[b]);
      });
    else
      mark([&](uint32_t a, uint32_t b) { return compare_rows({&key, 1}, a, {&key, 1}, b) != 0; });
  }
}

LargeVector<uint32_t> sorted_rows(std::span<const SortColumn> keys, size_t rows, uint64_t limit,
                                  const CancelFlag* cancel) {
  // Equal rows keep their order, so a last key by which they lie already says nothing new.
  while (!keys.empty() && is_in_order(keys.last(1), rows, cancel)) keys = keys.first(keys.size() - 1);
  const size_t wanted = std::min<uint64_t>(limit, rows);
  if (keys.empty()) {
    LargeVector<uint32_t> order(wanted);
    std::iota(order.begin(), order.end(), 0U);
    return order;
  }
  std::vector<ColumnBuffer> folded(keys.size());
  std::vector<SortColumn> bytewise;
  for (size_t i = 0; i < keys.size(); ++i)
    bytewise.push_back(without_collation(keys[i], rows, folded[i], cancel));
  return RankSort(rows, wanted, cancel).order_by(bytewise);
}

}  // namespace vorlane
