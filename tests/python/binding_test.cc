#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "json/write.h"
#include "python/binding/from_python.h"
#include "python/binding/lock.h"
#include "python/errors.h"
#include "python/json.h"

// Python keeps some of its memory to the end of the process.
extern "C" __attribute__((visibility("default"))) int __lsan_is_turned_off() { return 1; }

namespace vorlane {
namespace {

class Binding : public testing::Test {
 protected:
  static void SetUpTestSuite() { Py_InitializeEx(0); }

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

// The converted value, or the exception that refuses it.
template <class T>
std::string convert(PyObject* object) {
  try {
    if constexpr (std::is_same_v<T, JsonValue>)
      return show(py_to_json(object));
    else
      return show(FromPython<T>::convert(object));
  } catch (const ModuleError& error) {
    return error.what();
  } catch (const PythonError&) {
    PyObject *type, *value, *traceback;
    PyErr_Fetch(&type, &value, &traceback);
    PyErr_NormalizeException(&type, &value, &traceback);
    const PyRef held[] = {adopt(type), adopt(value), adopt(traceback)};
    const PyRef text = checked(PyObject_Str(value));
    return fmt::format("{}: {}", _PyType_Name(Py_TYPE(value)), PyUnicode_AsUTF8(text.get()));
  }
}

TEST_F(Binding, ConvertsArguments) {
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
      {convert<JsonValue>, "None", "null"},
      {convert<JsonValue>, "{1}", "TypeError: Object of type set is not JSON serializable"},
      {convert<JsonValue>, "[float('nan')]", "expected value at line 1 column 2"},
  };
  for (const auto& [convert, expression, expected] : cases)
    EXPECT_EQ(convert(evaluate(expression).get()), expected) << expression;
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
