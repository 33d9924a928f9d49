#include "ai/graph/notes.h"

#include "ai/graph/error.h"
#include "ai/graph/payload.h"
#include "ai/graph/store.h"
#include "json/members.h"
#include "json/number.h"
#include "mem/recall/recall.h"

namespace vorlane {
namespace {

// It is as important as it is certain.
NewAtom opinion(std::string_view kind, std::string_view text_key, const Text& text, float confidence) {
  return {.kind = kind,
          .text = text,
          .payload = JsonObject{{text_key, text}, {"confidence", f32_to_json(confidence)}},
          .importance = confidence,
          .confidence = confidence};
}

bool has_protected_records(const RegionView& view) {
  using namespace record_kind;
  for (const std::string_view kind : {kAudit, kSelfModel, kVerifiedConstruction, kVerifiedLemma})
    if (newest_record(view, kind)) return true;
  return false;
}

}  // namespace

AtomId add_hypothesis(const BeliefGraph& graph, const Hypothesis& hypothesis, AtomId refines_goal) {
  return add_record(graph,
                    opinion(record_kind::kHypothesis, "summary", hypothesis.summary, hypothesis.confidence),
                    {{{refines_goal, EdgeKind::Refines}}});
}

// A tool may return anything. The atom's text stays as it is.
AtomId add_evidence(const BeliefGraph& graph, const Evidence& evidence, AtomId supports) {
  return add_record(graph,
                    {.kind = record_kind::kEvidence,
                     .text = evidence.content,
                     .payload = JsonObject{{"source", without_nul(evidence.source)},
                                           {"content", without_nul(evidence.content)}}},
                    {{{supports, EdgeKind::DerivedFrom}}});
}

AtomId add_reflection(const BeliefGraph& graph, const Reflection& reflection, AtomId about) {
  return add_record(graph,
                    opinion(record_kind::kReflection, "insight", reflection.insight, reflection.confidence),
                    {{{about, EdgeKind::DerivedFrom}}});
}

std::vector<AtomHit> recall_relevant(const BeliefGraph& graph, const Text& query, uint64_t k,
                                     const RecallContext& context) {
  return recall(graph.engine(), graph.region(), apply_recall_context(context, {.text = query, .k = k}));
}

uint64_t evict_guarded(const BeliefGraph& graph, const EvictionPolicy& policy) {
  if (std::holds_alternative<EvictPurgeRegion>(policy) && read_graph(graph, has_protected_records))
    throw GraphError(GraphError::EvictionRefused);
  return evict(graph.engine(), graph.region(), policy);
}

}  // namespace vorlane
