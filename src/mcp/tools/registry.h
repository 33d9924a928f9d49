#pragma once

#include <array>
#include <span>

#include "mcp/tool.h"

namespace vorlane {

// A tool is its record of arguments, its schemas, its checks, a call of the engine and a rendering. It
// refuses arguments before it touches the engine. Tools that share a subject share a file.
extern const McpTool kMcpRecallTool, kMcpProfileTool;              // recall.cc
extern const McpTool kMcpFetchTool, kMcpGetTool;                   // fetch.cc
extern const McpTool kMcpSummarizeTool, kMcpVerifyTool;            // inspect.cc
extern const McpTool kMcpEdgesTool, kMcpLinkTool, kMcpUnlinkTool;  // edges.cc
extern const McpTool kMcpRememberTool, kMcpRememberBatchTool;      // remember.cc
extern const McpTool kMcpUpdateTool, kMcpEvolveTool;               // revise.cc
extern const McpTool kMcpEvictTool, kMcpForgetTool;                // erase.cc

// In the order in which clients get them.
inline std::span<const McpTool* const> memory_tool_registry() {
  static constexpr std::array kTools = {
      &kMcpRecallTool,    &kMcpFetchTool,  &kMcpGetTool,      &kMcpEdgesTool,         &kMcpProfileTool,
      &kMcpSummarizeTool, &kMcpVerifyTool, &kMcpRememberTool, &kMcpRememberBatchTool, &kMcpUpdateTool,
      &kMcpLinkTool,      &kMcpUnlinkTool, &kMcpEvolveTool,   &kMcpEvictTool,         &kMcpForgetTool};
  return kTools;
}

}  // namespace vorlane
