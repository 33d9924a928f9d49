#include "python/agent/tools.h"

#include "ai/tools/command.h"
#include "ai/tools/files.h"
#include "ai/tools/memory.h"
#include "base/utf8.h"
#include "python/agent/adapters.h"
#include "python/agent/completion.h"
#include "python/memory/memory.h"

namespace vorlane {
namespace {

PyRef path_to_python(const std::string& path) { return to_python(to_utf8_lossy(path)); }

PyRef group_dict(const NetworkPermission& network) {
  return make_dict({{"allow_domains", to_python(network.allow_domains)}});
}

PyRef group_dict(const FilesystemPermission& roots) {
  return make_dict(
      {{"read", make_list(roots.read, path_to_python)}, {"write", make_list(roots.write, path_to_python)}});
}

PyRef group_dict(const ExecPermission& exec) {
  return make_dict({{"programs", to_python(exec.programs)},
                    {"working_dir", path_to_python(exec.working_dir)},
                    {"timeout_ms", to_python(exec.timeout_ms)}});
}

ToolRegistry make_registry() { return {}; }

std::vector<std::string> names(const ToolRegistry& registry) { return registry.names(); }
std::vector<ToolSpec> specs(const ToolRegistry& registry) { return registry.specs(); }
bool contains(const ToolRegistry& registry, std::string_view name) { return registry.contains(name); }

PyRef permissions(const ToolRegistry& registry, std::string_view name) {
  const std::optional<ToolPermissions> declared = registry.permissions(name);
  if (!declared) return none();
  const auto show = [](const auto& group) { return group ? group_dict(*group) : none(); };
  return make_dict({{"network", show(declared->network)},
                    {"filesystem", show(declared->filesystem)},
                    {"exec", show(declared->exec)}});
}

void register_tool(ToolRegistry& registry, PyObject* tool) { registry.add(adapt_tool(tool)); }

template <auto make_tool>
void add_file_tool(ToolRegistry& registry, std::vector<FilePath> allowed) {
  std::vector<std::string> roots;
  for (FilePath& path : allowed) roots.push_back(std::move(path.bytes));
  registry.add(make_tool(roots));
}

// A registry ends under the interpreter lock, so its tools hold the engine through a `Memory`.
template <auto make_tool>
void add_memory_tool(ToolRegistry& registry, Memory memory, std::string region) {
  const auto owner = std::make_shared<Memory>(std::move(memory));
  registry.add(make_tool(std::shared_ptr<MemoryEngine>(owner, owner->shared().get()), std::move(region)));
}

void add_run_command(ToolRegistry& registry, std::vector<std::string> allowed, FilePath workdir,
                     uint64_t timeout_ms) {
  registry.add(make_run_command_tool(allowed, workdir.bytes, timeout_ms));
}

}  // namespace

ClassDefinition describe_tool_registry() {
  return {
      .name = "ToolRegistry",
      .doc = "Tools to hand an `Agent`; the agent takes ownership, leaving this empty.",
      .methods =
          {define_method<names>("names($self)", "The registered tool names."),
           define_method<specs>("specs($self)",
                                "The tool specs (`name`/`description`/`input_schema`) the agent advertises."),
           define_method<contains>("contains($self, name)", "Whether a tool of that name is registered."),
           define_method<permissions>("permissions($self, name)",
                                      "A named tool's declared permissions as a dict, if it is registered."),
           define_method<register_tool>(
               "register($self, tool)",
               "Register a Python tool: any object with `name`, `description`, `input_schema`\n"
               "(a JSON-Schema dict) and `call(args: dict) -> str`."),
           define_method<add_file_tool<make_list_dir_tool>>(
               "add_list_dir($self, allowed)", "Register an allowlisted directory-listing tool."),
           define_method<add_file_tool<make_file_read_tool>>(
               "add_file_read($self, allowed)",
               "Register an allowlisted file-read tool (paths canonicalized at build time)."),
           define_method<add_file_tool<make_file_write_tool>>("add_file_write($self, allowed)",
                                                              "Register an allowlisted file-write tool."),
           define_method<add_memory_tool<make_mem_recall_tool>>(
               "add_mem_recall($self, memory, region)",
               "Register the built-in semantic-recall tool over a memory region."),
           define_method<add_memory_tool<make_mem_remember_tool>>(
               "add_mem_remember($self, memory, region)",
               "Register the built-in remember tool over a memory region."),
           define_method<add_run_command>(
               "add_run_command($self, allowed, workdir, timeout_ms)",
               "Register an allowlisted command-running tool: `allowed` lists program basenames,\n"
               "and each call is killed after `timeout_ms`. No shell; arguments are a literal vector.")},
      .constructor = define_constructor<make_registry>("ToolRegistry()")};
}

}  // namespace vorlane
