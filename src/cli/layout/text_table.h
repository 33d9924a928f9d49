#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cli/layout/text_rows.h"

namespace vorlane {

class Output;

// What a table is drawn with. Each piece is one cell wide.
struct TableBorders {
  struct Line {
    std::string_view left, fill, crossing, right;
  };
  Line top, cells, below_header, between_rows, bottom;
};

inline constexpr TableBorders kBoxBorders = {{"┌", "─", "┬", "┐"},
                                             {"│", " ", "┆", "│"},
                                             {"╞", "═", "╪", "╡"},
                                             {"├", "╌", "┼", "┤"},
                                             {"└", "─", "┴", "┘"}};
inline constexpr TableBorders kAsciiBorders = {{"+", "-", "+", "+"},
                                               {"|", " ", "|", "|"},
                                               {"+", "=", "=", "+"},
                                               {"|", "-", "+", "|"},
                                               {"+", "-", "+", "+"}};

// Texts in rows and columns, drawn with borders. A column is as wide as its widest line; where it is made
// narrower, its lines are wrapped, at spaces if they have some.
class TextTable {
 public:
  // Both outlive it. The header may be empty, and any row shorter than another.
  TextTable(std::span<const std::string> header, const TextRows& rows);

  // The columns for which `fixed` has another number than 0 get that width. The others share what is left of
  // the window, if there is one and they need more.
  void arrange(std::span<const uint64_t> fixed, std::optional<size_t> window_width);

  void draw(const TableBorders& borders, Output& output) const;

 private:
  void make_room(TextRows::Cells cells);
  std::string rule(const TableBorders::Line& line) const;
  void draw_row(std::vector<std::optional<std::string_view>>& cells, const TableBorders::Line& line,
                Output& output) const;

  const std::vector<std::string_view> header_;
  const TextRows& rows_;
  std::vector<size_t> widths_;  // without the space on each side
};

}  // namespace vorlane
