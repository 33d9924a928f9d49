#include "python/connect.h"

#include "core/lost_commit.h"
#include "python/database.h"

namespace vorlane {
namespace {

DatabaseHandle connect(std::optional<std::string_view> path, std::string_view key, std::optional<bool> create,
                       bool region_keys, std::optional<DatabaseOptions> options) {
  const ConnectRequest request = {.path = std::string(path.value_or("")),
                                  .passphrase = to_secret(key),
                                  .create = create,
                                  .region_keys = region_keys,
                                  .options = options};
  const bool in_memory = request.path.empty() || request.path == ":memory:";
  DatabaseHandle handle(
      without_lock([&] { return in_memory ? create_session_in_memory(request) : open_session(request); }));
  if (const auto warning = lost_commit_warning(*handle.session->session->database))
    check_status(PyErr_WarnFormat(PyExc_RuntimeWarning, 1, "%s", warning->c_str()));
  return handle;
}

}  // namespace

FunctionDefinition describe_connect() {
  return define_function<connect>(
      "connect(path=None, *, key, create=None, region_keys=False, options=None)",
      "Open or create an encrypted database. `path=None` (or `\":memory:\"`) is\n"
      "in-memory; `create=None` opens an existing file else creates a new one.\n"
      "`region_keys=True` enables per-region wrap keys (required for encrypted memory\n"
      "regions). `options` is a `DatabaseOptions`. Give both at each opening.");
}

}  // namespace vorlane
