#pragma once

#include <chrono>
#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "base/stop_check.h"

namespace vorlane {

// A program to be run without a shell and without input.
struct ProgramCall {
  std::vector<std::string> arguments;    // the first is its name, which is looked for along PATH
  std::vector<std::string> environment;  // NAME=value
  std::string workdir;
  std::chrono::duration<double> timeout;
  size_t max_output_bytes;  // of each stream; the rest is read and dropped
};

struct CapturedStream {
  std::string bytes;
  bool truncated = false;
};

struct ProgramResult {
  enum Ending : uint8_t {
    Exited,
    Signalled,
    TimedOut,
    Lost,  // somebody else has waited for it, or this process ignores its children
  };

  Ending ending;
  std::optional<int> exit_code;  // when it has exited
  CapturedStream output;
  CapturedStream errors;
};

// Runs a program to its end. It is killed when its time is over or `check` throws, but what it has started
// is not. While such processes hold its streams, these are read for two more seconds. That it cannot be
// started is a StorageError.
ProgramResult run_program(const ProgramCall& program, const StopCheck& check);

}  // namespace vorlane
