#include "python/memory/recall.h"

#include <fmt/format.h>

#include <cmath>

#include "base/ascii.h"
#include "mem/engine.h"
#include "mem/recall/persist_index.h"
#include "mem/recall/profile.h"
#include "mem/recall/recall.h"
#include "python/index_report.h"
#include "python/json.h"
#include "python/memory/memory.h"
#include "python/memory/models.h"
#include "python/memory/records.h"
#include "python/vector_arrays.h"

namespace vorlane {
namespace {

using Weights = std::tuple<float, float, float, float>;
using Expansion = std::tuple<uint64_t, std::vector<std::string>>;  // depth, kinds of edges
using Kinds = std::optional<std::vector<std::string>>;

GraphExpand graph_expand_from_py(const Expansion& expansion) {
  const auto& [depth, words] = expansion;
  GraphExpand expand{.depth = depth};
  for (const std::string& word : words) expand.edge_kinds.push_back(edge_kind_from_py(word));
  return expand;
}

// The filter is converted after all other arguments.
RecallOptions make_options(PyObject* payload_filter, std::optional<Weights> weights,
                           std::optional<int64_t> as_of_micros, std::optional<Expansion> graph_expand,
                           bool include_superseded) {
  RecallQuery query{.payload_filter = from_python<std::optional<JsonValue>>(payload_filter),
                    .as_of_micros = as_of_micros,
                    .include_superseded = include_superseded};
  if (weights) query.weights = std::make_from_tuple<FusionWeights>(*weights);
  if (graph_expand) query.graph_expand = graph_expand_from_py(*graph_expand);
  return {std::move(query)};
}

RecallQuery build_recall_query(std::optional<Text> text, std::optional<Embedding> embedding, uint64_t k,
                               Kinds kinds, std::optional<RecallOptions> options) {
  if (embedding) check_finite(*embedding, "embedding");
  if (!embedding && !text) raise(PyExc_ValueError, "text= or embedding= is required");
  RecallQuery query = options ? std::move(options->query) : RecallQuery();
  query.text = std::move(text);
  query.embedding = std::move(embedding);
  query.k = k;
  if (kinds) query.kinds = std::move(*kinds);
  return query;
}

std::vector<AtomHit> recall_best(const Memory& memory, std::string_view region, std::optional<Text> text,
                                 std::optional<Embedding> embedding, uint64_t k, Kinds kinds,
                                 std::optional<RecallOptions> options) {
  const RecallQuery query =
      build_recall_query(std::move(text), std::move(embedding), k, std::move(kinds), std::move(options));
  return memory.run([&](MemoryEngine& engine) { return recall(engine, region, query); });
}

void check_varied(const Memory& memory, std::string_view region, uint64_t k, uint64_t fetch_k,
                  float lambda_mult) {
  memory.run([&](MemoryEngine& engine) { preflight_mmr(engine, region, fetch_k, {k, lambda_mult}); });
}

std::vector<AtomHit> recall_varied(const Memory& memory, std::string_view region, std::optional<Text> text,
                                   std::optional<Embedding> embedding, uint64_t k, uint64_t fetch_k,
                                   float lambda_mult, Kinds kinds, std::optional<RecallOptions> options) {
  const RecallQuery query = build_recall_query(std::move(text), std::move(embedding), fetch_k,
                                               std::move(kinds), std::move(options));
  return memory.run(
      [&](MemoryEngine& engine) { return recall_mmr(engine, region, query, {k, lambda_mult}); });
}

PyRef recall_with_edges(const Memory& memory, std::string_view region, std::optional<Text> text,
                        std::optional<Embedding> embedding, uint64_t k, Kinds kinds,
                        std::optional<RecallOptions> options, uint64_t edge_limit) {
  const RecallQuery query =
      build_recall_query(std::move(text), std::move(embedding), k, std::move(kinds), std::move(options));
  MemoryProfile found =
      memory.run([&](MemoryEngine& engine) { return profile(engine, region, query, edge_limit); });
  return make_dict({{"atoms", to_python(std::move(found.atoms))},
                    {"edges", edges_to_python(found.edges)},
                    {"edges_truncated", to_python(found.edges_truncated)}});
}

Reranking::Strategy parse_strategy(std::string_view text) {
  const std::string name = ascii_lower(text);
  if (name == "rrf") return Reranking::Rrf;
  if (name == "replace") return Reranking::Replace;
  raise(PyExc_ValueError, fmt::format("unknown rerank strategy '{}' (replace|rrf)", name));
}

void set_reranker(const Memory& memory, PyObject* reranker, std::string_view strategy, float rrf_k) {
  const Reranking reranking{reranker_from_py(reranker), parse_strategy(strategy), rrf_k};
  if (reranking.strategy == Reranking::Rrf && !(std::isfinite(rrf_k) && rrf_k > 0))
    raise(PyExc_ValueError, "rrf_k must be finite and greater than zero");
  memory.run([&](MemoryEngine& engine) { engine.set_reranking(reranking); });
}

void clear_reranker(const Memory& memory) {
  memory.run([](MemoryEngine& engine) { engine.set_reranking({}); });
}

PyRef persist_index(const Memory& memory, std::string_view region) {
  return ann_manifest_dict(
      memory.run([&](MemoryEngine& engine) { return persist_ann_index(engine, region); }));
}

PyRef index_status(const Memory& memory, std::string_view region) {
  const auto status = memory.run([&](MemoryEngine& engine) { return ann_cache_status(engine, region); });
  return status ? ann_cache_status_dict(*status) : none();
}

}  // namespace

ClassDefinition describe_recall_options() {
  return {.name = "RecallOptions",
          .doc =
              "Advanced `recall` modifiers (all optional): `payload_filter`, fusion\n"
              "`weights`, `as_of_micros` recency anchor, and `graph_expand`.\n"
              "\n"
              "The weights are those of meaning, shared words, age and importance. `graph_expand`\n"
              "is `(depth, edge kinds)`. A `payload_filter` of `{}` lets every dict\n"
              "pass and nothing else: `None` is no filter.",
          .constructor = define_constructor<make_options>(
              "RecallOptions(*, payload_filter=None, weights=None, as_of_micros=None, graph_expand=None, "
              "include_superseded=False)")};
}

std::vector<FunctionDefinition> describe_recall_methods() {
  return {
      define_method<recall_best>(
          "recall($self, region, *, text=None, embedding=None, k=10, kinds=None, options=None)",
          "Hybrid recall by `text` (embedded + keyword-ranked) and/or a precomputed\n"
          "`embedding`; returns the top `k` atoms by fused relevance. `options` carries\n"
          "the advanced `RecallQuery` modifiers (payload filter, weights, recency,\n"
          "graph)."),
      define_method<check_varied>(
          "preflight_mmr($self, region, *, k=4, fetch_k=20, lambda_mult=0.5)",
          "Validate MMR limits and the attached region without embedding or reading\natoms."),
      define_method<recall_varied>(
          "recall_mmr($self, region, *, text=None, embedding=None, k=4, fetch_k=20, lambda_mult=0.5, "
          "kinds=None, options=None)",
          "Recall `fetch_k` candidates from a cosine region, then return `k` selected by\n"
          "maximal marginal relevance. Graph expansion is not supported."),
      define_method<recall_with_edges>(
          "profile($self, region, *, text=None, embedding=None, k=10, kinds=None, options=None, "
          "edge_limit=500)",
          "Recall atoms and return their induced region-local edge subgraph."),
  };
}

std::vector<FunctionDefinition> describe_recall_settings() {
  return {
      define_method<set_reranker>(
          "set_reranker($self, reranker, *, strategy='rrf', rrf_k=20.0)",
          "Attach a cross-encoder reranker applied in `recall` before truncation.\n"
          "\n"
          "It is a `MockReranker` or any object with `model_id` and\n"
          "`rerank_with_cancel(query, passages, cancel_token)`. \"rrf\" fuses its ranking\n"
          "with that of recall, damped by `rrf_k`; \"replace\" takes its order alone."),
      define_method<clear_reranker>(
          "clear_reranker($self)",
          "Detach the reranker so later `recall`s use linear fusion only (the default)."),
      define_method<persist_index>(
          "persist_ann_index($self, region)",
          "Store the region's vector index, for searches of your own with SQL: `recall`\n"
          "needs none. Encrypted regions seal it under an erasable key, and nobody can\n"
          "search it. Returns the segment manifest dict."),
      define_method<index_status>(
          "ann_cache_status($self, region)",
          "How this region's recall is served: `None` if nothing is cached yet, else a\n"
          "dict whose \"source\" is \"loaded\" (with the segment digest) or \"built\" (with\n"
          "the refusal text or `None`). An encrypted region tries its stored index only\n"
          "for this, which takes as long as its first recall."),
  };
}

}  // namespace vorlane
