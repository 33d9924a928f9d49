#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "json/value.h"
#include "mem/edges/edge.h"

namespace vorlane {

struct AtomAttestation;
struct AtomHit;

// The records of the engine that several tools take or return, each beside its schema. So an atom or an edge
// looks the same wherever it comes from.

JsonObject time_schema();  // microseconds before or after 1970
JsonObject atom_id_schema();
JsonObject atom_id_set_schema(size_t most);  // and at least one

JsonObject hit_to_json(const AtomHit& hit);
JsonArray hits_to_json(std::span<const AtomHit> hits);
JsonObject hit_schema();
JsonObject hit_list_schema();

JsonArray edges_to_json(std::span<const EdgeRecord> edges);
JsonObject edge_schema();

JsonObject attestation_to_json(const AtomAttestation& attestation);
JsonObject attestation_schema();

EdgeKind edge_kind_argument(std::string_view name);  // throws `InvalidArguments`
JsonObject edge_kind_schema();

JsonObject payload_filter_schema();

}  // namespace vorlane
