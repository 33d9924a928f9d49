#pragma once

#include <string_view>

#include "sql/executor/window/partition.h"

namespace vorlane {

struct WindowFunction {
  std::string_view name;
  bool reads_frame;
  void (*compute)(const WindowPartition& partition);  // the results of all its rows; those left out are NULL
  bool gives_numbers = false;                         // to each row a whole one
};

// Fails with `Unsupported` when there is none of this name, and with `Parse` when it does not take that many
// arguments. The name is in upper case.
const WindowFunction& find_window_function(std::string_view name, size_t arguments);

}  // namespace vorlane
