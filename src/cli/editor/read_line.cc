#include "cli/editor/read_line.h"

#include <signal.h>

#include "cli/editor/history.h"
#include "cli/editor/line_editor.h"
#include "cli/editor/screen.h"
#include "cli/editor/terminal.h"

namespace vorlane {
namespace {

// Raw mode, in which the terminal also marks what is pasted.
class EditingMode {
 public:
  explicit EditingMode(Terminal& terminal) : terminal_(terminal), raw_(terminal) {
    terminal_.write(kMarkPastes);
  }
  ~EditingMode() { terminal_.write(kMarkNoPastes); }

 private:
  Terminal& terminal_;
  const Terminal::RawMode raw_;
};

// Connects an editor with the terminal.
class Editing {
 public:
  Editing(Terminal& terminal, LineEditor& editor) : terminal_(terminal), editor_(editor), mode_(terminal) {}

  TypedText run() {
    for (;;) {
      const KeyPress key = wait_for_key();
      if (key.kind == KeyPress::Closed || (key.kind == KeyPress::DeleteOrEnd && editor_.text().empty()))
        return finish(TypedText::EndOfInput);
      editor_.press(key);
      if (key.kind == KeyPress::Enter) return finish(TypedText::Entered);
      if (key.kind == KeyPress::Interrupt) return finish(TypedText::Interrupted);
      if (key.kind == KeyPress::Suspend) suspend();
      if (key.kind == KeyPress::ClearScreen) terminal_.write(screen_.clear());
      if (!editor_.candidates().empty()) list_candidates();
    }
  }

 private:
  // Keys that came together are drawn once. Looking at the window's size meanwhile spares a signal handler.
  KeyPress wait_for_key() {
    try {
      for (std::optional<WindowSize> drawn; !terminal_.has_unread_bytes();) {
        if (const WindowSize size = terminal_.size(); std::exchange(drawn, size) != size)
          terminal_.write(screen_.show(editor_.view(), size));
        if (terminal_.wait_briefly()) break;
      }
      return read_key(terminal_);
    } catch (const StorageError& error) {
      if (error.kind() != StorageError::Interrupted) throw;
      return {KeyPress::Interrupt};
    }
  }

  void leave_text() { terminal_.write(screen_.leave(editor_.view(), terminal_.size())); }

  TypedText finish(TypedText::Kind kind) {
    mode_.reset();  // first: who sees that his line was taken can interrupt it
    leave_text();
    return {kind, editor_.text()};
  }

  void list_candidates() {
    leave_text();
    terminal_.write(list_in_columns(editor_.candidates(), terminal_.size().columns));
  }

  // Stops the whole job, as the terminal would outside raw mode.
  void suspend() {
    leave_text();
    mode_.reset();
    kill(0, SIGTSTP);
    mode_.emplace(terminal_);
  }

  Terminal& terminal_;
  LineEditor& editor_;
  std::optional<EditingMode> mode_;
  EditorScreen screen_;
};

}  // namespace

TypedText read_line(Terminal& terminal, std::string_view prompt, History& history, const SqlHelper& helper) {
  LineEditor editor(prompt, history, helper);
  return Editing(terminal, editor).run();
}

}  // namespace vorlane
