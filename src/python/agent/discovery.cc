#include "python/agent/discovery.h"

#include "python/agent/adapters.h"
#include "python/agent/completion.h"
#include "python/agent/records.h"
#include "python/binding/call_python.h"
#include "python/errors.h"
#include "python/json.h"

namespace vorlane {
namespace {

DiscoveryGoal make_discovery_goal(Goal goal, std::string_view kind, double baseline_score,
                                  uint64_t archive_width, uint32_t max_idle_rounds, uint32_t max_mints) {
  return {std::move(goal), parse_verified_kind(kind), baseline_score,
          archive_width,   max_idle_rounds,           max_mints};
}

LlmProposer::Options make_llm_proposer(float temperature, std::optional<uint32_t> max_tokens,
                                       PyObject* artifact_schema, bool plain_json) {
  LlmProposer::Options options{
      .temperature = temperature, .max_tokens = max_tokens, .plain_json = plain_json};
  if (artifact_schema != Py_None) options.artifact_schema = from_python<JsonValue>(artifact_schema);
  return options;
}

CompletionResponse complete(Completer& completer, PyObject* dict) {
  if (completer.thread != std::this_thread::get_id())
    raise(PyExc_SystemError, "a Completer serves only the thread on which propose() was called");
  if (completer.lent == nullptr)
    throw ModuleError(ErrorKind::Programming,
                      "completer is valid only during propose(); it cannot be used afterward");
  auto request = from_python<CompletionRequest>(dict);
  return without_lock([&] { return completer.lent->complete(std::move(request)); });
}

// A `Completer` that works as long as this lives.
class CompleterLoan {
 public:
  explicit CompleterLoan(BudgetedCompleter& completer) : object_(to_python(Completer{&completer})) {}
  ~CompleterLoan() { Instance<Completer>::of(object_.get()).value.lent = nullptr; }

  PyRef object() const { return share(object_.get()); }

 private:
  const PyRef object_;
};

PyRef elite_dict(const Elite& elite) {
  return make_dict({{"atom", to_python(elite.atom_id)},
                    {"artifact", to_python(elite.artifact)},
                    {"score", to_python(elite.score)}});
}

PyRef context_dict(const ProposalContext& context) {
  return make_dict({{"goal", goal_dict(context.goal)},
                    {"elites", make_list(context.elites, elite_dict)},
                    {"system", to_python(context.system.text)}});
}

class PyProposerAdapter : public ProposalOperator {
 public:
  explicit PyProposerAdapter(PyObject* object) : target_(share(object)) {}

  std::vector<JsonValue> propose(const ProposalContext& context, BudgetedCompleter& completer) override {
    try {
      return run_callback([&] {
        const PyRef result =
            call_method(target_.get(), "propose", context_dict(context), CompleterLoan(completer).object());
        if (PyUnicode_Check(result.get()) || !PySequence_Check(result.get()))
          raise(PyExc_ValueError, "propose() must return a list of candidate artifacts");
        return from_python<std::vector<JsonValue>>(result.get());
      });
    } catch (const CallbackError& error) {
      throw ProposeError(error.what());
    }
  }

  // Objects in Python are not asked for repairs.
  std::vector<JsonValue> repair(const ProposalContext&, const RejectedCandidate&,
                                BudgetedCompleter&) override {
    return {};
  }

 private:
  const KeptRef target_;
};

}  // namespace

std::shared_ptr<ProposalOperator> proposer_from_python(PyObject* object) {
  if (Instance<LlmProposer::Options>::is(object))
    return std::make_shared<LlmProposer>(from_python<LlmProposer::Options>(object));
  return std::make_shared<PyProposerAdapter>(object);
}

ClassDefinition describe_discovery_goal() {
  return {
      .name = "DiscoveryGoal",
      .doc =
          "Configures a discovery search: a goal seed, the kind to mint, and the\n"
          "baseline/convergence bounds.",
      .properties = {define_field<&DiscoveryGoal::goal>("goal"), define_word<&DiscoveryGoal::kind>("kind"),
                     define_field<&DiscoveryGoal::baseline_score>("baseline_score"),
                     define_field<&DiscoveryGoal::archive_width>("archive_width"),
                     define_field<&DiscoveryGoal::max_idle_rounds>("max_idle_rounds"),
                     define_field<&DiscoveryGoal::max_mints>("max_mints")},
      .constructor = define_constructor<make_discovery_goal>(
          "DiscoveryGoal(goal, *, kind='construction', baseline_score=0.0, archive_width=16, "
          "max_idle_rounds=5, max_mints=100)")};
}

ClassDefinition describe_llm_proposer() {
  return {.name = "LlmProposer",
          .doc =
              "The built-in LLM proposal operator for discovery: it asks the agent's LLM for\n"
              "candidate artifacts. Configure sampling and the artifact JSON schema.",
          .constructor = define_constructor<make_llm_proposer>(
              "LlmProposer(*, temperature=0.9, max_tokens=None, artifact_schema=None, plain_json=False)")};
}

ClassDefinition describe_completer() {
  return {.name = "Completer",
          .doc =
              "LLM channel for a Python proposal operator; valid only during one `propose`\n"
              "call. The bridge clears it after, so a stashed handle raises (no untracked\ncalls).",
          .methods = {define_method<complete>(
              "complete($self, request)",
              "Run one completion. `request` is a dict (messages/tools/...); returns a dict\n"
              "(content/tool_calls/usage/finish_reason).")}};
}

}  // namespace vorlane
