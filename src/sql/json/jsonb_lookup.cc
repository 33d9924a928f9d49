#include "sql/json/jsonb_lookup.h"

namespace vorlane {

std::optional<JsonbNode> jsonb_object_field(const JsonbNode& node, std::string_view key,
                                            const CancelFlag* cancel) {
  if (node.type != JsonbType::Object) return std::nullopt;
  CancelTicker ticker(cancel);
  JsonbCursor members(node.payload);
  return find_jsonb_member(members, key, ticker);
}

std::optional<JsonbNode> jsonb_array_element(const JsonbNode& node, int64_t index, const CancelFlag* cancel) {
  if (node.type != JsonbType::Array) return std::nullopt;
  if (index < 0) index += count_jsonb_nodes(node.payload, cancel);
  if (index < 0) return std::nullopt;
  CancelTicker ticker(cancel);
  for (JsonbCursor elements(node.payload); !elements.done(); --index) {
    ticker.tick();
    const JsonbNode element = elements.next();
    if (index == 0) return element;
  }
  return std::nullopt;
}

int64_t count_jsonb_nodes(std::string_view payload, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  int64_t count = 0;
  for (JsonbCursor nodes(payload); !nodes.done(); ++count) {
    ticker.tick();
    nodes.next();
  }
  return count;
}

}  // namespace vorlane
