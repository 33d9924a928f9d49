#include "python/agent/adapters.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "python/agent/completion.h"
#include "python/binding/lock.h"
#include "python/interpreter.h"
#include "support/failure.h"

namespace vorlane {
namespace {

// The adapters are called as an agent calls them: without the interpreter lock.
class Adapters : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    start_interpreter();
    PyRun_SimpleString(
        "from types import SimpleNamespace as Object\n"
        "def throw(exception): raise exception\n");
  }

  static PyRef evaluate(const std::string& expression) {
    PyObject* const names = PyModule_GetDict(PyImport_AddModule("__main__"));
    return checked(PyRun_String(expression.c_str(), Py_eval_input, names, names));
  }

  static std::string repr(const PyRef& object) {
    return from_python<std::string>(checked(PyObject_Repr(object.get())).get());
  }

  // What `call` returns, or the text of its failure.
  static std::string outcome(const std::function<std::string()>& call) {
    std::string result;
    const std::string failure = failure_of([&] { result = without_lock(call); });
    if (!PyErr_ExceptionMatches(PyExc_KeyboardInterrupt)) return result + failure;
    PyErr_Clear();
    return "interrupted";
  }

  static std::shared_ptr<LlmClient> model(const std::string& members) {
    return adapt_llm(evaluate("Object(model_id='m', " + members + ")").get());
  }
};

TEST_F(Adapters, ModelsAnswerWithTextsOrDicts) {
  const std::pair<std::string, std::string> cases[] = {
      {"'done'", "done 0 stop"},
      {"{'tool_calls': [{'name': 'f'}]}", " 1 tool_use"},
      {"{'tool_calls': [{'name': 'f'}], 'finish_reason': 'STOP', 'usage': None}", " 1 stop"},
      {"{'usage': {'input_tokens': 1, 'output_tokens': 2, 'cost_usd': 3}}", " 0 stop 1+2 3"},
      {"{'usage': {'input_tokens': 1, 'output_tokens': 2, 'cost_usd': -0.5}}", " 0 stop 1+2 -1"},
      {"{'usage': {'input_tokens': 1, 'output_tokens': 2, 'cost_usd': True}}", " 0 stop 1+2 -1"},
      {"{'usage': {'input_tokens': 1, 'output_tokens': 2, 'cost_usd': 'x'}}", " 0 stop 1+2 -1"},
      {"{'usage': {'input_tokens': True, 'output_tokens': 2}}", " 0 stop"},
      {"{'usage': {'input_tokens': 1, 'output_tokens': 2**32}}", " 0 stop"},
      {"repr(request)",
       "{'messages': [{'role': 'tool', 'call_id': '1', 'content': 'no', 'is_error': True}], 'tools': [], "
       "'tool_choice': 'auto', 'max_tokens': None, 'temperature': 0.699999988079071, 'effort': None, "
       "'output_schema': None, 'stop': [], 'seed': None, 'model_id': 'm'} 0 stop"},
      {"42", "llm backend error: ValueError: complete() result (str or dict) must be a dict"},
      {"throw(OSError('down'))", "llm backend error: OSError: down"},
      {"throw(KeyboardInterrupt)", "interrupted"}};
  const CompletionRequest request{.messages = {Message::tool_failure("1", "no")}, .temperature = 0.7F};
  for (const auto& [result, expected] : cases) {
    const auto client = model("complete=lambda request: " + result);
    const auto ask = [&] {
      const auto [content, calls, usage, reason] = client->complete(request, never_stop);
      std::string text = fmt::format("{} {} {}", content.view(), calls.size(), to_string(reason));
      if (usage)
        text +=
            fmt::format(" {}+{} {}", usage->input_tokens, usage->output_tokens, usage->cost_usd.value_or(-1));
      return text;
    };
    EXPECT_EQ(outcome(ask), expected) << result;
  }
}

TEST_F(Adapters, TokensAreEstimatedWhereAModelCannotCountThem) {
  const std::vector<Message> messages = {Message::user("0123456789"), Message::user("01")};
  const std::pair<const char*, const char*> cases[] = {
      {"", "3"},
      {"count_tokens=len", "2"},
      {"count_tokens=lambda _: -1", "3"},
      {"count_tokens=lambda _: 1 / 0", "3"},
      {"count_tokens=lambda _: throw(KeyboardInterrupt)", "interrupted"}};
  for (const auto& [members, expected] : cases) {
    const auto client = model(members);
    EXPECT_EQ(outcome([&] { return std::to_string(client->count_tokens(messages)); }), expected) << members;
  }
}

TEST_F(Adapters, VerifiersScoreAndCrossCheck) {
  const std::pair<std::string, std::string> cases[] = {
      {"verify=lambda _: True, cross_check=None", "true 1  |false 1"},
      {"verify=lambda subject: {'satisfied': False, 'reason': repr(subject)}",
       "false 0 {'kind': 'rank', 'goal': {'prompt': 'p', 'acceptance_criteria': ['a'], 'constraints': [], "
       "'target': None}, 'tool_calls': [], 'evidence': [('candidate', '7')]} |false 1"},
      {"score=lambda _: dict(satisfied=True, score=7, cell='c', terminal=True), cross_check=lambda _: False",
       "true 7  c|true 0"},
      {"verify=lambda _: {'reason': ''}", "verifier failed: ValueError: verify() result missing 'satisfied'"},
      {"verify=lambda _: 1",
       "verifier failed: ValueError: verify() must return a bool or {satisfied, reason}"},
      {"score=lambda _: {'satisfied': True}", "verifier failed: ValueError: score() result missing 'score'"},
      {"verify=lambda _: True, cross_check=lambda _: 1",
       "verifier failed: TypeError: 'int' object is not an instance of 'bool'"},
      {"verify=lambda _: throw(KeyboardInterrupt)", "interrupted"}};
  const VerifyRequest request{VerifyKind::Rank, {"p", {"a"}}, {}, {{"candidate", "7"}}};
  for (const auto& [members, expected] : cases) {
    const auto verifier = adapt_verifier(evaluate("Object(" + members + ")").get());
    const auto ask = [&] {
      const auto [satisfied, score, reason, cell, terminal] = verifier->score(request);
      const bool agrees = verifier->cross_check_batch({&request, 1}).at(0);
      return fmt::format("{} {} {} {}|{} {:d}", satisfied, score, reason.view(), cell.view(), terminal,
                         agrees);
    };
    EXPECT_EQ(outcome(ask), expected) << members;
  }
  EXPECT_TRUE(adapt_verifier(evaluate("Object(checker_id='', checker_version='1')").get())->attestation());
  EXPECT_FALSE(adapt_verifier(evaluate("Object(checker_id=1, checker_version=None)").get())->attestation());
}

TEST_F(Adapters, ToolsReturnTextsOrJson) {
  const std::pair<std::string, std::string> cases[] = {
      {"args['q']", "a b"},
      {"{'b': args, 'a': None}", R"({"a":null,"b":{"q":"a b"}})"},
      {"{1}", "tool t failed: TypeError: Object of type set is not JSON serializable"},
      {"throw(RuntimeError('no'))", "tool t failed: RuntimeError: no"},
      {"throw(KeyboardInterrupt)", "interrupted"}};
  for (const auto& [result, expected] : cases) {
    const auto tool =
        adapt_tool(evaluate("Object(name='t', description='', call=lambda args: " + result + ")").get());
    EXPECT_EQ(outcome([&] { return tool->call(JsonObject{{"q", "a b"}}, never_stop); }), expected);
  }
}

TEST_F(Adapters, FailuresAreShownAsDicts) {
  EXPECT_EQ(repr(llm_error_dict(LlmError::http(503, "busy", std::nullopt))),
            "{'status': 503, 'retry_after': None, 'kind': 'http', 'message': 'busy', 'pre_dispatch': False, "
            "'retryable': True}");
  EXPECT_EQ(repr(llm_error_dict(LlmError(LlmError::Unsupported, "no"))),
            "{'kind': 'unsupported_request', 'message': 'no', 'pre_dispatch': True, 'retryable': False}");
}

}  // namespace
}  // namespace vorlane
