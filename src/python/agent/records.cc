#include "python/agent/records.h"

#include <fmt/format.h>

#include "base/quote.h"
#include "python/binding/choice.h"

namespace vorlane {
namespace {

using Texts = std::vector<Text>;

// For a record whose constructor takes its members as they are.
template <class Record, class... Members>
Record make_record(Members... members) {
  return {std::move(members)...};
}

template <class Record, class... Members>
ConstructorDefinition define_record(const char* signature) {
  constexpr Record (*make)(Members...) = make_record<Record, Members...>;
  return define_constructor<make>(signature);
}

Goal make_goal(Text prompt, std::optional<Texts> acceptance_criteria, std::optional<Texts> constraints,
               std::optional<Text> target) {
  return {prompt, acceptance_criteria.value_or(Texts()), constraints.value_or(Texts()), target};
}

Task make_task(Text description, std::string_view status, uint32_t attempts, std::optional<Text> last_error) {
  return {description, parse_task_status(status), attempts, last_error};
}

std::string show_goal(const Goal& goal) { return fmt::format("Goal(prompt={})", debug_quote(goal.prompt)); }

std::string show_task(const Task& task) {
  return fmt::format("Task(description={}, status={})", debug_quote(task.description),
                     to_string(task.status));
}

std::string show_self_model(const SelfModel& self_model) {
  return fmt::format("SelfModel(identity={})", debug_quote(self_model.identity));
}

std::string show_check(const CoInstantiationCheck& check) {
  return fmt::format("CoInstantiationCheck(action_id={}, verdict={})", debug_quote(check.action_id),
                     to_string(check.verdict));
}

std::string show_chain_report(const ChainReport& report) {
  return fmt::format("ChainReport(valid={}, total_checks={}, breaches={})", report.valid(),
                     report.total_checks, report.breaches.size());
}

bool is_valid(const ChainReport& report) { return report.valid(); }

PyRef breaches(const ChainReport& report) {
  return make_list(report.breaches,
                   [](const ChainBreach& breach) { return tuple_to_python(breach.atom, breach.reason); });
}

TraceEvictionPolicy keep_last_n(uint64_t n) { return KeepLastTraces{n}; }
TraceEvictionPolicy by_age(int64_t older_than_micros) { return EvictTracesByAge{older_than_micros}; }
TraceEvictionPolicy by_total_cost(double max_cost_usd) { return EvictTracesByCost{max_cost_usd}; }

}  // namespace

GoalStatus parse_goal_status(std::string_view word) {
  constexpr Choice<GoalStatus> kChoices[] = {{"active", GoalStatus::Active},
                                             {"achieved", GoalStatus::Achieved},
                                             {"abandoned", GoalStatus::Abandoned}};
  return choose(word, kChoices, "goal status", "active|achieved|abandoned");
}

TaskStatus parse_task_status(std::string_view word) {
  constexpr Choice<TaskStatus> kChoices[] = {{"pending", TaskStatus::Pending},
                                             {"in_progress", TaskStatus::InProgress},
                                             {"inprogress", TaskStatus::InProgress},
                                             {"done", TaskStatus::Done},
                                             {"failed", TaskStatus::Failed}};
  return choose(word, kChoices, "task status", "pending|in_progress|done|failed");
}

VerifiedKind parse_verified_kind(std::string_view word) {
  constexpr Choice<VerifiedKind> kChoices[] = {{"construction", VerifiedKind::Construction},
                                               {"lemma", VerifiedKind::Lemma}};
  return choose(word, kChoices, "verified kind", "construction|lemma");
}

ClassDefinition describe_goal() {
  return {
      .name = "Goal",
      .doc = "A crystallized goal: what \"done\" means plus the bounds to respect.",
      .properties = {define_field<&Goal::prompt>("prompt"),
                     define_field<&Goal::acceptance_criteria>("acceptance_criteria"),
                     define_field<&Goal::constraints>("constraints"), define_field<&Goal::target>("target")},
      .repr = BoundMethod<show_goal>::repr,
      .constructor = define_constructor<make_goal>(
          "Goal(prompt, *, acceptance_criteria=None, constraints=None, target=None)")};
}

ClassDefinition describe_task() {
  return {.name = "Task",
          .doc = "A subtask in the plan DAG.",
          .properties = {define_field<&Task::description>("description"),
                         define_word<&Task::status>("status"), define_field<&Task::attempts>("attempts"),
                         define_field<&Task::last_error>("last_error")},
          .repr = BoundMethod<show_task>::repr,
          .constructor = define_constructor<make_task>(
              "Task(description, *, status='pending', attempts=0, last_error=None)")};
}

ClassDefinition describe_hypothesis() {
  return {.name = "Hypothesis",
          .doc = "A candidate approach, not yet committed; `refines` a goal.",
          .properties = {define_field<&Hypothesis::summary>("summary"),
                         define_field<&Hypothesis::confidence>("confidence")},
          .constructor = define_record<Hypothesis, Text, float>("Hypothesis(summary, confidence=1.0)")};
}

ClassDefinition describe_reflection() {
  return {.name = "Reflection",
          .doc = "A critique/insight note, linked to what it was `derived_from`.",
          .properties = {define_field<&Reflection::insight>("insight"),
                         define_field<&Reflection::confidence>("confidence")},
          .constructor = define_record<Reflection, Text, float>("Reflection(insight, confidence=1.0)")};
}

ClassDefinition describe_evidence() {
  return {
      .name = "Evidence",
      .doc = "An observation or tool result, linked to what it was `derived_from`.",
      .properties = {define_field<&Evidence::source>("source"), define_field<&Evidence::content>("content")},
      .constructor = define_record<Evidence, Text, Text>("Evidence(source, content)")};
}

ClassDefinition describe_self_model() {
  return {.name = "SelfModel",
          .doc = "The agent's functional self-model: who it is and the goal it serves.",
          .properties = {define_field<&SelfModel::identity>("identity"),
                         define_field<&SelfModel::goal_ref>("goal_ref")},
          .repr = BoundMethod<show_self_model>::repr,
          .constructor =
              define_record<SelfModel, Text, std::optional<AtomId>>("SelfModel(identity, *, goal_ref=None)")};
}

ClassDefinition describe_check() {
  using Check = CoInstantiationCheck;
  return {
      .name = "CoInstantiationCheck",
      .doc =
          "One co-instantiation check: an action's structural provenance to the goal and\n"
          "its constraint compliance. `verdict`/hashes are derived; the hashes are\n"
          "stamped when `record_check` writes it into the chain.",
      .properties = {define_field<&Check::version>("version"), define_field<&Check::action_id>("action_id"),
                     define_field<&Check::goal_ref>("goal_ref"),
                     define_field<&Check::self_model_ref>("self_model_ref"),
                     define_field<&Check::has_provenance>("has_provenance"),
                     define_field<&Check::constraints_satisfied>("constraints_satisfied"),
                     define_word<&Check::verdict>("verdict"),
                     define_field<&Check::drift_count>("drift_count"),
                     define_field<&Check::drift_bound>("drift_bound"),
                     define_field<&Check::timestamp_micros>("timestamp_micros"),
                     define_field<&Check::prev_hash>("prev_hash"),
                     define_field<&Check::this_hash>("this_hash")},
      .repr = BoundMethod<show_check>::repr,
      .constructor = define_record<Check, Text, AtomId, AtomId, bool, bool, uint32_t, uint32_t>(
          "CoInstantiationCheck(action_id, goal_ref, self_model_ref, has_provenance, constraints_satisfied, "
          "drift_count, drift_bound)")};
}

ClassDefinition describe_chain_report() {
  return {.name = "ChainReport",
          .doc = "Result of replaying the audit chain; `breaches` are `(atom_id, reason)`.",
          .properties = {define_property<is_valid>("valid"),
                         define_field<&ChainReport::total_checks>("total_checks"),
                         define_property<breaches>("breaches")},
          .repr = BoundMethod<show_chain_report>::repr};
}

ClassDefinition describe_verified_export() {
  return {
      .name = "VerifiedExport",
      .doc = "A checker-verified artifact exported for independent re-checking.",
      .properties = {define_field<&VerifiedExport::atom>("atom"), define_word<&VerifiedExport::kind>("kind"),
                     define_field<&VerifiedExport::score>("score"),
                     define_field<&VerifiedExport::artifact>("artifact"),
                     define_field<&VerifiedExport::checker_id>("checker_id"),
                     define_field<&VerifiedExport::checker_version>("checker_version"),
                     define_field<&VerifiedExport::checked_at_micros>("checked_at_micros")}};
}

ClassDefinition describe_trace_eviction_policy() {
  return {
      .name = "TraceEvictionPolicy",
      .doc = "How `BeliefGraph.evict_traces` selects `llm_trace` atoms to forget.",
      .methods = {define_function<keep_last_n>("keep_last_n(n)",
                                               "Keep the `n` newest traces; delete the rest.", METH_STATIC),
                  define_function<by_age>("by_age(older_than_micros)",
                                          "Delete traces older than so many microseconds.", METH_STATIC),
                  define_function<by_total_cost>(
                      "by_total_cost(max_cost_usd)",
                      "Keep newest traces within cumulative `max_cost_usd`; delete the rest.", METH_STATIC)}};
}

}  // namespace vorlane
