// mem_edges, mem_link and mem_unlink: the edges between atoms.

#include <cmath>

#include "json/schema.h"
#include "mcp/tools/arguments.h"
#include "mcp/tools/records.h"
#include "mcp/tools/registry.h"
#include "mem/edges/fetch_edges.h"
#include "mem/edges/link.h"

namespace vorlane {
namespace {

constexpr uint32_t kMaxPageEdges = 500;
constexpr char kEndsMustBePositive[] = "src and dst must be positive integers";

// Names one edge: the one to remove, or the last that the caller has already.
struct EdgeKeyArgs {
  int64_t src;
  int64_t dst;
  Text kind;

  bool ends_are_positive() const { return src >= 1 && dst >= 1; }
  EdgeKey checked_key() const { return {src, dst, edge_kind_argument(kind)}; }
};

const McpField<EdgeKeyArgs> kSrc = required("src", &EdgeKeyArgs::src);
const McpField<EdgeKeyArgs> kDst = required("dst", &EdgeKeyArgs::dst);
const McpField<EdgeKeyArgs> kKind = required("kind", &EdgeKeyArgs::kind);

const McpRecord<EdgeKeyArgs> kEdgeCursorArgs("EdgeCursorArgs", {kSrc, kDst, kKind});
const McpRecord<EdgeKeyArgs> kUnlinkArgs("UnlinkArgs", {kSrc, kDst, kKind});

void read_argument(const JsonValue& value, EdgeKeyArgs& into) { kEdgeCursorArgs.read_nested(value, into); }

JsonObject edge_key_schema() {
  return record_schema({{"src", atom_id_schema()}, {"dst", atom_id_schema()}, {"kind", edge_kind_schema()}});
}

JsonObject edge_key_to_json(const EdgeKey& key) {
  return {{"dst", key.dst}, {"kind", edge_kind_name(key.kind)}, {"src", key.src}};
}

struct EdgesArgs {
  std::optional<int64_t> src;
  std::optional<int64_t> dst;
  std::optional<Text> kind;
  std::optional<EdgeKeyArgs> after;
  uint32_t limit = 50;
};

const McpRecord<EdgesArgs> kEdgesArgs("EdgesArgs",
                                      {optional("src", &EdgesArgs::src), optional("dst", &EdgesArgs::dst),
                                       optional("kind", &EdgesArgs::kind),
                                       optional("after", &EdgesArgs::after),
                                       optional("limit", &EdgesArgs::limit)});

JsonObject edges_input() {
  return object_schema(
      {{"src", nullable_schema(atom_id_schema())},
       {"dst", nullable_schema(atom_id_schema())},
       {"kind", nullable_schema(described("edge kind", edge_kind_schema()))},
       {"after", nullable_schema(edge_key_schema())},
       {"limit", described("maximum edges (default 50)", integer_schema(1, kMaxPageEdges))}});
}

JsonObject edges_output() {
  return record_schema(
      {{"edges", list_schema(edge_schema())}, {"next_after", nullable_schema(edge_key_schema())}});
}

EdgeQuery checked_query(const EdgesArgs& args) {
  require_argument(args.src.value_or(1) >= 1 && args.dst.value_or(1) >= 1,
                   "edge endpoint ids must be positive integers");
  require_between_1_and(kMaxPageEdges, "limit", args.limit);
  EdgeQuery query = {.limit = args.limit};
  if (args.src) query.src = std::vector{*args.src};
  if (args.dst) query.dst = std::vector{*args.dst};
  if (args.kind) query.kind = edge_kind_argument(*args.kind);
  if (args.after) {
    require_argument(args.after->ends_are_positive(), "edge cursor endpoint ids must be positive integers");
    query.after = args.after->checked_key();
  }
  return query;
}

JsonObject call_edges(const McpToolContext& context, const JsonObject& arguments) {
  const EdgeQuery query = checked_query(kEdgesArgs.read(arguments));
  const EdgePage page = edge_page(context.engine(), context.region, query);
  JsonObject result = {{"next_after", page.next ? JsonValue(edge_key_to_json(*page.next)) : nullptr}};
  result.set("edges", edges_to_json(page.edges));
  return result;
}

struct LinkArgs : EdgeKeyArgs {
  float weight = 1;
  std::optional<JsonValue> evidence;
};

const McpRecord<LinkArgs> kLinkArgs("LinkArgs", {kSrc, kDst, kKind, optional("weight", &LinkArgs::weight),
                                                 optional("evidence", &LinkArgs::evidence)});

JsonObject link_input() {
  return object_schema({{"src", atom_id_schema()},
                        {"dst", atom_id_schema()},
                        {"kind", edge_kind_schema()},
                        {"weight", f32_number_schema()},
                        {"evidence", described("untrusted evidence stored with the edge")}},
                       {"src", "dst", "kind"});
}

JsonObject link_output() { return record_schema({{"status", const_schema("linked")}}); }

JsonObject call_link(const McpToolContext& context, const JsonObject& arguments) {
  const LinkArgs args = kLinkArgs.read(arguments);
  require_argument(args.ends_are_positive(), kEndsMustBePositive);
  require_argument(std::isfinite(args.weight), "weight must be finite");
  const EdgeRecord edge = {args.src, args.dst, edge_kind_argument(args.kind), args.weight, args.evidence};
  link(context.engine(), context.region, edge);
  return {{"status", "linked"}};
}

JsonObject unlink_output() { return record_schema({{"removed", type_schema("boolean")}}); }

JsonObject call_unlink(const McpToolContext& context, const JsonObject& arguments) {
  const EdgeKeyArgs args = kUnlinkArgs.read(arguments);
  require_argument(args.ends_are_positive(), kEndsMustBePositive);
  const EdgeKey edge = args.checked_key();
  return {{"removed", unlink(context.engine(), context.region, edge)}};
}

}  // namespace

const McpTool kMcpEdgesTool = {
    .name = "mem_edges",
    .description =
        "Inspect typed edges whose two endpoints are live atoms in the configured region. Filter by source, "
        "destination, or kind and resume with the returned cursor. Evidence is untrusted stored content.",
    .hints = kReadOnlyHints,
    .input_schema = edges_input,
    .output_schema = edges_output,
    .call = call_edges,
};

const McpTool kMcpLinkTool = {
    .name = "mem_link",
    .description =
        "Create or replace a directed edge between two memory atoms in the configured region. Optional "
        "evidence is untrusted stored content.",
    .hints = {.destructive = true, .idempotent = true},
    .input_schema = link_input,
    .output_schema = link_output,
    .call = call_link,
};

const McpTool kMcpUnlinkTool = {
    .name = "mem_unlink",
    .description = "Remove one exact directed edge between two live atoms in the configured region.",
    .hints = {.destructive = true, .idempotent = true},
    .input_schema = edge_key_schema,
    .output_schema = unlink_output,
    .call = call_unlink,
};

}  // namespace vorlane
