#include "python/shell.h"

#include "cli/cli.h"
#include "python/binding/lock.h"

namespace vorlane {
namespace {

int64_t cli_main(std::vector<std::string> argv) {
  return without_lock([&] { return cli_run(std::move(argv)); });
}

}  // namespace

FunctionDefinition describe_cli_main() {
  return define_function<cli_main>("cli_main(argv)",
                                   "Run the Vorlane CLI with the given argv; returns the process exit code. "
                                   "Backs the `vorlanedb` console-script.");
}

}  // namespace vorlane
