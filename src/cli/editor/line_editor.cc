#include "cli/editor/line_editor.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/utf8.h"
#include "cli/editor/history.h"
#include "cli/editor/sql_helper.h"
#include "cli/layout/display_width.h"

namespace vorlane {
namespace {

using K = KeyPress;

// The beginning of the scalar value in which a position lies.
size_t scalar_begin(std::string_view text, size_t position) {
  while (position > 0 && position < text.size() && (text[position] & 0xC0) == 0x80) --position;
  return position;
}

// What all words begin with, letter case aside, as the first one spells it.
std::string_view common_beginning(const std::vector<std::string>& words) {
  const std::string_view first = words.front();
  size_t length = first.size();
  for (const std::string& word : words)
    while (!starts_with_ignore_case(word, first.substr(0, length))) --length;
  return first.substr(0, scalar_begin(first, length));
}

}  // namespace

LineEditor::LineEditor(std::string_view prompt, History& history, const SqlHelper& helper)
    : prompt_(prompt),
      helper_(helper),
      cut_text_(history.cut_text),
      entries_(history.lines()),
      entry_(entries_.size()) {
  entries_.emplace_back();
}

void LineEditor::press(const KeyPress& key) {
  candidates_.clear();
  if (search_ && press_in_search(key)) return;
  search_.reset();
  edit(key);
}

EditorView LineEditor::view() const {
  if (!search_) return {std::string(prompt_), text_, cursor_};
  return {fmt::format("({}reverse-i-search)`{}': ", search_->found ? "" : "failed ", search_->wanted), text_,
          cursor_};
}

void LineEditor::edit(const KeyPress& key) {
  const auto move_to = [this](size_t position) { cursor_ = position; };
  switch (key.kind) {
    case K::Text:
      return replace(cursor_, cursor_, key.text);
    case K::Complete:
      return complete();
    case K::Left:
      return move_to(character_before(cursor_));
    case K::Right:
      return move_to(character_after(cursor_));
    case K::WordLeft:
      return move_to(word_before(is_word_character));
    case K::WordRight:
      return move_to(word_after());
    case K::Home:
      return move_to(line_begin());
    case K::End:
      return move_to(line_end());
    case K::Up:
      return go_up();
    case K::Down:
      return go_down();
    case K::Backspace:
      return replace(character_before(cursor_), cursor_, "");
    case K::Delete:
    case K::DeleteOrEnd:
      return replace(cursor_, character_after(cursor_), "");
    case K::CutToHome:
      return cut(line_begin(), cursor_);
    case K::CutToEnd:
      return cut(cursor_, line_end());
    case K::CutWordLeft:
      return cut(word_before([](char32_t scalar) { return !is_white_space(scalar); }), cursor_);
    case K::CutWordRight:
      return cut(cursor_, word_after());
    case K::PutBack:
      return replace(cursor_, cursor_, cut_text_);
    case K::Transpose:
      return transpose();
    case K::Search:
      search_ = Search{.began_at = entry_};
      return;
    default:
      return;
  }
}

// --- Searching the history.

bool LineEditor::press_in_search(const KeyPress& key) {
  std::string& wanted = search_->wanted;
  switch (key.kind) {
    case K::Text:
      wanted += key.text;
      search_before(entry_ + 1);
      return true;
    case K::Search:
      search_before(entry_);
      return true;
    case K::Backspace:
      if (!wanted.empty()) wanted.resize(scalar_begin(wanted, wanted.size() - 1));
      search_before(search_->began_at + 1);
      return true;
    case K::CancelSearch:
      go_to_entry(search_->began_at);
      return false;
    default:
      return false;
  }
}

void LineEditor::search_before(size_t entry) {
  entries_[entry_] = text_;
  search_->found = false;
  while (entry-- > 0) {
    const size_t place = entries_[entry].rfind(search_->wanted);
    if (place == std::string::npos) continue;
    go_to_entry(entry);
    cursor_ = place;
    search_->found = true;
    return;
  }
}

// --- Places.

char32_t LineEditor::scalar_at(size_t position) const noexcept {
  return decode_scalar(std::string_view(text_).substr(position)).value;
}

size_t LineEditor::character_before(size_t position) const noexcept {
  while (position > 0) {
    position = scalar_begin(text_, position - 1);
    if (display_width(scalar_at(position)) > 0) break;
  }
  return position;
}

size_t LineEditor::character_after(size_t position) const noexcept {
  while (position < text_.size()) {
    position += decode_scalar(std::string_view(text_).substr(position)).length;
    if (position < text_.size() && display_width(scalar_at(position)) > 0) break;
  }
  return position;
}

size_t LineEditor::word_before(bool (*is_in_word)(char32_t)) const noexcept {
  size_t at = cursor_;
  while (at > 0 && !is_in_word(scalar_at(character_before(at)))) at = character_before(at);
  while (at > 0 && is_in_word(scalar_at(character_before(at)))) at = character_before(at);
  return at;
}

size_t LineEditor::word_after() const noexcept {
  size_t at = cursor_;
  while (at < text_.size() && !is_word_character(scalar_at(at))) at = character_after(at);
  while (at < text_.size() && is_word_character(scalar_at(at))) at = character_after(at);
  return at;
}

size_t LineEditor::line_begin() const noexcept {
  return std::string_view(text_).substr(0, cursor_).rfind('\n') + 1;  // 0 when there is none
}

size_t LineEditor::line_end() const noexcept { return std::min(text_.find('\n', cursor_), text_.size()); }

// --- Changes.

void LineEditor::replace(size_t begin, size_t end, std::string_view text) {
  text_.replace(begin, end - begin, text);
  cursor_ = begin + text.size();
}

void LineEditor::cut(size_t begin, size_t end) {
  if (begin < end) cut_text_ = text_.substr(begin, end - begin);
  replace(begin, end, "");
}

// The characters around the cursor change places; at the end, the last two.
void LineEditor::transpose() {
  const size_t middle = cursor_ == text_.size() ? character_before(cursor_) : cursor_;
  if (middle == 0) return;
  const size_t begin = character_before(middle);
  cursor_ = character_after(middle);
  std::rotate(text_.data() + begin, text_.data() + middle, text_.data() + cursor_);
}

void LineEditor::go_up() {
  if (line_begin() > 0)
    cursor_ = line_begin() - 1;
  else if (entry_ > 0)
    go_to_entry(entry_ - 1);
}

void LineEditor::go_down() {
  if (line_end() < text_.size()) {
    cursor_ = line_end() + 1;
    cursor_ = line_end();
  } else if (entry_ + 1 < entries_.size()) {
    go_to_entry(entry_ + 1);
  }
}

void LineEditor::go_to_entry(size_t entry) {
  entries_[entry_] = text_;
  entry_ = entry;
  text_ = entries_[entry];
  cursor_ = text_.size();
}

// Adds what all candidates have in common. Where that is nothing, they are shown.
void LineEditor::complete() {
  const size_t line = line_begin();
  Completions found =
      helper_.complete(std::string_view(text_).substr(line, line_end() - line), cursor_ - line);
  if (found.candidates.empty()) return;
  const size_t begin = line + found.begin;
  const std::string_view common = common_beginning(found.candidates);
  if (found.candidates.size() == 1 || common.size() > cursor_ - begin)
    replace(begin, cursor_, common);
  else
    candidates_ = std::move(found.candidates);
}

}  // namespace vorlane
