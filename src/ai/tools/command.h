#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "ai/tools/tool.h"

namespace vorlane {

// The tool that runs one of the allowed programs, without the variables that look like secrets. It confines
// which program starts and where, not what that does. A name that is no bare one, and a folder that does not
// exist, are ToolErrors.
std::unique_ptr<Tool> make_run_command_tool(const std::vector<std::string>& allowed,
                                            const std::string& workdir, uint64_t timeout_ms);

}  // namespace vorlane
