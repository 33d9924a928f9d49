#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "json/read.h"
#include "json/write.h"
#include "python/binding/call_python.h"
#include "python/binding/definition.h"
#include "python/binding/dict.h"
#include "python/binding/floats.h"
#include "python/errors.h"
#include "python/interpreter.h"
#include "python/json.h"

// Python keeps some of its memory to the end of the process.
extern "C" __attribute__((visibility("default"))) int __lsan_is_turned_off() { return 1; }

namespace vorlane {

struct Named {
  Text name = "new";
};
struct Basket : Named {
  std::optional<float> weight;
  JsonValue label = JsonArray{1, "a"};
  std::vector<int64_t> contents = {1, 2};
};
template <>
inline constexpr bool kIsPythonClass<Basket> = true;

namespace {

class Binding : public testing::Test {
 protected:
  static void SetUpTestSuite() { start_interpreter(); }

  static PyObject* names() { return PyModule_GetDict(PyImport_AddModule("__main__")); }
  static PyRef evaluate(const char* expression) {
    return checked(PyRun_String(expression, Py_eval_input, names(), names()));
  }
  static void run(const char* program) { checked(PyRun_String(program, Py_file_input, names(), names())); }
};

template <class T>
std::string show(const T& value) {
  return fmt::format("{}", value);
}
std::string show(const JsonValue& value) { return render_json_text(value); }
std::string show(const FilePath& path) { return path.bytes; }
std::string show(const Dict& dict) {
  const auto kind = dict.require<std::string>("kind", "atom dict");
  return fmt::format("{} {}", kind, dict.get<float>("weight").value_or(1));
}

using Vector = SecretVector<float>;
using Vectors = std::vector<Vector>;

// The converted value, or the exception that refuses it.
template <class T>
std::string convert(PyObject* object) {
  try {
    return show(from_python<T>(object));
  } catch (const ModuleError& error) {
    return error.what();
  } catch (const PythonError&) {
    PyObject *type, *value, *traceback;
    PyErr_Fetch(&type, &value, &traceback);
    PyErr_NormalizeException(&type, &value, &traceback);
    const PyRef held[] = {adopt(type), adopt(value), adopt(traceback)};
    const PyRef text = checked(PyObject_Str(value));
    return fmt::format("{}: {}", name_of(Py_TYPE(value)), PyUnicode_AsUTF8(text.get()));
  }
}

TEST_F(Binding, ConvertsArguments) {
  run("import array, ctypes, pathlib, numpy as np\n"
      "class Tensor:\n"
      "  def __init__(self, make): self.__array__ = make\n"
      "  def __getitem__(self, i): return [7][i]\n"
      "def stop(): raise KeyboardInterrupt('stop')\n"
      "loop = []; loop += [loop, loop]\n");
  using Pair = std::tuple<uint64_t, std::string>;
  const struct {
    std::string (*convert)(PyObject*);
    const char* expression;
    const char* expected;
  } cases[] = {
      {convert<int64_t>, "-2**63", "-9223372036854775808"},
      {convert<int64_t>, "True", "1"},
      {convert<int64_t>, "-1", "-1"},
      {convert<int64_t>, "2**63", "OverflowError: int too big to convert"},
      {convert<int64_t>, "1.0", "TypeError: 'float' object cannot be interpreted as an integer"},
      {convert<uint64_t>, "2**64 - 1", "18446744073709551615"},
      {convert<uint64_t>, "-1", "OverflowError: can't convert negative int to unsigned"},
      {convert<uint32_t>, "2**32", "OverflowError: out of range integral type conversion attempted"},
      {convert<double>, "-1", "-1"},
      {convert<double>, "'1'", "TypeError: must be real number, not str"},
      {convert<float>, "0.7", "0.7"},
      {convert<float>, "-1e39", "-inf"},
      {convert<bool>, "1", "TypeError: 'int' object is not an instance of 'bool'"},
      {convert<std::string>, "'ä' * 2", "ää"},
      {convert<std::string>, "b''", "TypeError: 'bytes' object is not an instance of 'str'"},
      {convert<std::vector<std::string>>, "('a', 'b')", R"(["a", "b"])"},
      {convert<std::vector<std::string>>, "'ab'", "TypeError: Can't extract `str` to `Vec`"},
      {convert<std::vector<int64_t>>, "range(3)", "[0, 1, 2]"},
      {convert<std::vector<int64_t>>, "{1}", "TypeError: 'set' object is not an instance of 'Sequence'"},
      {convert<std::vector<float>>, "[1, None]", "TypeError: must be real number, not NoneType"},
      {convert<JsonValue>, "{'b': [1.50, None], 'a': 'ü'}", R"({"a":"ü","b":[1.5,null]})"},
      {convert<JsonValue>, "{1: (2**64,), 'a': np.float64(1)}", R"({"1":[18446744073709551616],"a":1.0})"},
      {convert<JsonValue>, "loop", "ValueError: Circular reference detected"},
      {convert<JsonValue>, "None", "null"},
      {convert<JsonValue>, "{1}", "TypeError: Object of type set is not JSON serializable"},
      {convert<JsonValue>, "[float('nan')]", "expected value at line 1 column 2"},
      {convert<Pair>, "(1, 'a')", R"((1, "a"))"},
      {convert<Pair>, "[1, 'a']", "TypeError: 'list' object is not an instance of 'tuple'"},
      {convert<Pair>, "(1,)", "ValueError: expected tuple of length 2, but got tuple of length 1"},
      {convert<Pair>, "(-1, 1)", "OverflowError: can't convert negative int to unsigned"},
      {convert<Dict>, "{'kind': 'a', 'weight': 0.5}", "a 0.5"},
      {convert<Dict>, "{'kind': 'a', 'weight': None}", "a 1"},
      {convert<Dict>, "{'kind': None}", "TypeError: 'None' is not an instance of 'str'"},
      {convert<Dict>, "{}", "ValueError: atom dict missing 'kind'"},
      {convert<Dict>, "[]", "TypeError: 'list' object is not an instance of 'dict'"},
      {convert<FilePath>, "pathlib.Path('a') / '\\udcff'", "a/\xff"},
      {convert<FilePath>, "b'a'", "TypeError: 'bytes' object is not an instance of 'str'"},
      {convert<Vector>, "[0.5, 1, np.float32(2)]", "[0.5, 1, 2]"},
      {convert<Vector>, "np.arange(3, dtype='f')", "[0, 1, 2]"},
      {convert<Vector>, "np.arange(5, dtype='f')[::-2]", "[4, 2, 0]"},
      {convert<Vector>, "np.array([0.1, 1e39])", "[0.1, inf]"},
      {convert<Vector>, "np.arange(2, dtype='>f4')", "[0, 1]"},
      {convert<Vector>, "np.arange(2)", "[0, 1]"},
      {convert<Vector>, "np.ones((2, 1))", "[1, 1]"},
      {convert<Vector>, "array.array('f')", "[]"},
      {convert<Vector>, "(ctypes.c_float * 2)(1, 2)", "[1, 2]"},
      {convert<Vector>, "Tensor(lambda: np.ones(2))", "[1, 1]"},
      {convert<Vector>, "Tensor(lambda: np.array(['1']))", "[7]"},
      {convert<Vector>, "Tensor(lambda: 1 / 0)", "[7]"},
      {convert<Vector>, "Tensor(stop)", "KeyboardInterrupt: stop"},
      {convert<Vector>, "'12'", "TypeError: Can't extract `str` to `Vec`"},
      {convert<Vectors>, "np.arange(6.0).reshape(2, 3).T", "[[0, 3], [1, 4], [2, 5]]"},
      {convert<Vectors>, "Tensor(lambda: np.eye(2, dtype='f'))", "[[1, 0], [0, 1]]"},
      {convert<Vectors>, "[np.ones(1), (2, 3)]", "[[1], [2, 3]]"},
      {convert<Vectors>, "np.ones(2)", "TypeError: 'float64' object is not an instance of 'Sequence'"},
  };
  for (const auto& [convert, expression, expected] : cases)
    EXPECT_EQ(convert(evaluate(expression).get()), expected) << expression;
}

TEST_F(Binding, PlainDataBecomesWhatJsonDumpsWrites) {
  run(R"(
import json, math, random, struct
random.seed(1)
def make(depth):
  text = lambda: ''.join(random.choices('a"\\\0\nü😀', k=random.randrange(4)))
  bits = struct.unpack('d', random.randbytes(8))[0]
  choices = [lambda: None, lambda: True, text, lambda: random.randint(-2**64, 2**64), lambda: -0.0,
             lambda: bits if math.isfinite(bits) else 0.0,
             lambda: random.randint(1, 200) * 10.0 ** random.randint(-8, 18),
             lambda: [make(depth + 1) for _ in range(random.randrange(5 - depth))],
             lambda: {text(): make(depth + 1) for _ in range(random.randrange(5 - depth))}]
  return random.choice(choices)()
)");
  const PyRef values = evaluate("[(value, json.dumps(value)) for value in map(make, [0] * 5000)]");
  for (const auto& [direct, dumped] :
       from_python<std::vector<std::tuple<JsonValue, std::string>>>(values.get()))
    ASSERT_EQ(show(direct), show(*read_json(dumped)));
}

Basket make_basket() { return {}; }

std::vector<std::optional<Basket>> pour(Basket& basket, Reference<Basket> other) {
  basket.contents = std::exchange(other.hold_alone()->contents, {});
  return {basket, std::nullopt};
}

TEST_F(Binding, ObjectsShowTheirMembersAndLendTheirValues) {
  PyTypeObject* const type = class_of<Basket>(
      {.name = "Basket",
       .doc = "",
       .methods = {define_method<pour>("pour($self, other)", "")},
       .properties = {define_field<&Basket::name, Basket>("name"), define_field<&Basket::label>("label"),
                      define_field<&Basket::contents>("contents"),
                      define_writable_field<&Basket::weight>("weight")},
       .constructor = define_constructor<make_basket>("Basket()")});
  PyDict_SetItemString(names(), "Basket", reinterpret_cast<PyObject*>(type));
  run("a, b = Basket(), Basket()\n"
      "class Curious:\n"
      "  def __float__(self): return float(len(a.name))\n"
      "def outcome(expression):\n"
      "  try: return repr(eval(expression))\n"
      "  except Exception as error: return repr(error)\n");
  const KeptRef main(share(PyImport_AddModule("__main__")));
  const std::pair<const char*, const char*> cases[] = {
      {"a.name, a.label, a.weight", "('new', [1, 'a'], None)"},
      {"setattr(a, 'weight', Curious()) or a.weight", "3.0"},
      {"setattr(a, 'weight', '')", "TypeError('must be real number, not str')"},
      {"delattr(a, 'weight')", R"(AttributeError("can't delete attribute"))"},
      {"[x and x.contents for x in a.pour(b)], b.contents", "([[1, 2], None], [])"},
      {"a.pour(a)", "RuntimeError('Already borrowed')"},
      {"a.pour(1)", R"(TypeError("'int' object is not an instance of 'Basket'"))"},
  };
  for (const auto& [expression, expected] : cases)
    EXPECT_EQ(call_python<std::string>(main, "outcome", expression), expected);
}

TEST_F(Binding, CallbacksFailWithTheirTextButLetTheProgramBeStopped) {
  run("class Model:\n"
      "  class Mute(Exception):\n"
      "    def __str__(self): raise ValueError()\n"
      "  def answer(self, program, texts):\n"
      "    if program.startswith('raise'): exec(program)\n"
      "    return eval(program)\n");
  const KeptRef model(evaluate("Model()"));
  const auto ask = [&](const char* program) -> std::string {
    try {
      const std::string_view texts[] = {"a", "bc"};
      return show(call_python<Vector>(model, "answer", program, std::span<const std::string_view>(texts)));
    } catch (const CallbackError& error) {
      return (error.kind() == CallbackError::Interrupted ? "interrupted by " : "") +
             std::string(error.what());
    }
  };
  const std::pair<const char*, const char*> cases[] = {
      {"list(map(len, texts))", "[1, 2]"},
      {"'text'", "TypeError: Can't extract `str` to `Vec`"},
      {"raise ValueError('boom')", "ValueError: boom"},
      {"raise Model.Mute()", "Model.Mute: <exception str() failed>"},
      {"raise InterruptedError('now')", "interrupted by InterruptedError: now"},
  };
  for (const auto& [program, expected] : cases)
    EXPECT_EQ(without_lock([&ask, program = program] { return ask(program); }), expected);

  EXPECT_THROW(without_lock([&] { ask("raise SystemExit(3)"); }), PythonError);
  EXPECT_TRUE(PyErr_ExceptionMatches(PyExc_SystemExit));
  PyErr_Clear();
  without_lock([&] { std::thread([&] { EXPECT_EQ(ask("raise SystemExit(3)"), "SystemExit: 3"); }).join(); });
}

TEST_F(Binding, KeptObjectsEndUnderTheLock) {
  run("ended = []\n"
      "class Noisy:\n"
      "  def __del__(self): ended.append(self)\n");
  const auto count_ended = [] { return PyList_GET_SIZE(evaluate("ended").get()); };
  const auto keep = [] { return std::make_unique<KeptRef>(evaluate("Noisy()")); };

  keep().reset();
  EXPECT_EQ(count_ended(), 1);

  auto kept = keep();
  std::thread([&] { kept.reset(); }).join();  // while this thread has the lock
  EXPECT_EQ(count_ended(), 1);
  without_lock([] {});
  EXPECT_EQ(count_ended(), 2);

  // A callback from a thread that Python does not know.
  kept = keep();
  without_lock([&] {
    std::thread([&] {
      kept.reset();
      const InterpreterLocked locked;
      EXPECT_EQ(count_ended(), 3);
    }).join();
  });
}

}  // namespace
}  // namespace vorlane
