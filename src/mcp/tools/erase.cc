// mem_evict and mem_forget: atoms go, by a policy or by their ids.

#include <fmt/format.h>

#include <cmath>

#include "json/members.h"
#include "json/schema.h"
#include "mcp/rpc.h"
#include "mcp/tools/arguments.h"
#include "mcp/tools/records.h"
#include "mcp/tools/registry.h"
#include "mem/erase/evict.h"
#include "mem/erase/forget.h"
#include "mem/read_limits.h"

namespace vorlane {
namespace {

// An atom may be too large for any request to read, and then fails every recall that meets it. So erasing,
// which shows nothing of what it reads, is not limited.
constexpr uint64_t kNoReadLimit = UINT64_MAX;

// Immutable atoms go only when whoever started the server allows it, and the caller names the region.
void require_protected_erasure(const McpToolContext& context, std::string_view operation,
                               const std::optional<Text>& confirm_region) {
  if (!context.allow_protected_memory_erasure)
    refuse_arguments(fmt::format("{} is disabled; restart with --allow-protected-memory-erasure", operation));
  if (!confirm_region || *confirm_region != context.region)
    refuse_arguments(fmt::format("confirm_region must exactly equal '{}'", context.region));
}

// Each of these reads the members that stand beside "policy".

EvictionPolicy read_stale(const McpToolContext&, const JsonObject& members) {
  static const McpRecord<EvictStale> kArgs("Stale",
                                           {required("older_than_micros", &EvictStale::older_than_micros)});
  const EvictStale policy = kArgs.read(members);
  require_argument(policy.older_than_micros >= 1, "older_than_micros must be positive");
  return policy;
}

EvictionPolicy read_lru(const McpToolContext&, const JsonObject& members) {
  static const McpRecord<EvictLru> kArgs("Lru", {required("keep_fraction", &EvictLru::keep_fraction)});
  const EvictLru policy = kArgs.read(members);
  require_argument(policy.keep_fraction > 0 && policy.keep_fraction <= 1,
                   "keep_fraction must be finite and greater than 0 through 1");
  return policy;
}

EvictionPolicy read_expired(const McpToolContext&, const JsonObject& members) {
  static const McpRecord<EvictExpired> kArgs("Expired", {});
  return kArgs.read(members);
}

EvictionPolicy read_low_importance(const McpToolContext&, const JsonObject& members) {
  static const McpRecord<EvictLowImportance> kArgs(
      "LowImportance", {required("importance_threshold", &EvictLowImportance::importance_threshold),
                        required("confidence_threshold", &EvictLowImportance::confidence_threshold)});
  const EvictLowImportance policy = kArgs.read(members);
  require_argument(std::isfinite(policy.importance_threshold) && policy.confidence_threshold >= 0 &&
                       policy.confidence_threshold <= 1,
                   "thresholds must be finite and confidence_threshold must be between 0 and 1");
  return policy;
}

EvictionPolicy read_purge_region(const McpToolContext& context, const JsonObject& members) {
  struct Args {
    Text confirm_region;
  };
  static const McpRecord<Args> kArgs("PurgeRegion", {required("confirm_region", &Args::confirm_region)});
  require_protected_erasure(context, "purge_region", kArgs.read(members).confirm_region);
  return EvictPurgeRegion{};
}

EvictionPolicy read_predicate_match(const McpToolContext&, const JsonObject& members) {
  struct Args {
    JsonObject predicate;
  };
  static const McpRecord<Args> kArgs("PredicateMatch", {required("predicate", &Args::predicate)});
  JsonObject predicate = kArgs.read(members).predicate;
  require_argument(!predicate.empty(), "predicate must contain at least one property");
  return EvictPredicateMatch{std::move(predicate)};
}

struct PolicyReader {
  std::string_view tag;
  EvictionPolicy (*read)(const McpToolContext& context, const JsonObject& members);
};

constexpr PolicyReader kPolicyReaders[] = {
    {"stale", read_stale},
    {"lru", read_lru},
    {"expired", read_expired},
    {"low_importance", read_low_importance},
    {"purge_region", read_purge_region},
    {"predicate_match", read_predicate_match},
};

const PolicyReader& find_policy_reader(const JsonValue* tag) {
  require_argument(tag != nullptr, "missing field `policy`");
  require_argument(tag->kind() != JsonValue::Number, "invalid type: number, expected variant identifier");
  if (tag->kind() != JsonValue::String) refuse_type(*tag, "variant identifier");
  std::vector<std::string_view> tags;
  for (const PolicyReader& reader : kPolicyReaders) {
    if (tag->string() == reader.tag) return reader;
    tags.push_back(reader.tag);
  }
  refuse_arguments(
      fmt::format("unknown variant `{}`, expected {}", tag->string().view(), list_of_names(tags)));
}

JsonObject evict_input() {
  const auto policy = [](std::string_view tag) { return JsonMember{"policy", const_schema(tag)}; };
  const JsonObject share = {{"type", "number"}, {"exclusiveMinimum", 0}, {"maximum", 1}};
  const JsonObject region = described("must exactly equal the configured region", non_empty_string_schema());
  const JsonObject predicate = {{"type", "object"}, {"minProperties", 1}};
  const JsonArray variants = {
      record_schema({policy("stale"), {"older_than_micros", integer_schema(1, kMaxSafeInteger)}}),
      record_schema({policy("lru"), {"keep_fraction", share}}),
      record_schema({policy("expired")}),
      record_schema({policy("low_importance"),
                     {"importance_threshold", f32_number_schema()},
                     {"confidence_threshold", fraction_schema()}}),
      record_schema({policy("purge_region"), {"confirm_region", region}}),
      record_schema({policy("predicate_match"), {"predicate", predicate}}),
  };
  return {{"type", "object"}, {"oneOf", variants}};
}

JsonObject evict_output() { return record_schema({{"removed", integer_schema(0)}}); }

JsonObject call_evict(const McpToolContext& context, const JsonObject& arguments) {
  const PolicyReader& reader = find_policy_reader(arguments.find("policy"));
  JsonObject members = arguments;
  members.erase("policy");
  const EvictionPolicy policy = reader.read(context, members);
  const ReadLimitScope reads(kNoReadLimit);
  return {{"removed", evict(context.engine(), context.region, policy)}};
}

struct ForgetArgs {
  std::vector<int64_t> ids;
  bool force = false;
  bool cascade_dependents = false;
  std::optional<Text> confirm_region;
};

const McpRecord<ForgetArgs> kForgetArgs("ForgetArgs",
                                        {required("ids", &ForgetArgs::ids),
                                         optional("force", &ForgetArgs::force),
                                         optional("cascade_dependents", &ForgetArgs::cascade_dependents),
                                         optional("confirm_region", &ForgetArgs::confirm_region)});

JsonObject forget_input() {
  const JsonObject flag = type_schema("boolean");
  const JsonObject schema = object_schema(
      {{"ids", described("atom ids to forget", atom_id_set_schema(kMaxAtomIds))},
       {"force", described("also forget immutable atoms (default false)", flag)},
       {"cascade_dependents",
        described("also forget the reverse derived_from closure atomically (default false)", flag)},
       {"confirm_region", nullable_schema(described("required with force; must equal the configured region",
                                                    non_empty_string_schema()))}},
      {"ids"});
  return with_members(schema, {{"if", present_schema("force", const_schema(true))},
                               {"then", present_schema("confirm_region", non_empty_string_schema())}});
}

JsonObject forget_output() {
  const JsonObject slot = record_schema({{"slot", integer_schema(0)},
                                         {"atomId", atom_id_schema()},
                                         {"oldGen", integer_schema(0)},
                                         {"newGen", integer_schema(0)}});
  return record_schema({{"cryptographicErasure", type_schema("boolean")},
                        {"rowsDeleted", type_schema("integer")},
                        {"erasedCount", type_schema("integer")},
                        {"slotsErased", list_schema(slot)},
                        {"immutableSkipped", list_schema(atom_id_schema())},
                        {"algorithm", type_schema("string")},
                        {"wrappedKeySize", type_schema("integer")},
                        {"fsync", type_schema("boolean")},
                        {"readbackConfirmed", type_schema("boolean")},
                        {"scopeCaveat", type_schema("string")}});
}

JsonObject slot_to_json(const SlotErasure& slot) {
  return {{"atomId", slot.atom_id}, {"newGen", slot.new_gen}, {"oldGen", slot.old_gen}, {"slot", slot.slot}};
}

JsonObject receipt_to_json(const ErasureReceipt& receipt) {
  return {{"cryptographicErasure", receipt.cryptographic_erasure},
          {"rowsDeleted", receipt.rows_deleted},
          {"erasedCount", receipt.erased_count},
          {"slotsErased", make_json_array(receipt.slots_erased, slot_to_json)},
          {"immutableSkipped", JsonArray(receipt.immutable_skipped.begin(), receipt.immutable_skipped.end())},
          {"algorithm", receipt.algorithm},
          {"wrappedKeySize", receipt.wrapped_key_size},
          {"fsync", receipt.fsync},
          {"readbackConfirmed", receipt.readback_confirmed},
          {"scopeCaveat", receipt.scope_caveat}};
}

JsonObject call_forget(const McpToolContext& context, const JsonObject& arguments) {
  const ForgetArgs args = kForgetArgs.read(arguments);
  validate_atom_id_list(args.ids);
  if (args.force) require_protected_erasure(context, "force", args.confirm_region);
  const auto erase = args.cascade_dependents ? forget_with_dependents : forget;
  const ReadLimitScope reads(kNoReadLimit);
  return receipt_to_json(erase(context.engine(), context.region, args.ids, Force{args.force}));
}

}  // namespace

const McpTool kMcpEvictTool = {
    .name = "mem_evict",
    .description =
        "Selectively forget atoms in the configured region. On an encrypted region this is irreversible "
        "cryptographic erasure. `purge_region` also erases immutable atoms and requires both a server opt-in "
        "and exact region confirmation.",
    .hints = {.destructive = true},
    .input_schema = evict_input,
    .output_schema = evict_output,
    .call = call_evict,
};

const McpTool kMcpForgetTool = {
    .name = "mem_forget",
    .description =
        "Forget specific atoms by id and return a verifiable erasure receipt. On an encrypted region this is "
        "irreversible cryptographic erasure (each atom's key is destroyed); on a plaintext region it is a "
        "logical delete (the receipt's cryptographicErasure is false). `cascade_dependents` also forgets "
        "every region-local atom derived from a target; an immutable atom anywhere in that closure refuses "
        "the whole cascade unless `force` is set. Without a cascade, immutable targets are skipped. `force` "
        "requires a server opt-in and exact region confirmation.",
    .hints = {.destructive = true, .idempotent = true},
    .input_schema = forget_input,
    .output_schema = forget_output,
    .call = call_forget,
};

}  // namespace vorlane
