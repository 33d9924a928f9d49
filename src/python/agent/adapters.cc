#include "python/agent/adapters.h"

#include "json/write.h"
#include "python/agent/completion.h"
#include "python/agent/members.h"
#include "python/binding/call_python.h"
#include "python/json.h"

namespace vorlane {
namespace {

class PyLlmAdapter : public LlmClient {
 public:
  explicit PyLlmAdapter(PyObject* object)
      : model_id_(required_attribute<std::string>(object, "model_id")), target_(share(object)) {}

  CompletionResponse complete(const CompletionRequest& request, const StopCheck&) override {
    try {
      return run_callback([&] {
        const PyRef result =
            call_method(target_.get(), "complete", llm_request_to_python(request, model_id_));
        return from_python<CompletionResponse>(result.get());
      });
    } catch (const CallbackError& error) {
      throw LlmError(LlmError::Backend, error.what());
    }
  }

  std::string_view model_id() const override { return model_id_; }

  uint64_t count_tokens(std::span<const Message> messages) const override {
    try {
      return run_callback([&] {
        const PyRef count = optional_attribute(target_.get(), "count_tokens");
        if (!count) return estimate_tokens(messages);
        return from_python<uint64_t>(call_function(count.get(), to_python(messages)).get());
      });
    } catch (const CallbackError&) {
      return estimate_tokens(messages);
    }
  }

 private:
  const std::string model_id_;
  const KeptRef target_;
};

PyRef subject_dict(const VerifyRequest& request) {
  const auto pair = [](const Evidence& evidence) {
    return tuple_to_python(evidence.source, evidence.content);
  };
  return make_dict({{"kind", to_python(to_string(request.kind))},
                    {"goal", goal_dict(request.goal)},
                    {"tool_calls", to_python(request.tool_calls)},
                    {"evidence", make_list(request.evidence, pair)}});
}

Verdict parse_verdict(PyObject* result) {
  if (PyBool_Check(result) || is_numpy_bool(result)) return {from_python<bool>(result)};
  if (!PyDict_Check(result)) raise(PyExc_ValueError, "verify() must return a bool or {satisfied, reason}");
  const Dict dict(result);
  return {dict.require<bool>("satisfied", "verify() result"), if_present<Text>(dict, "reason").value_or("")};
}

ScoreResult parse_score(PyObject* result) {
  if (!PyDict_Check(result))
    raise(PyExc_ValueError, "score() must return {satisfied, score, reason?, cell?, terminal?}");
  const Dict dict(result);
  return {.satisfied = dict.require<bool>("satisfied", "score() result"),
          .score = dict.require<double>("score", "score() result"),
          .reason = if_present<Text>(dict, "reason").value_or(""),
          .cell = if_present<Text>(dict, "cell").value_or(""),
          .terminal = if_present<bool>(dict, "terminal").value_or(false)};
}

std::optional<Attestation> find_attestation(PyObject* object) {
  const PyRef id = optional_attribute(object, "checker_id");
  const PyRef version = optional_attribute(object, "checker_version");
  if (!id || !version) return std::nullopt;
  return Attestation{from_python<Text>(id.get()), from_python<Text>(version.get())};
}

template <class Work>
auto ask_verifier(Work work) {
  try {
    return run_callback(work);
  } catch (const CallbackError& error) {
    throw VerifierError(error.what());
  }
}

class PyVerifierAdapter : public Verifier {
 public:
  explicit PyVerifierAdapter(PyObject* object)
      : attestation_(find_attestation(object)), target_(share(object)) {}

  Verdict verify(const VerifyRequest& request) override {
    return ask_verifier([&] { return call_verify(request); });
  }

  ScoreResult score(const VerifyRequest& request) override {
    return ask_verifier([&] {
      if (const PyRef score = optional_attribute(target_.get(), "score"))
        return parse_score(call_function(score.get(), subject_dict(request)).get());
      const Verdict verdict = call_verify(request);
      return ScoreResult{verdict.satisfied, verdict.satisfied ? 1.0 : 0.0, verdict.reason};
    });
  }

  std::optional<Attestation> attestation() const override { return attestation_; }

  // One that has no second look agrees.
  std::optional<bool> cross_check(const VerifyRequest& request) override {
    return ask_verifier([&] {
      const PyRef check = optional_attribute(target_.get(), "cross_check");
      return !check || from_python<bool>(call_function(check.get(), subject_dict(request)).get());
    });
  }

 private:
  Verdict call_verify(const VerifyRequest& request) const {
    return parse_verdict(call_method(target_.get(), "verify", subject_dict(request)).get());
  }

  const std::optional<Attestation> attestation_;
  const KeptRef target_;
};

JsonValue read_input_schema(PyObject* tool) {
  const PyRef schema = optional_attribute(tool, "input_schema");
  return schema ? from_python<JsonValue>(schema.get()) : JsonObject();
}

class PyTool : public Tool {
 public:
  explicit PyTool(PyObject* object)
      : spec_{required_attribute<Text>(object, "name"), required_attribute<Text>(object, "description"),
              read_input_schema(object)},
        target_(share(object)) {}

  ToolSpec spec() const override { return spec_; }

  std::string call(const JsonValue& arguments, const StopCheck&) override {
    try {
      return run_callback([&] {
        const PyRef result = call_method(target_.get(), "call", arguments);
        if (PyUnicode_Check(result.get())) return from_python<std::string>(result.get());
        return render_json_text(from_python<JsonValue>(result.get()));
      });
    } catch (const CallbackError& error) {
      throw ToolError::failed(spec_.name, error.what());
    }
  }

 private:
  const ToolSpec spec_;
  const KeptRef target_;
};

}  // namespace

std::shared_ptr<LlmClient> adapt_llm(PyObject* object) { return std::make_shared<PyLlmAdapter>(object); }

std::shared_ptr<Verifier> adapt_verifier(PyObject* object) {
  return std::make_shared<PyVerifierAdapter>(object);
}

std::unique_ptr<Tool> adapt_tool(PyObject* object) { return std::make_unique<PyTool>(object); }

PyRef goal_dict(const Goal& goal) {
  return make_dict({{"prompt", to_python(goal.prompt)},
                    {"acceptance_criteria", to_python(goal.acceptance_criteria)},
                    {"constraints", to_python(goal.constraints)},
                    {"target", to_python(goal.target)}});
}

}  // namespace vorlane
