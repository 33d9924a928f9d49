#pragma once

#include "json/value.h"
#include "mcp/generation.h"

namespace vorlane {

struct McpToolContext;

// Every atom is a resource, memory://atom/{id}, and there are no others.

// The result of `resources/templates/list`.
JsonObject list_resource_templates();

// The result of `resources/read`. Throws `McpError`, in the form that the generation has for it.
JsonObject read_resource(const McpToolContext& context, const JsonValue& params, McpGeneration generation);

// The blocks by which the result of a tool points to an atom, or to each of an array, from `hit_to_json`.
JsonObject atom_resource_link(const JsonValue& hit);
JsonArray build_atom_resource_links(const JsonValue& hits);

}  // namespace vorlane
