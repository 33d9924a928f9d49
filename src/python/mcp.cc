#include "python/mcp.h"

#include "mcp/launch.h"
#include "python/binding/lock.h"

namespace vorlane {
namespace {

int64_t run_mcp(std::vector<std::string> argv) {
  return without_lock([&] { return mcp_main(argv); });
}

}  // namespace

FunctionDefinition describe_mcp_main() {
  return define_function<run_mcp>("mcp_main(argv)",
                                  "Run the MCP CLI with `argv`; returns the exit code. Serving blocks until\n"
                                  "the client closes stdin. Passphrase from `VORLANE_KEY`.");
}

}  // namespace vorlane
