#include "cli/layout/text_rows.h"

#include <algorithm>
#include <cstdint>

#include "base/bytes.h"
#include "base/huge_pages.h"
#include "cli/interrupt.h"

namespace vorlane {
namespace {

constexpr size_t kFirstPiece = 4096;
constexpr size_t kPieceGrowth = 8;
constexpr size_t kLargestPiece = 64 << 20;

// A smaller number is one byte. Any other is this byte and eight more.
constexpr uint8_t kLongNumber = 0xFF;
constexpr size_t kLongNumberSize = 1 + sizeof(uint64_t);

class PieceReader {
 public:
  explicit PieceReader(const std::string* pieces) : next_piece_(pieces) {}

  size_t take_number() {
    if (bytes_.rest().empty()) bytes_ = ByteReader(*next_piece_++);
    const auto first = bytes_.take<uint8_t>();
    return first == kLongNumber ? bytes_.take<uint64_t>() : first;
  }

  std::string_view take_text() {
    const size_t length = take_number();
    return bytes_.take(length);
  }

 private:
  const std::string* next_piece_;
  ByteReader bytes_{std::string_view()};
};

}  // namespace

void TextRows::begin_row(size_t cells) {
  append(cells, "");
  ++size_;
  most_cells_ = std::max(most_cells_, cells);
}

void TextRows::add_cell(std::string_view text) { append(text.size(), text); }

void TextRows::for_each(const std::function<void(Cells)>& visit) const {
  CancelTicker ticker(interrupt_flag());
  PieceReader reader(pieces_.data());
  std::vector<std::string_view> cells;
  for (size_t row = 0; row < size_; ++row) {
    ticker.tick();
    cells.resize(reader.take_number());
    for (std::string_view& cell : cells) cell = reader.take_text();
    visit(cells);
  }
}

void TextRows::append(size_t number, std::string_view text) {
  const size_t needed = kLongNumberSize + text.size();
  if (pieces_.empty() || pieces_.back().capacity() - pieces_.back().size() < needed) {
    const size_t grown = pieces_.empty() ? kFirstPiece : kPieceGrowth * pieces_.back().capacity();
    reserve_huge_pages(pieces_.emplace_back(), std::max(needed, std::min(grown, kLargestPiece)));
  }
  std::string& piece = pieces_.back();
  piece.push_back(static_cast<char>(std::min<size_t>(number, kLongNumber)));
  if (number >= kLongNumber) append_le<uint64_t>(piece, number);
  piece += text;
}

}  // namespace vorlane
