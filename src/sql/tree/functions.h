#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "sql/value/data_type.h"

namespace vorlane {

// What SQL knows of its functions, in one table. The rooms that run them only map a name to its code. Names
// are in upper case, as the parser leaves them.

enum class FunctionKind : uint8_t {
  Scalar,
  Aggregate,
  Window,
  Table,
  // Those of other systems. Nobody can call them, but definitions refuse them for what they are there.
  ForeignScalar,
  ForeignAggregate,
};

// How many arguments a function takes.
struct Arity {
  size_t least;
  size_t most;
  // What a scalar function says of any other number: {0} is its name, {1} the least number, {2} the given
  // one.
  const char* message = "";

  constexpr bool admits(size_t count) const noexcept { return count >= least && count <= most; }
};

// What a result depends on beside the arguments, from what never changes to what changes most often.
enum class Reads : uint8_t {
  Nothing,
  ClockForNow,  // where its first argument is missing or the text 'now'
  SessionZone,  // to evaluate a JSON path
  ZoneRules,    // which an update of the system may change
  Clock,        // which stands still while a statement runs
  AnewEachCall,
  // One of those above, as the arguments say. Whoever asks `node_reads` need not know.
  SessionZoneByPath,    // where the path, its second argument, needs one
  ClockForOneArgument,  // instead of the second
};

struct FunctionTraits {
  std::string_view name;
  FunctionKind kind;
  Arity arity;
  Reads reads = Reads::Nothing;
  std::optional<ValueTag> result = std::nullopt;  // where plans may count on it, whatever the arguments
};

// In the order of the names.
std::span<const FunctionTraits> all_functions() noexcept;

// Null when there is none. A name can be of several kinds, as MIN is.
const FunctionTraits* find_function(std::string_view name, FunctionKind kind) noexcept;

// Whether there is one that takes so many arguments.
bool has_function(std::string_view name, FunctionKind kind, size_t argument_count) noexcept;

// For a call that no scalar function takes. Fails with `Unsupported` for an unknown name, and with
// `InvalidValue` for a wrong number of arguments.
[[noreturn]] void refuse_scalar_call(std::string_view name, size_t argument_count);

}  // namespace vorlane
