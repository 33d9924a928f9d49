#include "ai/graph/traces.h"

#include "ai/graph/error.h"
#include "ai/graph/store.h"
#include "base/clock.h"
#include "json/members.h"
#include "json/nul.h"
#include "json/number.h"
#include "json/read.h"
#include "json/write.h"
#include "mem/erase/erase_atoms.h"

namespace vorlane {
namespace {

// What the payload of a plaintext region, which is JSONB, does to a value; the worst last.
enum class Loss : uint8_t {
  None,
  Spelling,  // of a number: 1.50 comes back as 1.5
  Refused,   // for U+0000, or a number beyond all floats
};

Loss loss_of_number(const JsonValue& number) {
  const std::string_view digits = number.number();
  if (number.integer<int64_t>()) return digits == "-0" ? Loss::Spelling : Loss::None;
  const double value = *parse_decimal_float(digits);
  if (!std::isfinite(value)) return Loss::Refused;
  return json_float_text(value) == digits ? Loss::None : Loss::Spelling;
}

Loss loss_of_numbers(const JsonValue& value) {
  Loss worst = Loss::None;
  if (value.kind() == JsonValue::Number) worst = loss_of_number(value);
  if (value.kind() == JsonValue::Array)
    for (const JsonValue& element : value.array()) worst = std::max(worst, loss_of_numbers(element));
  if (value.kind() == JsonValue::Object)
    for (const JsonMember& member : value.object()) worst = std::max(worst, loss_of_numbers(member.value));
  return worst;
}

// A response becomes part of the next request, by whose hash a replay goes on. So one that a payload might
// not give back to the byte is kept as the text of its JSON as well.
void add_response(JsonObject& payload, const JsonValue& response) {
  const Loss loss = has_nul(response) ? Loss::Refused : loss_of_numbers(response);
  if (loss != Loss::Refused) payload.set("response", response);
  if (loss != Loss::None) payload.set("response_text", Text::secret(view(render_secret_json(response))));
}

std::optional<JsonValue> find_response(const JsonValue& payload) {
  if (const std::optional<Text> text = find_string(payload, "response_text"))
    if (auto exact = read_secret_json(*text)) return *std::move(exact);
  const JsonValue* response = payload.find("response");
  return response != nullptr ? std::optional(*response) : std::nullopt;
}

// What eviction needs to know of a trace.
struct TraceFacts {
  AtomId id;
  int64_t recorded_at_micros;
  double cost_usd;
};

// The oldest first. Each policy leaves those in it that must go.
using Traces = std::vector<TraceFacts>;

void spare(Traces& traces, const KeepLastTraces& policy) {
  traces.resize(traces.size() - std::min<uint64_t>(traces.size(), policy.count));
}

void spare(Traces& traces, const EvictTracesByAge& policy) {
  int64_t cutoff;
  if (__builtin_sub_overflow(wall_clock_micros(), policy.older_than_micros, &cutoff)) cutoff = INT64_MAX;
  std::erase_if(traces, [&](const TraceFacts& trace) { return trace.recorded_at_micros >= cutoff; });
}

// A limit that is NaN is never passed.
void spare(Traces& traces, const EvictTracesByCost& policy) {
  for (double total = 0; !traces.empty(); traces.pop_back()) {
    total += traces.back().cost_usd;
    if (total > policy.max_cost_usd) return;
  }
}

std::vector<AtomId> choose_traces(const RegionView& view, const TraceEvictionPolicy& policy) {
  Traces traces;
  visit_all_records(view, record_kind::kLlmTrace, [&](StoredAtom& record) {
    const JsonValue payload = record.payload();
    traces.push_back({record.id(), find_integer<int64_t>(payload, "recorded_at_micros").value_or(0),
                      find_finite_number(payload, "cost_usd").value_or(0)});
  });
  std::visit([&](const auto& chosen) { spare(traces, chosen); }, policy);
  std::vector<AtomId> ids;
  for (const TraceFacts& trace : traces) ids.push_back(trace.id);
  return ids;
}

}  // namespace

AtomId record_llm_call(const BeliefGraph& graph, const LlmTrace& trace) {
  JsonObject payload{{"model_id", trace.model_id},
                     {"recorded_at_micros", wall_clock_micros()},
                     {"cost_usd", f64_to_json(trace.cost_usd)}};
  add_response(payload, trace.response);
  if (trace.prompt) payload.set("prompt", *trace.prompt);
  return add_record(graph, {.kind = record_kind::kLlmTrace,
                            .text = trace.request_hash,
                            .payload = std::move(payload),
                            .immutable = true});
}

std::vector<RecordedCall> load_llm_traces(const BeliefGraph& graph) {
  return read_graph(graph, [](const RegionView& view) {
    std::vector<RecordedCall> calls;
    visit_all_records(view, record_kind::kLlmTrace, [&](StoredAtom& record) {
      if (auto response = find_response(record.payload()))
        calls.push_back({record.text().str(), *std::move(response)});
    });
    return calls;
  });
}

std::optional<Text> llm_model_id(const BeliefGraph& graph) {
  const auto newest =
      read_graph(graph, [](const RegionView& view) { return newest_record(view, record_kind::kLlmTrace); });
  return newest ? find_string(newest->payload, "model_id") : std::nullopt;
}

std::shared_ptr<ReplayClient> make_replay_client(const BeliefGraph& graph) {
  const std::optional<Text> model_id = llm_model_id(graph);
  if (!model_id) throw GraphError(GraphError::NoLlmTraces);
  return std::make_shared<ReplayClient>(model_id->str(), load_llm_traces(graph));
}

uint64_t evict_traces(const BeliefGraph& graph, const TraceEvictionPolicy& policy) {
  return with_mem_errors([&] {
    const RegionHandle region = resolve_region(graph.engine(), graph.region());
    const auto choose = [&](const RegionView& view) { return Selection{choose_traces(view, policy)}; };
    return erase_selected(graph.engine().database(), *region, choose).rows;
  });
}

}  // namespace vorlane
