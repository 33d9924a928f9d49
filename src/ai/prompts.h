#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/text.h"

namespace vorlane {

class MemoryEngine;

// The system prompts that an agent sends.
enum class PromptId : uint8_t { Planner, Execute, Reflect, ConstraintCritic, AcceptanceCritic, Proposer };
inline constexpr size_t kPromptCount = 6;

// Their names are in lower case, such as "constraint_critic".
std::string_view to_string(PromptId id);
std::optional<PromptId> find_prompt_id(std::string_view name);

enum class PromptSource : uint8_t { Override, ShippedDefault };
std::string_view to_string(PromptSource source);

// A prompt, and all that lets a trace tell which one was sent.
struct PromptProvenance {
  PromptId id;
  Text text;
  std::string hash;  // BLAKE3 of the text, in hexadecimal
  uint32_t version;
  PromptSource source;
};

// Texts that take the place of the shipped prompts, which are version 1.
class PromptLibrary {
 public:
  // From the first 1,024 atoms of the kind "prompt", whose payloads have "name" and "version". The highest
  // version of a name wins, and of equal ones the newest.
  static PromptLibrary from_region(MemoryEngine& engine, std::string_view region);

  // Whatever version it had before.
  void set(PromptId id, uint32_t version, Text text);

  PromptProvenance resolve(PromptId id) const;

 private:
  struct Override {
    uint32_t version;
    Text text;
  };

  std::array<std::optional<Override>, kPromptCount> overrides_;  // by id
};

}  // namespace vorlane
