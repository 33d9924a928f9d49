#include "mem/search/recall_query.h"

#include <algorithm>

namespace vorlane {

bool RecallQuery::wants_kind(std::string_view kind) const noexcept {
  return kinds.empty() || std::ranges::find(kinds, kind) != kinds.end();
}

RecallContext RecallContext::narrative() {
  return {.kinds = {"evidence", "fact", "reflection"}, .weights = {.recency = 0}};
}

RecallQuery apply_recall_context(const RecallContext& context, RecallQuery query) {
  query.weights = context.weights;
  if (!context.kinds.empty()) query.kinds = context.kinds;
  if (context.graph_expand) query.graph_expand = context.graph_expand;
  if (context.as_of_micros) query.as_of_micros = context.as_of_micros;
  if (context.payload_filter) query.payload_filter = context.payload_filter;
  return query;
}

}  // namespace vorlane
