#include "python/memory/records.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "base/float_digits.h"
#include "base/quote.h"
#include "python/json.h"

namespace vorlane {
namespace {

// 0.5, 1.0, 1e-5, 1.5e16. The value must be finite.
std::string debug_float(float value) {
  const FloatDigits split(value);
  const int exponent = split.point() - 1;
  if (value == 0 || (exponent >= -4 && exponent < 16)) {
    const std::string plain = split.plain_text();
    return plain.find('.') == plain.npos ? plain + ".0" : plain;
  }
  const std::string_view digits = split.digits();
  return fmt::format("{}{}{}{}e{}", split.negative() ? "-" : "", digits[0], digits.size() > 1 ? "." : "",
                     digits.substr(1), exponent);
}

template <class T, class Show>
std::string debug_optional(const std::optional<T>& value, Show show) {
  return value ? fmt::format("Some({})", show(*value)) : "None";
}

std::string show_hit(const AtomHit& hit) {
  return fmt::format("AtomHit(id={}, kind={}, importance={:.4f}, relevance={})", hit.id,
                     debug_quote(hit.kind), hit.importance, debug_optional(hit.relevance, debug_float));
}

std::string show_outcome(const RememberOutcome& outcome) {
  return fmt::format("RememberOutcome(id={}, inserted={})", outcome.id, outcome.inserted);
}

// Two classes show the same of a region.
template <class Record>
struct RegionClass {
  static uint16_t dim(const Record& region) { return region.model.dim; }
  static std::string_view metric(const Record& region) { return metric_name(region.model.metric); }
  static std::string_view model_id(const Record& region) { return region.model.id; }

  static std::string show(const Record& region) {
    return fmt::format("{}(name={}, dim={}, metric={}, encrypted={}, model_id={})",
                       name_of(Instance<Record>::type), debug_quote(region.name), dim(region),
                       debug_quote(metric(region)), region.encrypted, debug_quote(model_id(region)));
  }

  static ClassDefinition describe(const char* name, const char* doc) {
    return {.name = name,
            .doc = doc,
            .properties = {define_field<&Record::name, Record>("name"), define_property<dim>("dim"),
                           define_property<metric>("metric"),
                           define_field<&Record::encrypted, Record>("encrypted"),
                           define_property<model_id>("model_id", "The model the region records.")},
            .repr = BoundMethod<show>::repr};
  }
};

MemoryRegionInfo region_of(const RegionInventory& entry) { return {entry.region}; }

std::string show_inventory(const RegionInventory& entry) {
  return fmt::format("MemoryRegionInventory(region={}, live_atoms={}, unavailable={})",
                     debug_quote(entry.region.name), debug_optional(entry.live_atoms, std::identity()),
                     debug_optional(entry.unavailable, debug_quote));
}

std::string show_report(const ReembedReport& report) {
  return fmt::format(
      "ReembedReport(atoms_migrated={}, model_id={}, ann_rebuilt={}, similarity_edges_rewoven={}, "
      "similarity_edges_cleared={})",
      report.atoms_migrated, debug_quote(report.model_id), report.ann_rebuilt,
      report.similarity_edges_rewoven, report.similarity_edges_cleared);
}

std::string show_receipt(const ErasureReceipt& receipt) {
  return fmt::format("ErasureReceipt(cryptographic_erasure={}, erased_count={}, rows_deleted={})",
                     receipt.cryptographic_erasure, receipt.erased_count, receipt.rows_deleted);
}

std::string show_slot(const SlotErasure& erasure) {
  return fmt::format("SlotErasure(slot={}, atom_id={}, old_gen={}, new_gen={})", erasure.slot,
                     erasure.atom_id, erasure.old_gen, erasure.new_gen);
}

std::string_view verdict_of(const AtomAttestation& attestation) { return verdict_name(attestation.verdict); }

std::string show_attestation(const AtomAttestation& attestation) {
  return fmt::format("AtomAttestation(atom_id={}, verdict={})", attestation.atom_id, verdict_of(attestation));
}

}  // namespace

ClassDefinition describe_atom_hit() {
  return {
      .name = "AtomHit",
      .doc = "A fetched or recalled atom with explicit stored and query-time metadata.",
      .properties =
          {
              define_field<&AtomHit::id, AtomHit>("id"),
              define_field<&AtomHit::kind, AtomHit>("kind"),
              define_field<&AtomHit::text>("text"),
              define_field<&AtomHit::importance, AtomHit>("importance"),
              define_field<&AtomHit::confidence, AtomHit>("confidence"),
              define_field<&AtomHit::relevance>(
                  "relevance", "Only compares the hits of one call: a threshold belongs on `distance`."),
              define_field<&AtomHit::distance>(
                  "distance", "Between its vector and that of the question, by the metric of the region."),
              define_field<&AtomHit::graph_depth>(
                  "graph_depth",
                  "How many edges it is away from a ranked hit, if `graph_expand` has found it."),
              define_field<&AtomHit::created_at, AtomHit>("created_at", "Microseconds since 1970."),
              define_field<&AtomHit::expires_at, AtomHit>("expires_at", "Microseconds since 1970."),
              define_field<&AtomHit::immutable, AtomHit>("immutable"),
              define_field<&AtomHit::payload>("payload"),
          },
      .repr = BoundMethod<show_hit>::repr};
}

ClassDefinition describe_remember_outcome() {
  return {.name = "RememberOutcome",
          .doc = "The stable result of an idempotent remember operation.",
          .properties = {define_field<&RememberOutcome::id>("id"),
                         define_field<&RememberOutcome::inserted>("inserted",
                                                                  "False: an earlier call has stored it.")},
          .repr = BoundMethod<show_outcome>::repr};
}

ClassDefinition describe_region_identity() {
  return RegionClass<RegionIdentity>::describe("RegionIdentity",
                                               "What a region records about itself, read from its row.");
}

ClassDefinition describe_region_info() {
  return RegionClass<MemoryRegionInfo>::describe(
      "MemoryRegionInfo", "Persisted region inventory returned by `MemoryMaintenance.regions`.");
}

ClassDefinition describe_region_inventory() {
  return {.name = "MemoryRegionInventory",
          .doc = "One region and its live-atom count from an inventory pass under one\nkey-lifecycle guard.",
          .properties = {define_property<region_of>("region"),
                         define_field<&RegionInventory::live_atoms>("live_atoms"),
                         define_field<&RegionInventory::unavailable>("unavailable",
                                                                     "Why its atoms could not be counted.")},
          .repr = BoundMethod<show_inventory>::repr};
}

ClassDefinition describe_reembed_report() {
  return {.name = "ReembedReport",
          .doc = "Report from `Memory.reembed_region`: what the migration did, and did not do.",
          .properties =
              {
                  define_field<&ReembedReport::atoms_migrated>("atoms_migrated"),
                  define_field<&ReembedReport::model_id>("model_id"),
                  define_field<&ReembedReport::ann_rebuilt>("ann_rebuilt"),
                  define_field<&ReembedReport::similarity_edges_rewoven>("similarity_edges_rewoven"),
                  define_field<&ReembedReport::similarity_edges_cleared>("similarity_edges_cleared"),
              },
          .repr = BoundMethod<show_report>::repr};
}

ClassDefinition describe_erasure_receipt() {
  return {
      .name = "ErasureReceipt",
      .doc = "Receipt from `Memory.forget`: what was (cryptographically) erased.",
      .properties =
          {
              define_field<&ErasureReceipt::cryptographic_erasure>("cryptographic_erasure",
                                                                   "Whether the region is encrypted."),
              define_field<&ErasureReceipt::rows_deleted>("rows_deleted"),
              define_field<&ErasureReceipt::erased_count>(
                  "erased_count", "How many keys were destroyed. Atoms of a plaintext region have none."),
              define_field<&ErasureReceipt::immutable_skipped>("immutable_skipped"),
              define_field<&ErasureReceipt::algorithm>("algorithm"),
              define_field<&ErasureReceipt::readback_confirmed>("readback_confirmed"),
              define_field<&ErasureReceipt::scope_caveat>("scope_caveat"),
              define_field<&ErasureReceipt::slots_erased>(
                  "slots_erased", "Per-atom proof of key destruction (slot Live -> Tombstone at a new gen)."),
              define_field<&ErasureReceipt::wrapped_key_size>("wrapped_key_size"),
              define_field<&ErasureReceipt::fsync>("fsync"),
          },
      .repr = BoundMethod<show_receipt>::repr};
}

ClassDefinition describe_slot_erasure() {
  return {
      .name = "SlotErasure",
      .doc = "One atom's key slot proven destroyed (Live -> Tombstone) by `Memory.forget`.",
      .properties = {define_field<&SlotErasure::slot>("slot"), define_field<&SlotErasure::atom_id>("atom_id"),
                     define_field<&SlotErasure::old_gen>("old_gen"),
                     define_field<&SlotErasure::new_gen>("new_gen")},
      .repr = BoundMethod<show_slot>::repr};
}

ClassDefinition describe_atom_attestation() {
  return {.name = "AtomAttestation",
          .doc = "One atom's integrity verdict from `Memory.verify`.",
          .properties =
              {
                  define_field<&AtomAttestation::atom_id>("atom_id"),
                  define_property<verdict_of>("verdict"),
                  define_field<&AtomAttestation::aad_bound>("aad_bound"),
                  define_field<&AtomAttestation::key_slot>("key_slot"),
                  define_field<&AtomAttestation::key_gen>("key_gen"),
              },
          .repr = BoundMethod<show_attestation>::repr};
}

PyRef edges_to_python(std::span<const EdgeRecord> edges) {
  return make_list(edges, [](const EdgeRecord& edge) {
    return make_dict({{"src", to_python(edge.src)},
                      {"dst", to_python(edge.dst)},
                      {"kind", to_python(edge_kind_name(edge.kind))},
                      {"weight", to_python(edge.weight)},
                      {"evidence", to_python(edge.evidence)}});
  });
}

EdgeKind edge_kind_from_py(std::string_view word) {
  const std::string name = ascii_lower(word);
  if (const auto kind = find_edge_kind(name)) return *kind;
  raise(PyExc_ValueError,
        fmt::format("unknown edge kind '{}' "
                    "(causes|contradicts|refines|precedes|supersedes|derived_from|depends_on|similar_to)",
                    name));
}

}  // namespace vorlane
