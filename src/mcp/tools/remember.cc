// mem_remember and mem_remember_batch: new atoms.

#include "mem/write/remember.h"

#include <fmt/format.h>

#include <cmath>
#include <unordered_set>

#include "base/utf8.h"
#include "json/members.h"
#include "json/schema.h"
#include "mcp/rpc.h"
#include "mcp/tools/arguments.h"
#include "mcp/tools/records.h"
#include "mcp/tools/registry.h"
#include "mem/write/remember_keyed.h"

namespace vorlane {
namespace {

constexpr size_t kMaxKeyCharacters = 256;
constexpr size_t kMaxBatchAtoms = 1000;

// One atom as a caller gives it. These members stand beside the tool's own, in the same object.
struct AtomArgs {
  Text text;
  Text kind = "fact";
  JsonValue payload;
  std::optional<float> importance;
  std::optional<float> confidence;
  std::optional<int64_t> expires_at;
  std::optional<int64_t> created_at;
  bool immutable = false;
};

template <class Args>
McpRecord<Args> atom_record(std::string_view name, std::initializer_list<McpField<Args>> own) {
  std::vector<McpField<Args>> fields = {required("text", &AtomArgs::text),
                                        optional("kind", &AtomArgs::kind),
                                        optional("payload", &AtomArgs::payload),
                                        optional("importance", &AtomArgs::importance),
                                        optional("confidence", &AtomArgs::confidence),
                                        optional("expires_at", &AtomArgs::expires_at),
                                        optional("created_at", &AtomArgs::created_at),
                                        optional("immutable", &AtomArgs::immutable)};
  fields.insert(fields.end(), own);
  return {name, std::move(fields), McpRecordForm::Long};
}

JsonObject atom_input_properties() {
  return {
      {"text", described("the content to remember", non_empty_string_schema())},
      {"kind", described("atom kind (default 'fact')", non_empty_string_schema())},
      {"payload", described("arbitrary JSON stored with the atom")},
      {"importance", nullable_schema(f32_number_schema())},
      {"confidence", nullable_schema(described("confidence 0..1 (default 1)", fraction_schema()))},
      {"expires_at", nullable_schema(described("TTL: epoch micros after which the atom is stale",
                                               integer_schema(0, kMaxSafeInteger)))},
      {"created_at", nullable_schema(described(
                         "signed event time in Unix epoch micros (default: current time)", time_schema()))},
      {"immutable",
       described("protect from eviction except purge_region (default false)", type_schema("boolean"))},
  };
}

NewAtom checked_atom(const AtomArgs& args) {
  NewAtom atom = {.kind = args.kind,
                  .text = args.text,
                  .payload = args.payload,
                  .importance = args.importance.value_or(0),
                  .confidence = args.confidence.value_or(1),
                  .created_at = args.created_at,
                  .expires_at = args.expires_at,
                  .immutable = args.immutable};
  require_not_blank("text", atom.text);
  require_not_blank("kind", atom.kind);
  require_argument(std::isfinite(atom.importance), "importance must be finite");
  require_argument(atom.confidence >= 0 && atom.confidence <= 1,
                   "confidence must be finite and between 0 and 1");
  require_argument(atom.expires_at.value_or(0) >= 0, "expires_at must be non-negative");
  return atom;
}

JsonObject key_schema(std::string_view description) {
  return described(description, with_members(non_empty_string_schema(), {{"maxLength", kMaxKeyCharacters}}));
}

void validate_idempotency_key(std::string_view key) {
  require_not_blank("idempotency_key", key);
  if (count_scalars(key) > kMaxKeyCharacters)
    refuse_arguments(fmt::format("idempotency_key must be at most {} characters", kMaxKeyCharacters));
}

struct RememberArgs : AtomArgs {
  std::optional<Text> idempotency_key;
  std::vector<int64_t> sources;
  std::optional<JsonValue> evidence;
};

const auto kRememberArgs =
    atom_record<RememberArgs>("RememberArgs", {optional("idempotency_key", &RememberArgs::idempotency_key),
                                               optional("sources", &RememberArgs::sources),
                                               optional("evidence", &RememberArgs::evidence)});

JsonObject remember_input() {
  const JsonObject sources =
      with_members(list_schema(atom_id_schema()), {{"maxItems", kMaxAtomIds}, {"uniqueItems", true}});
  const JsonObject own = {
      {"idempotency_key",
       nullable_schema(key_schema("stable retry key; changed inputs with the same key are rejected"))},
      {"sources", described("source atom ids recorded atomically as derived_from edges", sources)},
      {"evidence", described("untrusted evidence stored on each derived_from edge")}};
  return with_members(object_schema(with_members(atom_input_properties(), own), {"text"}),
                      {{"if", present_schema("evidence", {{"not", type_schema("null")}})},
                       {"then", present_schema("sources", {{"minItems", 1}})}});
}

JsonObject remember_output() {
  return record_schema(
      {{"id", atom_id_schema()}, {"status", const_schema("stored")}, {"inserted", type_schema("boolean")}});
}

Provenance checked_provenance(const RememberArgs& args) {
  if (args.sources.empty())
    require_argument(!args.evidence, "evidence requires at least one source atom");
  else
    validate_atom_id_list(args.sources);
  return {args.sources, args.evidence};
}

JsonObject call_remember(const McpToolContext& context, const JsonObject& arguments) {
  const RememberArgs args = kRememberArgs.read(arguments);
  const Provenance provenance = checked_provenance(args);
  const std::optional<Text>& key = args.idempotency_key;
  if (key) validate_idempotency_key(*key);
  const NewAtom atom = checked_atom(args);
  const RememberOutcome outcome =
      key ? remember_if_absent_keyed(context.engine(), context.region, atom, *key, provenance)
          : RememberOutcome{remember(context.engine(), context.region, atom, provenance), true};
  return {{"id", outcome.id}, {"inserted", outcome.inserted}, {"status", "stored"}};
}

struct KeyedAtomArgs : AtomArgs {
  Text idempotency_key;
};

const auto kKeyedAtomArgs = atom_record<KeyedAtomArgs>(
    "KeyedAtomArgs", {required("idempotency_key", &KeyedAtomArgs::idempotency_key)});

void read_argument(const JsonValue& value, KeyedAtomArgs& into) { kKeyedAtomArgs.read_nested(value, into); }

struct RememberBatchArgs {
  std::vector<KeyedAtomArgs> atoms;
};

const McpRecord<RememberBatchArgs> kRememberBatchArgs("RememberBatchArgs",
                                                      {required("atoms", &RememberBatchArgs::atoms)});

JsonObject batch_input() {
  const JsonObject own = {{"idempotency_key", key_schema("stable retry key, unique within this batch")}};
  const JsonObject entry =
      object_schema(with_members(atom_input_properties(), own), {"text", "idempotency_key"});
  return record_schema(
      {{"atoms", with_members(list_schema(entry, kMaxBatchAtoms), {{"uniqueItems", true}})}});
}

JsonObject batch_output() {
  const JsonObject outcome =
      record_schema({{"id", described("new atom id, or the original id on replay", atom_id_schema())},
                     {"inserted", described("true when this call created the atom; false on replay",
                                            type_schema("boolean"))}});
  return record_schema({{"results", list_schema(outcome, kMaxBatchAtoms)}});
}

std::vector<KeyedAtom> checked_entries(std::span<const KeyedAtomArgs> atoms) {
  if (atoms.empty() || atoms.size() > kMaxBatchAtoms)
    refuse_arguments(fmt::format("atoms must contain between 1 and {} entries", kMaxBatchAtoms));
  std::vector<KeyedAtom> entries;
  std::unordered_set<std::string_view> keys;
  for (const KeyedAtomArgs& atom : atoms) {
    validate_idempotency_key(atom.idempotency_key);
    require_argument(keys.insert(atom.idempotency_key).second,
                     "idempotency_key values must be distinct within a batch");
    entries.push_back({checked_atom(atom), atom.idempotency_key});
  }
  return entries;
}

JsonObject outcome_to_json(const RememberOutcome& outcome) {
  return {{"id", outcome.id}, {"inserted", outcome.inserted}};
}

JsonObject call_batch(const McpToolContext& context, const JsonObject& arguments) {
  const std::vector<KeyedAtom> entries = checked_entries(kRememberBatchArgs.read(arguments).atoms);
  const std::vector<RememberOutcome> outcomes =
      remember_if_absent_keyed_batch(context.engine(), context.region, entries);
  return {{"results", make_json_array(outcomes, outcome_to_json)}};
}

}  // namespace

const McpTool kMcpRememberTool = {
    .name = "mem_remember",
    .description =
        "Store a memory for later recall. An idempotency key makes retries atomic and rejects changed "
        "inputs; optional source ids create derived_from provenance in the same transaction.",
    .hints = {.destructive = false},
    .input_schema = remember_input,
    .output_schema = remember_output,
    .call = call_remember,
};

const McpTool kMcpRememberBatchTool = {
    .name = "mem_remember_batch",
    .description =
        "Store many memories atomically with one idempotency key per entry. Identical retries return the "
        "original ids; changed reuse of any key rejects the whole batch without writing.",
    .hints = {.destructive = false},
    .input_schema = batch_input,
    .output_schema = batch_output,
    .call = call_batch,
};

}  // namespace vorlane
