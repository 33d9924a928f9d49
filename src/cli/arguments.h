#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "base/secret.h"

namespace vorlane {

// What the command line says.
struct Cli {
  std::optional<std::string> database;
  std::optional<std::string> sql;
  bool create = false;
  std::optional<SecretBytes> passphrase;
  std::string mode = "box";
  std::string header = "on";
  std::string null_value = "NULL";
  bool no_color = false;
  std::optional<std::string> init;
  std::optional<std::string> cmd;
};

// A command line that is answered without a database: 0 for help and the version, 2 for one that is wrong.
struct EarlyExit {
  int code;
  std::string text;
};

// The first argument is the name of the program. The values of --passphrase and --cmd are overwritten where
// they stand among those of the process, which every user of the machine can read.
Result<Cli, EarlyExit> parse_arguments(std::vector<std::string> arguments);

}  // namespace vorlane
