#include "cli/editor/screen.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstdint>

#include "base/utf8.h"
#include "cli/editor/sql_helper.h"
#include "cli/input.h"
#include "cli/layout/display_width.h"

namespace vorlane {
namespace {

constexpr std::string_view kEraseBelow = "\x1b[J", kEraseAll = "\x1b[H\x1b[2J";
constexpr std::string_view kPlain = "\x1b[0m", kNoColor = "\x1b[39m";

std::string move_up(size_t rows) { return rows == 0 ? "" : fmt::format("\x1b[{}A", rows); }
std::string move_right(size_t columns) { return columns == 0 ? "" : fmt::format("\x1b[{}C", columns); }

// Cuts painted text into the rows that a terminal makes of it.
class WrappedText {
 public:
  struct Line {
    std::string paint;  // the colours in force where it begins
    std::string bytes;
    size_t width = 0;
  };

  explicit WrappedText(size_t columns) : columns_(columns) {}

  // Escape sequences in the text set colours, and it has no other control characters than line feeds.
  void add(std::string_view text) {
    while (!text.empty()) {
      const Scalar next = decode_scalar(text);
      const std::string_view bytes = text.substr(0, next.value == '\x1b' ? text.find('m') + 1 : next.length);
      if (next.value == '\x1b')
        add_paint(bytes);
      else if (next.value == '\n')
        begin_row();
      else
        add_character(bytes, display_width(next.value));
      text.remove_prefix(bytes.size());
    }
  }

  // Goes on to the next row unless this one has so many cells left.
  void make_room(size_t width) {
    if (rows_.back().width > 0 && rows_.back().width + width > columns_) begin_row();
  }

  const std::vector<Line>& rows() const noexcept { return rows_; }

  // The terminal itself goes on behind a full row, and so knows that it is one line, to copy or to wrap anew.
  std::string join(size_t first, size_t last) const {
    std::string bytes = rows_[first].paint + rows_[first].bytes;
    for (size_t row = first + 1; row <= last; ++row) {
      if (rows_[row - 1].width < columns_ || rows_[row].width == 0) bytes += "\r\n";
      bytes += rows_[row].bytes;
    }
    return last + 1 < rows_.size() ? bytes.append(kPlain) : bytes;
  }

 private:
  void begin_row() { rows_.push_back({.paint = paint_}); }

  void add_paint(std::string_view sequence) {
    rows_.back().bytes += sequence;
    paint_ = sequence == kPlain || sequence == kNoColor ? "" : paint_.append(sequence);
  }

  void add_character(std::string_view bytes, size_t width) {
    make_room(width);
    rows_.back().bytes += bytes;
    rows_.back().width += width;
  }

  const size_t columns_;
  std::vector<Line> rows_{1};
  std::string paint_;
};

std::string paint_lines(std::string_view text) {
  std::string painted;
  for_each_line(to_printable(text) + '\n', [&](std::string_view line) {
    painted.append(highlight(line)) += '\n';
    return true;
  });
  painted.pop_back();
  return painted;
}

// How many cells the cursor needs: it stands on the character behind it.
size_t width_under_cursor(const EditorView& view) {
  if (view.cursor == view.text.size()) return 1;
  if (view.text[view.cursor] == '\n') return 0;
  return display_width(decode_scalar(view.text.substr(view.cursor)).value);
}

}  // namespace

EditorScreen::Picture EditorScreen::draw(const EditorView& view, WindowSize size, size_t max_rows) {
  const std::string prompt = to_printable(view.prompt);
  WrappedText whole(size.columns), before_cursor(size.columns);
  whole.add(prompt + paint_lines(view.text));
  whole.make_room(1);
  before_cursor.add(prompt + to_printable(view.text.substr(0, view.cursor)));
  before_cursor.make_room(width_under_cursor(view));

  const size_t cursor_row = before_cursor.rows().size() - 1;
  const size_t first = cursor_row - std::min(cursor_row, max_rows - 1);
  const size_t last = first + std::min(whole.rows().size() - first, max_rows) - 1;
  return {.bytes = whole.join(first, last),
          .cursor = {cursor_row - first, before_cursor.rows().back().width},
          .end = {last - first, whole.rows()[last].width},
          .size = size};
}

std::string EditorScreen::change_to(Picture picture) {
  const Picture before = std::exchange(shown_, std::move(picture));
  const bool is_kept = before.bytes.empty() || before.size == shown_.size;
  if (is_kept && before.bytes == shown_.bytes && before.cursor == shown_.cursor) return "";

  // Most keys only add to the end.
  std::string bytes;
  if (is_kept && before.cursor == before.end && shown_.bytes.starts_with(before.bytes))
    bytes = shown_.bytes.substr(before.bytes.size());
  else
    bytes = fmt::format("\r{}{}{}", move_up(before.cursor.row), kEraseBelow, shown_.bytes);
  if (shown_.cursor == shown_.end) return bytes;
  return fmt::format("{}\r{}{}", bytes, move_up(shown_.end.row - shown_.cursor.row),
                     move_right(shown_.cursor.column));
}

std::string EditorScreen::show(const EditorView& view, WindowSize size) {
  return change_to(draw(view, size, size.rows));
}

std::string EditorScreen::leave(const EditorView& view, WindowSize size) {
  std::string bytes = change_to(draw({view.prompt, view.text, view.text.size()}, size, SIZE_MAX));
  if (shown_.end.column > 0) bytes += "\r\n";
  shown_ = {};
  return bytes;
}

std::string EditorScreen::clear() {
  shown_ = {};
  return std::string(kEraseAll);
}

std::string list_in_columns(std::span<const std::string> words, size_t width) {
  constexpr size_t kGap = 2;
  std::vector<std::string> shown;
  size_t widest = 0;
  for (const std::string& word : words)
    widest = std::max(widest, display_width(shown.emplace_back(to_printable(word))));
  const size_t columns = std::max<size_t>((width + kGap) / (widest + kGap), 1);

  std::string lines;
  for (size_t i = 0; i < shown.size(); ++i) {
    const bool ends_line = (i + 1) % columns == 0 || i + 1 == shown.size();
    lines += shown[i] + (ends_line ? "\r\n" : std::string(widest + kGap - display_width(shown[i]), ' '));
  }
  return lines;
}

}  // namespace vorlane
