#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cli/editor/keys.h"

namespace vorlane {

class History;
struct SqlHelper;

// What the screen should show of an editor.
struct EditorView {
  std::string prompt;
  std::string_view text;
  size_t cursor;  // a position in the text
};

// The text that somebody types at one prompt, and what keys do to it. It knows nothing of the terminal. Only
// a paste brings line feeds into it; Home, End, Up and Down then mean its lines.
class LineEditor {
 public:
  LineEditor(std::string_view prompt, History& history, const SqlHelper& helper);

  // Every key ends a search that it has no meaning for, also one that changes nothing else.
  void press(const KeyPress& key);

  const std::string& text() const noexcept { return text_; }
  EditorView view() const;

  // After Tab: the words between which it could not choose.
  const std::vector<std::string>& candidates() const noexcept { return candidates_; }

 private:
  struct Search {
    std::string wanted;
    bool found = true;
    size_t began_at;  // the entry
  };

  void edit(const KeyPress& key);
  bool press_in_search(const KeyPress& key);
  void search_before(size_t entry);

  // Places around the cursor. A character goes together with its combining marks.
  size_t character_before(size_t position) const noexcept;
  size_t character_after(size_t position) const noexcept;
  size_t word_before(bool (*is_in_word)(char32_t)) const noexcept;
  size_t word_after() const noexcept;
  size_t line_begin() const noexcept;
  size_t line_end() const noexcept;
  char32_t scalar_at(size_t position) const noexcept;

  void replace(size_t begin, size_t end, std::string_view text);
  void cut(size_t begin, size_t end);
  void transpose();
  void go_up();
  void go_down();
  void go_to_entry(size_t entry);
  void complete();

  const std::string_view prompt_;
  const SqlHelper& helper_;
  std::string& cut_text_;

  std::string text_;
  size_t cursor_ = 0;
  std::vector<std::string> entries_;  // the history and the new line, with the changes made to them here
  size_t entry_;                      // the one that text_ stands for
  std::optional<Search> search_;
  std::vector<std::string> candidates_;
};

}  // namespace vorlane
