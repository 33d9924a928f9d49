#include "cli/layout/text_table.h"

#include <algorithm>

#include "base/utf8.h"
#include "cli/layout/display_width.h"
#include "cli/output.h"

namespace vorlane {
namespace {

constexpr size_t kAroundCell = 3;  // a space on each side and a border

size_t widest_line(std::string_view text) {
  size_t widest = 0;
  for (size_t begin = 0; begin < text.size();) {
    const size_t end = std::min(text.find('\n', begin), text.size());
    widest = std::max(widest, display_width(text.substr(begin, end - begin)));
    begin = end + 1;
  }
  return widest;
}

struct CellLine {
  std::string_view text;
  size_t width;
  std::optional<std::string_view> rest;  // nothing behind the last line
};

// As much of the first line as fits, and at least one character.
CellLine first_line(std::string_view text, size_t room) {
  std::optional<CellLine> to_last_space;
  size_t width = 0;
  for (size_t at = 0; at < text.size();) {
    const char byte = text[at];
    if (byte == '\n') return {text.substr(0, at), width, text.substr(at + 1)};
    if (byte == ' ' && at > 0) to_last_space = {text.substr(0, at), width, text.substr(at + 1)};
    const bool is_ascii = static_cast<unsigned char>(byte) < 0x80;
    const Scalar next = is_ascii ? Scalar{static_cast<char32_t>(byte), 1} : decode_scalar(text.substr(at));
    const size_t needed = is_ascii ? 1 : display_width(next.value);
    if (width + needed > room && width > 0 && needed > 0)
      return to_last_space.value_or(CellLine{text.substr(0, at), width, text.substr(at)});
    width += needed;
    at += next.length;
  }
  return {text, width, std::nullopt};
}

}  // namespace

TextTable::TextTable(std::span<const std::string> header, const TextRows& rows)
    : header_(header.begin(), header.end()),
      rows_(rows),
      widths_(std::max(header.size(), rows.most_cells())) {
  make_room(header_);
  rows_.for_each([this](TextRows::Cells cells) { make_room(cells); });
}

void TextTable::make_room(TextRows::Cells cells) {
  for (size_t column = 0; column < cells.size(); ++column)
    if (cells[column].size() > widths_[column])  // no character is wider than long
      widths_[column] = std::max(widths_[column], widest_line(cells[column]));
}

void TextTable::arrange(std::span<const uint64_t> fixed, std::optional<size_t> window_width) {
  std::vector<size_t*> flexible;
  size_t used = 1 + kAroundCell * widths_.size();
  for (size_t column = 0; column < widths_.size(); ++column) {
    if (column < fixed.size() && fixed[column] != 0)
      used += widths_[column] = std::max<size_t>(static_cast<uint16_t>(fixed[column]), 1);
    else
      flexible.push_back(&widths_[column]);
  }
  if (!window_width) return;

  // What the narrow ones do not need of their share goes to the wider ones.
  constexpr size_t kNarrowest = 2;  // holds any character
  std::ranges::sort(flexible, [](size_t* a, size_t* b) { return std::pair(*a, a) < std::pair(*b, b); });
  for (size_t i = 0; i < flexible.size(); ++i) {
    const size_t share = (*window_width - std::min(used, *window_width)) / (flexible.size() - i);
    used += *flexible[i] = std::min(*flexible[i], std::max(share, kNarrowest));
  }
}

void TextTable::draw(const TableBorders& borders, Output& output) const {
  std::vector<std::optional<std::string_view>> undrawn(widths_.size());
  const auto draw_cells = [&](TextRows::Cells cells) {
    std::ranges::copy(cells, undrawn.begin());
    draw_row(undrawn, borders.cells, output);
  };
  output.append_as_is(rule(borders.top));
  if (!header_.empty()) {
    draw_cells(header_);
    output.append_as_is(rule(borders.below_header));
  }
  const std::string between_rows = rule(borders.between_rows);
  std::string_view before_row;
  rows_.for_each([&](TextRows::Cells cells) {
    output.append_as_is(std::exchange(before_row, between_rows));
    draw_cells(cells);
  });
  output.append_as_is(rule(borders.bottom));
}

std::string TextTable::rule(const TableBorders::Line& line) const {
  std::string text(line.left);
  for (size_t column = 0; column < widths_.size(); ++column) {
    if (column > 0) text += line.crossing;
    for (size_t i = 0; i < widths_[column] + 2; ++i) text += line.fill;
  }
  return text.append(line.right) += '\n';
}

// Uses up the cells, a line of each at a time.
void TextTable::draw_row(std::vector<std::optional<std::string_view>>& cells, const TableBorders::Line& line,
                         Output& output) const {
  do {
    for (size_t column = 0; column < cells.size(); ++column) {
      const size_t room = widths_[column];
      const CellLine next = first_line(cells[column].value_or(""), room);
      output.append_as_is(column == 0 ? line.left : line.crossing);
      output.push_back(' ');
      output.append(next.text);
      output.append_spaces(room + 1 - std::min(next.width, room + 1));
      cells[column] = next.rest;
    }
    output.append_as_is(line.right);
    output.push_back('\n');
    output.flush_if_full();
  } while (std::ranges::any_of(cells, [](const auto& rest) { return rest.has_value(); }));
}

}  // namespace vorlane
