#pragma once

#include <memory>
#include <string>
#include <vector>

#include "ai/tools/tool.h"

namespace vorlane {

// Tools that reach what lies below the allowed folders, and nothing else. A folder that does not exist is a
// ToolError.

std::unique_ptr<Tool> make_list_dir_tool(const std::vector<std::string>& allowed);

// Reads regular files of UTF-8, up to 1 MiB.
std::unique_ptr<Tool> make_file_read_tool(const std::vector<std::string>& allowed);

// Writes regular files, but no open database and none of the files that lie beside one.
std::unique_ptr<Tool> make_file_write_tool(const std::vector<std::string>& allowed);

}  // namespace vorlane
