#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vorlane {

enum class OutputMode : uint8_t { Box, Table, Csv, Json, Line };

inline constexpr std::array<std::string_view, 5> kOutputModeNames = {"box", "table", "csv", "json", "line"};

inline std::string_view output_mode_name(OutputMode mode) {
  return kOutputModeNames[static_cast<size_t>(mode)];
}

inline std::optional<OutputMode> find_output_mode(std::string_view name) {
  const auto found = std::ranges::find(kOutputModeNames, name);
  if (found == kOutputModeNames.end()) return std::nullopt;
  return static_cast<OutputMode>(found - kOutputModeNames.begin());
}

// How results are shown. The arguments set it, dot-commands change it.
struct ShellState {
  OutputMode mode = OutputMode::Box;
  std::string null_value = "NULL";
  std::vector<uint64_t> widths;  // of the columns of a drawn table; 0 is as wide as it needs
  bool headers = true;
  bool timer = false;
  bool changes = false;  // say how many rows a statement changed
  bool color = false;    // of the label of errors
};

}  // namespace vorlane
