#include "python/mcp.h"

#include "base/error.h"
#include "mcp/launch.h"
#include "python/binding/lock.h"

namespace vorlane {
namespace {

// The server tells of its end as of any failure. What the handler of the signal raised stays pending.
void end_on_signal() {
  const InterpreterLocked locked;
  if (PyErr_CheckSignals() != 0) throw Error("interrupted");
}

int64_t run_mcp(std::vector<std::string> argv) {
  const int code = without_lock([&] { return mcp_main(argv, end_on_signal); });
  if (PyErr_Occurred() != nullptr) throw PythonError();
  return code;
}

}  // namespace

FunctionDefinition describe_mcp_main() {
  return define_function<run_mcp>("mcp_main(argv)",
                                  "Run the MCP CLI with `argv`; returns the exit code. Serving blocks until\n"
                                  "the client closes stdin. Passphrase from `VORLANE_KEY`.");
}

}  // namespace vorlane
