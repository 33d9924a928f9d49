#include "sql/json/compare.h"

#include <cstdint>
#include <exception>

#include "sql/json/jsonb_lookup.h"

namespace vorlane {
namespace {

// A document that is read from its first byte to its last is a list of steps: one over each scalar, and one
// into each array or object, whose children are the next steps. Lists of steps have an order as words have.
// Damaged bytes are a step as well, so that is an order of whatever a sort may meet.
struct Step {
  enum Kind : uint8_t { Null, Text, Number, False, True, Array, Object, Damaged };

  Kind kind;
  double number = 0;        // or the float next to an integer
  int64_t count = 0;        // of children; of an integer, how much greater it is than that float
  std::string_view text{};  // or the damaged bytes

  auto operator<=>(const Step&) const = default;
};

// As floats alone, two integers could equal a third number and not each other.
Step step_over(int64_t integer) noexcept {
  const auto nearest = static_cast<double>(integer);
  return {Step::Number, nearest, static_cast<int64_t>(integer - static_cast<__int128>(nearest))};
}

Step step_to(const JsonbNode& node) {
  switch (node.type) {
    case JsonbType::Null:
      return {Step::Null};
    case JsonbType::True:
      return {Step::True};
    case JsonbType::False:
      return {Step::False};
    case JsonbType::Integer:
      return step_over(jsonb_integer(node));
    case JsonbType::Float:
      return {Step::Number, jsonb_float(node)};
    case JsonbType::String:
      return {.kind = Step::Text, .text = node.payload};
    case JsonbType::Array:
      return {.kind = Step::Array, .count = count_jsonb_nodes(node.payload, nullptr)};
    case JsonbType::Object:
      return {.kind = Step::Object, .count = count_jsonb_nodes(node.payload, nullptr)};
  }
  refuse_bytes("no JSONB node");
}

constexpr auto kNoType = static_cast<JsonbType>(8);

// The node with which the bytes begin, or all of them as one without a type.
JsonbNode first_node(std::string_view bytes) noexcept {
  try {
    return read_jsonb_node(bytes);
  } catch (const std::exception&) {
    return {kNoType, bytes, {}};
  }
}

Step step_or_damage(const JsonbNode& node) noexcept {
  try {
    return step_to(node);
  } catch (const std::exception&) {
    return {.kind = Step::Damaged, .text = node.bytes};
  }
}

}  // namespace

std::weak_ordering compare_jsonb(std::string_view a, std::string_view b) noexcept {
  while (!a.empty() && !b.empty()) {
    const JsonbNode node_a = first_node(a), node_b = first_node(b);
    const bool is_same = node_a.bytes == node_b.bytes;  // so would all steps in it be
    if (!is_same)
      if (const auto order = step_or_damage(node_a) <=> step_or_damage(node_b); order != 0)
        return order < 0 ? std::weak_ordering::less : std::weak_ordering::greater;
    const bool enters = !is_same && node_a.type >= JsonbType::Array;
    a.remove_prefix(node_a.bytes.size() - (enters ? node_a.payload.size() : 0));
    b.remove_prefix(node_b.bytes.size() - (enters ? node_b.payload.size() : 0));
  }
  return b.empty() <=> a.empty();
}

}  // namespace vorlane
