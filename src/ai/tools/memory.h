#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "ai/tools/tool.h"

namespace vorlane {

class MemoryEngine;

// The tools by which a model reads and writes one region, which is looked up at each call. What the engine
// refuses, the model is told; a cancellation ends the run.

inline constexpr std::string_view kMemRemember = "mem_remember";

std::unique_ptr<Tool> make_mem_recall_tool(std::shared_ptr<MemoryEngine> engine, std::string region);

// It refuses the kinds of atoms on which agents rely: their tasks, checks, traces, prompts and the like.
std::unique_ptr<Tool> make_mem_remember_tool(std::shared_ptr<MemoryEngine> engine, std::string region);

}  // namespace vorlane
