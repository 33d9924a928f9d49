#include "python/agent/graph.h"

#include <cmath>

#include "ai/graph/goals.h"
#include "ai/graph/notes.h"
#include "ai/graph/self_model.h"
#include "ai/graph/tasks.h"
#include "python/agent/records.h"
#include "python/json.h"
#include "python/memory/memory.h"
#include "python/memory/policy.h"
#include "python/memory/records.h"

namespace vorlane {

// Found by the conversions of lists and optional values.
static PyRef to_python(GoalStatus status) { return to_python(to_string(status)); }
static PyRef to_python(const StoredTask& stored) { return tuple_to_python(stored.id, stored.task); }
static PyRef to_python(const ScoredAtom& atom) { return tuple_to_python(atom.id, atom.text, atom.score); }
static PyRef to_python(const RecordedCall& call) { return tuple_to_python(call.request_hash, call.outcome); }

namespace {

// An operation of the graph as a method, which works without the interpreter lock.
template <auto operation>
struct Unlocked;

template <class Result, class... Parameters, Result (*operation)(const BeliefGraph&, Parameters...)>
struct Unlocked<operation> {
  static Result call(const GraphHandle& handle, std::decay_t<Parameters>... arguments) {
    return handle.run([&](const BeliefGraph& graph) { return operation(graph, arguments...); });
  }
};

template <auto operation>
constexpr auto unlocked = Unlocked<operation>::call;

template <auto operation>
FunctionDefinition define_operation(const char* signature, const char* doc) {
  return define_method<unlocked<operation>>(signature, doc);
}

GraphHandle make_graph(Memory memory, std::string region) { return {memory.shared(), std::move(region)}; }

void set_goal_word(const GraphHandle& graph, AtomId goal_id, std::string_view status) {
  unlocked<set_goal_status>(graph, goal_id, parse_goal_status(status));
}

void set_task_word(const GraphHandle& graph, AtomId id, std::string_view status) {
  unlocked<set_task_status>(graph, id, parse_task_status(status));
}

AtomId add_task_after(const GraphHandle& graph, Task task, std::vector<AtomId> deps, AtomId goal_id) {
  return unlocked<add_task>(graph, task, deps, goal_id);
}

PyRef evidence_pairs(const GraphHandle& graph, AtomId goal_id) {
  return make_list(unlocked<evidence_for_goal>(graph, goal_id), [](const Evidence& evidence) {
    return tuple_to_python(evidence.source, evidence.content);
  });
}

std::vector<ScoredAtom> top_of_kinds(const GraphHandle& graph, std::vector<std::string> kinds, uint64_t k) {
  return unlocked<top_scored>(graph, std::vector<std::string_view>(kinds.begin(), kinds.end()), k);
}

std::vector<AtomHit> recall_narrative(const GraphHandle& graph, Text query, uint64_t k) {
  return unlocked<recall_relevant>(graph, query, k, RecallContext::narrative());
}

void check_self_models(const GraphHandle& graph) { unlocked<verify_self_model_chain>(graph); }

AtomId record_trace(const GraphHandle& graph, Text request_hash, Text model_id, PyObject* response,
                    std::optional<double> cost_usd, PyObject* prompt) {
  return unlocked<record_llm_call>(graph, {request_hash, model_id, from_python<JsonValue>(response), cost_usd,
                                           from_python<std::optional<JsonValue>>(prompt)});
}

AtomId mint(const GraphHandle& graph, AtomId candidate_atom, std::string_view kind, Text checker_id,
            Text checker_version, double score) {
  return unlocked<add_verified_artifact>(graph, candidate_atom, parse_verified_kind(kind),
                                         {checker_id, checker_version}, score);
}

uint64_t evict_atoms(const GraphHandle& handle, EvictionPolicy policy, bool force) {
  return handle.run([&](const BeliefGraph& graph) {
    return force ? evict(graph.engine(), graph.region(), policy) : evict_guarded(graph, policy);
  });
}

uint64_t evict_chosen_traces(const GraphHandle& graph, TraceEvictionPolicy policy) {
  if (const auto* by_cost = std::get_if<EvictTracesByCost>(&policy);
      by_cost && std::isnan(by_cost->max_cost_usd))
    raise(PyExc_ValueError, "max_cost_usd must not be NaN");
  return unlocked<evict_traces>(graph, policy);
}

std::vector<FunctionDefinition> describe_goals_and_tasks() {
  return {
      define_operation<add_goal>("add_goal($self, goal)",
                                 "Store a goal, which never changes; returns its id."),
      define_operation<get_goal>("get_goal($self, id)", "The goal with that id, or `None`."),
      define_operation<get_goal_status>("get_goal_status($self, goal_id)",
                                        "The goal's status; `None` if it never had one."),
      define_method<set_goal_word>("set_goal_status($self, goal_id, status)",
                                   "`status` is active|achieved|abandoned."),
      define_method<add_task_after>(
          "add_task($self, task, deps, goal_id)",
          "Store a task of a goal that waits for the tasks `deps`; returns its id."),
      define_operation<get_task>("get_task($self, id)", "The task with that id, or `None`."),
      define_operation<update_task>("update_task($self, id, task)", "Replace all fields of a task."),
      define_method<set_task_word>("set_task_status($self, id, status)",
                                   "`status` is pending|in_progress|done|failed."),
      define_operation<record_task_failure>("record_task_failure($self, id, error)",
                                            "Mark a task as failed with that error, and count the attempt."),
      define_operation<tasks>("tasks($self)", "All tasks of the region as `(id, task)`, in id order."),
      define_operation<next_unblocked_tasks>(
          "next_unblocked_tasks($self)", "Pending tasks whose every dependency is `done` (a pure DAG walk)."),
  };
}

std::vector<FunctionDefinition> describe_notes() {
  return {
      define_operation<add_hypothesis>("add_hypothesis($self, hypothesis, refines_goal)",
                                       "Store an approach to a goal; returns its id."),
      define_operation<add_evidence>("add_evidence($self, evidence, supports)",
                                     "Store evidence for the atom `supports`; returns its id."),
      define_operation<add_reflection>("add_reflection($self, reflection, about)",
                                       "Store a reflection on the atom `about`; returns its id."),
      define_method<evidence_pairs>(
          "evidence_for_goal($self, goal_id)",
          "`(source, content)` evidence for tasks refining `goal_id` (excludes audit atoms)."),
      define_method<recall_narrative>(
          "recall_relevant($self, query, k)",
          "Semantically recall the `k` most relevant evidence/fact/reflection atoms."),
      define_method<evict_atoms>(
          "evict_guarded($self, policy, force=False)",
          "Evict by policy; refuses `purge_region` unless `force=True` (it would destroy\n"
          "the audit/self-model chain). Returns the number removed."),
  };
}

std::vector<FunctionDefinition> describe_chains() {
  return {
      define_operation<set_self_model>("set_self_model($self, self_model)",
                                       "Write the initial self-model (write-once; raises if one exists)."),
      define_operation<supersede_self_model>("supersede_self_model($self, self_model)",
                                             "Append a new self-model version superseding the current head."),
      define_operation<current_self_model>("current_self_model($self)",
                                           "The version that this object has first read or last written."),
      define_operation<current_self_model_id>("current_self_model_id($self)",
                                              "The id of `current_self_model()`."),
      define_method<check_self_models>("verify_self_model_chain($self)",
                                       "Raise `IntegrityError` unless the versions have one head."),
      define_operation<record_check>(
          "record_check($self, check, action_atom)",
          "Record a co-instantiation check as an immutable, hash-linked audit atom."),
      define_operation<has_provenance>(
          "has_provenance($self, action_atom, goal_ref)",
          "True if `action_atom` is structurally anchored to the immutable `goal_ref`."),
      define_operation<verify_chain>(
          "verify_chain($self)",
          "Replay the audit chain, recomputing every hash; breaches are returned as data."),
      define_operation<export_audit_trail>("export_audit_trail($self)",
                                           "All checks as they are stored, in id order."),
  };
}

std::vector<FunctionDefinition> describe_traces_and_artifacts() {
  return {
      define_method<record_trace>(
          "record_llm_call($self, request_hash, model_id, response, cost_usd=None, prompt=None)",
          "Record an LLM call as an immutable `llm_trace` atom (for deterministic replay)."),
      define_operation<load_llm_traces>(
          "load_llm_traces($self)", "Recorded LLM calls as `(request_hash, response)` pairs, in id order."),
      define_operation<llm_model_id>("llm_model_id($self)",
                                     "The model of the newest recorded call, or `None`."),
      define_method<evict_chosen_traces>(
          "evict_traces($self, policy)",
          "Force-delete `llm_trace` atoms by policy (never the audit/self-model)."),
      define_operation<add_candidate>("add_candidate($self, artifact, score)",
                                      "Store a scored artifact; returns its id."),
      define_method<top_of_kinds>("top_scored($self, kinds, k)",
                                  "Top `k` atoms across `kinds` by payload score, as `(id, text, score)`."),
      define_method<mint>(
          "add_verified_artifact($self, candidate_atom, kind, checker_id, checker_version, score)",
          "Mint a checker-verified artifact. `kind` is `construction`|`lemma`; the\n"
          "`checker_id`/`checker_version` form the attestation stamped onto the atom."),
      define_operation<export_verified_artifact>(
          "export_verified_artifact($self, atom)",
          "A minted artifact with its attestation; `None` for any other atom."),
  };
}

}  // namespace

ClassDefinition describe_belief_graph() {
  return {.name = "BeliefGraph",
          .doc = "Typed Belief-and-Goal graph over one memory region.",
          .methods = join_methods({describe_goals_and_tasks(), describe_notes(), describe_chains(),
                                   describe_traces_and_artifacts()}),
          .constructor = define_constructor<make_graph>("BeliefGraph(memory, region)")};
}

}  // namespace vorlane
