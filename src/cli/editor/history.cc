#include "cli/editor/history.h"

#include <pwd.h>
#include <unistd.h>

#include <array>
#include <filesystem>

#include "base/ascii.h"
#include "base/environment.h"
#include "cli/input.h"
#include "io/directory.h"
#include "io/durable_file.h"
#include "sync/sync_key.h"

namespace vorlane {
namespace {

constexpr size_t kMaxLines = 100;

// The key may be mistyped, or the command, as by who forgets its dot and ends it like SQL.
bool may_hold_key(std::string_view line) {
  const std::string_view command = line.substr(line.starts_with('.') ? 1 : 0);
  if (starts_with_ignore_case(command, "sync") || starts_with_ignore_case(command, "listen")) return true;
  constexpr size_t kKeySize = 44;  // the last character is the only '='
  for (size_t end = line.find('='); end != std::string_view::npos; end = line.find('=', end + 1))
    if (end + 1 >= kKeySize && decode_sync_key(line.substr(end + 1 - kKeySize, kKeySize))) return true;
  return false;
}

std::optional<std::string> find_home() {
  if (const auto home = find_variable("HOME"); home && !home->empty()) return std::string(*home);
  passwd entry, *found = nullptr;
  std::array<char, 4096> texts;
  getpwuid_r(getuid(), &entry, texts.data(), texts.size(), &found);
  if (found == nullptr || *found->pw_dir == '\0') return std::nullopt;
  return found->pw_dir;
}

}  // namespace

void History::add(std::string_view line) {
  const std::string_view trimmed = trim_white_space(line);
  if (trimmed.empty() || line.starts_with(' ') || may_hold_key(trimmed)) return;
  if (!lines_.empty() && lines_.back() == line) return;
  lines_.emplace_back(line);
  if (lines_.size() > kMaxLines) lines_.erase(lines_.begin());
}

void History::load(const std::string& path) {
  try {
    for_each_line(read_text_file(path), [this](std::string_view line) { return add(line), true; });
  } catch (const StorageError&) {
    // There is none yet, most likely.
  }
}

void History::save(const std::string& path) const {
  std::string text;
  for (const std::string& line : lines_) text.append(line) += '\n';
  try {
    std::error_code ignored;
    std::filesystem::create_directories(directory_of(path), ignored);
    (void)atomic_write_file(path, text, File::kForOwner);
  } catch (const StorageError&) {
    // The lines of this session are forgotten.
  }
}

std::optional<std::string> find_history_path() {
  constexpr std::string_view kBelowData = "/vorlane/history";
  if (const auto data = find_variable("XDG_DATA_HOME"); data && data->starts_with('/'))
    return std::string(*data).append(kBelowData);
  std::optional<std::string> path = find_home();
  if (path) path->append("/.local/share").append(kBelowData);
  return path;
}

}  // namespace vorlane
