#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vorlane {

// The last lines that somebody typed, the oldest first. Its file is not encrypted, so it keeps no line that
// begins with a space, none of the commands that take a key, and none in which a word is one.
class History {
 public:
  void add(std::string_view line);
  const std::vector<std::string>& lines() const noexcept { return lines_; }

  // Neither fails: the shell works without the file. Only its owner can read it.
  void load(const std::string& path);
  void save(const std::string& path) const;

  std::string cut_text;  // what Ctrl-Y puts back, also at a later prompt; it is never saved

 private:
  std::vector<std::string> lines_;
};

// Where the user's history lies; nothing when he has no home.
std::optional<std::string> find_history_path();

}  // namespace vorlane
