// mem_update and mem_evolve: changes to an atom that keeps its id and its text.

#include <cmath>

#include "json/number.h"
#include "json/schema.h"
#include "mcp/tools/arguments.h"
#include "mcp/tools/records.h"
#include "mcp/tools/registry.h"
#include "mem/similarity/evolve.h"
#include "mem/write/update_payload.h"

namespace vorlane {
namespace {

constexpr uint32_t kMaxNeighbors = 100;

struct UpdateArgs {
  int64_t id;
  JsonValue payload;
};

const McpRecord<UpdateArgs> kUpdateArgs("UpdateArgs", {required("id", &UpdateArgs::id),
                                                       required("payload", &UpdateArgs::payload)});

JsonObject update_input() {
  return record_schema(
      {{"id", atom_id_schema()}, {"payload", described("new JSONB payload (replaces the existing one)")}});
}

JsonObject update_output() {
  return record_schema({{"id", atom_id_schema()},
                        {"changed", described("false when the stored payload already matched exactly",
                                              type_schema("boolean"))}});
}

JsonObject call_update(const McpToolContext& context, const JsonObject& arguments) {
  const UpdateArgs args = kUpdateArgs.read(arguments);
  require_argument(args.id >= 1, "id must be a positive integer");
  const bool changed = update_atom_payload(context.engine(), context.region, args.id, args.payload);
  return {{"changed", changed}, {"id", args.id}};
}

struct EvolveArgs {
  int64_t atom_id;
  uint32_t neighbors = 5;
  float max_distance;
};

const McpRecord<EvolveArgs> kEvolveArgs("EvolveArgs", {required("atom_id", &EvolveArgs::atom_id),
                                                       optional("neighbors", &EvolveArgs::neighbors),
                                                       required("max_distance", &EvolveArgs::max_distance)});

JsonObject evolve_input() {
  return object_schema(
      {{"atom_id", atom_id_schema()},
       {"neighbors", described("max neighbor links (default 5)", integer_schema(0, kMaxNeighbors))},
       {"max_distance", described("only link neighbors within this distance",
                                  with_members(f32_number_schema(), {{"minimum", 0}}))}},
      {"atom_id", "max_distance"});
}

JsonObject evolve_output() {
  return record_schema({{"links_added", integer_schema(0)}, {"importance", f32_number_schema()}});
}

JsonObject call_evolve(const McpToolContext& context, const JsonObject& arguments) {
  const EvolveArgs args = kEvolveArgs.read(arguments);
  require_argument(args.atom_id >= 1, "atom_id must be a positive integer");
  require_at_most(kMaxNeighbors, "neighbors", args.neighbors);
  require_argument(std::isfinite(args.max_distance) && args.max_distance >= 0,
                   "max_distance must be finite and non-negative");
  const EvolveOutcome outcome =
      evolve(context.engine(), context.region, args.atom_id, args.neighbors, args.max_distance);
  return {{"importance", f32_to_json(outcome.importance)}, {"links_added", outcome.links_added}};
}

}  // namespace

const McpTool kMcpUpdateTool = {
    .name = "mem_update",
    .description =
        "Replace a stored atom's JSONB payload in place, preserving its id, edges, and embedding. Errors if "
        "the atom is absent or immutable. To change the recallable text (which drives the embedding), forget "
        "and re-remember.",
    .hints = {.destructive = true, .idempotent = true},
    .input_schema = update_input,
    .output_schema = update_output,
    .call = call_update,
};

const McpTool kMcpEvolveTool = {
    .name = "mem_evolve",
    .description = "Recompute neighbor links and stored importance for an atom.",
    .hints = {.destructive = true},
    .input_schema = evolve_input,
    .output_schema = evolve_output,
    .call = call_evolve,
};

}  // namespace vorlane
