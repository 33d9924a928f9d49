#include "python/memory/policy.h"

#include "python/json.h"

namespace vorlane {
namespace {

template <class Policy, class... Members>
EvictionPolicy make_policy(Members... members) {
  return Policy{std::move(members)...};
}

template <class Policy, class... Members>
FunctionDefinition define_policy(const char* signature, const char* doc) {
  constexpr EvictionPolicy (*make)(Members...) = make_policy<Policy, Members...>;
  return define_function<make>(signature, doc, METH_STATIC);
}

}  // namespace

ClassDefinition describe_eviction_policy() {
  return {
      .name = "EvictionPolicy",
      .doc = "A selective-forgetting policy for `Memory.evict`.",
      .methods = {
          define_policy<EvictStale, int64_t>(
              "stale(older_than_micros)", "Atoms that are older than so many microseconds, recalled or not."),
          define_policy<EvictLru, float>(
              "lru(keep_fraction)",
              "Keep the share `keep_fraction` (above 0, at most 1) that was used last; drop the\n"
              "rest. Only recalls since the engine was opened count as use."),
          define_policy<EvictExpired>("expired()", "Atoms whose `expires_at` TTL has lapsed."),
          define_policy<EvictLowImportance, float, float>(
              "low_importance(importance_threshold, confidence_threshold)", "Atoms below both thresholds."),
          define_policy<EvictPurgeRegion>("purge_region()",
                                          "Wipe the whole region (including immutable atoms)."),
          define_policy<EvictPredicateMatch, JsonValue>(
              "predicate_match(predicate)",
              "Atoms whose payload contains `predicate` (JSONB containment): `{}` matches every\n"
              "dict, and `None` every atom without a payload."),
      }};
}

}  // namespace vorlane
