#include "mcp/tools/records.h"

#include "json/members.h"
#include "json/number.h"
#include "json/schema.h"
#include "mcp/rpc.h"
#include "mcp/tools/arguments.h"
#include "mem/atoms/atom_hit.h"
#include "mem/read/verify.h"

namespace vorlane {
namespace {

// One of the names of an enumeration, which counts from 0 to `last`.
template <class Enum, class Name>
JsonObject enum_schema(Enum last, Name name) {
  JsonArray names;
  for (int value = 0; value <= static_cast<int>(last); ++value)
    names.push_back(name(static_cast<Enum>(value)));
  return {{"type", "string"}, {"enum", names}};
}

}  // namespace

JsonObject time_schema() { return integer_schema(-kMaxSafeInteger, kMaxSafeInteger); }
JsonObject atom_id_schema() { return integer_schema(1, kMaxSafeInteger); }

JsonObject atom_id_set_schema(size_t most) {
  return with_members(list_schema(atom_id_schema(), most), {{"uniqueItems", true}});
}

JsonObject hit_to_json(const AtomHit& hit) {
  JsonObject members = {{"confidence", f32_to_json(hit.confidence)},
                        {"created_at", hit.created_at},
                        {"distance", f32_to_json(hit.distance)},
                        {"expires_at", json_or_null(hit.expires_at)},
                        {"graph_depth", json_or_null(hit.graph_depth)},
                        {"id", hit.id},
                        {"immutable", hit.immutable},
                        {"importance", f32_to_json(hit.importance)},
                        {"kind", hit.kind},
                        {"relevance", f32_to_json(hit.relevance)},
                        {"text", hit.text}};
  members.set("payload", hit.payload);
  return members;
}

JsonArray hits_to_json(std::span<const AtomHit> hits) { return make_json_array(hits, hit_to_json); }

JsonObject hit_schema() {
  JsonObject schema = record_schema({
      {"id", atom_id_schema()},
      {"kind", type_schema("string")},
      {"text", type_schema("string")},
      {"importance",
       described("persisted atom importance, independent of query ranking", f32_number_schema())},
      {"confidence", described("persisted confidence assigned when the atom was stored", fraction_schema())},
      {"relevance", nullable_schema(described(
                        "fused ranking relevance; null for unranked fetches and graph-only expansion hits",
                        f32_number_schema()))},
      {"distance",
       nullable_schema(described("vector distance from the query; null when no query ranking was performed",
                                 f32_number_schema()))},
      {"graph_depth",
       nullable_schema(described("graph-expansion hop count; null for ranked seeds and unranked fetches",
                                 integer_schema(1)))},
      {"created_at",
       described("signed creation time in microseconds since the Unix epoch", type_schema("integer"))},
      {"expires_at",
       nullable_schema(described("expiration time in epoch microseconds; null when the atom does not expire",
                                 integer_schema(0)))},
      {"immutable", type_schema("boolean")},
      {"payload", described("arbitrary JSON stored with the atom")},
  });
  // What a recall adds when it is asked to.
  JsonObject& properties = schema.find("properties")->object();
  properties.set("derived_from", described("source atom ids (present when provenance requested)",
                                           list_schema(atom_id_schema())));
  properties.set("attestation", attestation_schema());
  return schema;
}

JsonObject hit_list_schema() { return list_schema(hit_schema()); }

JsonArray edges_to_json(std::span<const EdgeRecord> edges) {
  return make_json_array(edges, [](const EdgeRecord& edge) {
    return JsonObject{{"dst", edge.dst},
                      {"evidence", json_or_null(edge.evidence)},
                      {"kind", edge_kind_name(edge.kind)},
                      {"src", edge.src},
                      {"weight", f32_to_json(edge.weight)}};
  });
}

JsonObject edge_schema() {
  return record_schema({{"src", atom_id_schema()},
                        {"dst", atom_id_schema()},
                        {"kind", edge_kind_schema()},
                        {"weight", f32_number_schema()},
                        {"evidence", JsonObject()}});
}

JsonObject attestation_to_json(const AtomAttestation& attestation) {
  return {{"aadBound", attestation.aad_bound},
          {"atomId", attestation.atom_id},
          {"keyGen", json_or_null(attestation.key_gen)},
          {"keySlot", json_or_null(attestation.key_slot)},
          {"verdict", verdict_name(attestation.verdict)}};
}

JsonObject attestation_schema() {
  return record_schema({{"atomId", atom_id_schema()},
                        {"verdict", enum_schema(AtomVerdict::PlaintextUnattested, verdict_name)},
                        {"aadBound", type_schema("boolean")},
                        {"keySlot", nullable_integer_schema()},
                        {"keyGen", nullable_integer_schema()}});
}

EdgeKind edge_kind_argument(std::string_view name) {
  if (const std::optional<EdgeKind> kind = find_edge_kind(name)) return *kind;
  refuse_arguments("unknown edge kind '" + std::string(name) + "'");
}

JsonObject edge_kind_schema() { return enum_schema(EdgeKind::SimilarTo, edge_kind_name); }

JsonObject payload_filter_schema() {
  return nullable_schema(described("JSONB containment filter on payload", type_schema("object")));
}

}  // namespace vorlane
