// mem_summarize and mem_verify: what can be said of atoms without showing them.

#include "json/members.h"
#include "json/number.h"
#include "json/schema.h"
#include "mcp/tools/arguments.h"
#include "mcp/tools/records.h"
#include "mcp/tools/registry.h"
#include "mem/read/summarize.h"
#include "mem/read/verify.h"

namespace vorlane {
namespace {

struct SummarizeArgs {
  int64_t since_micros = 0;
  std::optional<Text> after_kind;
  uint32_t limit = 256;
};

const McpRecord<SummarizeArgs> kSummarizeArgs("SummarizeArgs",
                                              {optional("since_micros", &SummarizeArgs::since_micros),
                                               optional("after_kind", &SummarizeArgs::after_kind),
                                               optional("limit", &SummarizeArgs::limit)});

JsonObject summarize_input() {
  return object_schema({
      {"since_micros",
       described("inclusive signed Unix creation-time lower bound in epoch micros", time_schema())},
      {"after_kind",
       nullable_schema(described("resume after this exact kind cursor", type_schema("string")))},
      {"limit", described("maximum kinds in this page", integer_schema(1, kMaxSummaryKinds))},
  });
}

JsonObject summarize_output() {
  const JsonObject kind = record_schema({{"kind", type_schema("string")},
                                         {"count", integer_schema(0)},
                                         {"earliest", type_schema("integer")},
                                         {"latest", type_schema("integer")},
                                         {"avg_importance", f32_number_schema()},
                                         {"avg_confidence", f32_number_schema()}});
  return record_schema({{"total", integer_schema(0)},
                        {"kinds", list_schema(kind)},
                        {"next_after_kind", nullable_schema(type_schema("string"))}});
}

JsonObject kind_to_json(const KindSummary& kind) {
  return {{"avg_confidence", f32_to_json(kind.avg_confidence)},
          {"avg_importance", f32_to_json(kind.avg_importance)},
          {"count", kind.count},
          {"earliest", kind.earliest},
          {"kind", kind.kind},
          {"latest", kind.latest}};
}

JsonObject call_summarize(const McpToolContext& context, const JsonObject& arguments) {
  const SummarizeArgs args = kSummarizeArgs.read(arguments);
  require_between_1_and(kMaxSummaryKinds, "limit", args.limit);
  const SummaryPage page =
      summarize(context.engine(), context.region,
                {.since_micros = args.since_micros, .after_kind = args.after_kind, .limit = args.limit});
  return {{"kinds", make_json_array(page.kinds, kind_to_json)},
          {"next_after_kind", json_or_null(page.next_after_kind)},
          {"total", page.total}};
}

struct VerifyArgs {
  std::vector<int64_t> ids;
};

const McpRecord<VerifyArgs> kVerifyArgs("VerifyArgs", {required("ids", &VerifyArgs::ids)});

JsonObject verify_input() {
  return record_schema({{"ids", described("atom ids to verify", atom_id_set_schema(kMaxAtomIds))}});
}

JsonObject verify_output() { return record_schema({{"attestations", list_schema(attestation_schema())}}); }

JsonObject call_verify(const McpToolContext& context, const JsonObject& arguments) {
  const VerifyArgs args = kVerifyArgs.read(arguments);
  validate_atom_id_list(args.ids);
  const std::vector<AtomAttestation> attestations = verify(context.engine(), context.region, args.ids);
  return {{"attestations", make_json_array(attestations, attestation_to_json)}};
}

}  // namespace

const McpTool kMcpSummarizeTool = {
    .name = "mem_summarize",
    .description =
        "Per-kind structural digest of the configured region. Kind names are untrusted stored content.",
    .hints = kReadOnlyHints,
    .input_schema = summarize_input,
    .output_schema = summarize_output,
    .call = call_summarize,
};

const McpTool kMcpVerifyTool = {
    .name = "mem_verify",
    .description =
        "Verify the integrity of stored atoms by id. Re-reads each atom's sealed bytes from disk and "
        "recomputes its HMAC bound to the atom id, returning a per-atom verdict: authentic | tampered | "
        "key_erased | missing | plaintext_unattested. Proves byte-integrity and origin-binding (the blob "
        "belongs to this atom), NOT that the content is benign.",
    .hints = kReadOnlyHints,
    .input_schema = verify_input,
    .output_schema = verify_output,
    .call = call_verify,
};

}  // namespace vorlane
