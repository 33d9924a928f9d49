#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "cli/editor/line_editor.h"
#include "cli/editor/terminal.h"

namespace vorlane {

// The rows of the terminal that an editor takes. Each function gives the bytes that bring them from what they
// show now to what is asked for.
class EditorScreen {
 public:
  // Of a text that is higher than the window, the rows around the cursor.
  std::string show(const EditorView& view, WindowSize size);

  // The whole text, which stays there; what is shown next begins below it.
  std::string leave(const EditorView& view, WindowSize size);

  // An empty window.
  std::string clear();

 private:
  struct Place {
    size_t row = 0, column = 0;
    bool operator==(const Place&) const = default;
  };
  struct Picture {
    std::string bytes;
    Place cursor, end;
    WindowSize size;
  };

  static Picture draw(const EditorView& view, WindowSize size, size_t max_rows);
  std::string change_to(Picture picture);

  Picture shown_;
};

// The words in as many columns as fit, in whole lines.
std::string list_in_columns(std::span<const std::string> words, size_t width);

}  // namespace vorlane
