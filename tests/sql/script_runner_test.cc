#include "sql/script_runner.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace vorlane {
namespace {

// Answers "2 b 1 NULL" in two columns to everything but "fail".
class FakeSession : public ScriptSession {
 public:
  ScriptResult run(std::string_view sql) override {
    if (sql == "fail") throw std::runtime_error("it failed as it should");
    return {2, {"2", "b", "1.5", std::nullopt}};
  }
};

ScriptReport run(std::string_view script) {
  return run_script(script, [] { return std::make_unique<FakeSession>(); });
}

TEST(ScriptRunner, PassesWhatIsAsWritten) {
  const ScriptReport report = run(R"(# comment
statement ok
anything

statement error as it should
fail

query IT rowsort
select
----
1	NULL
2	b

connection other

query RT nosort
select
over two lines
----
2.000
b
1.500
NULL

query IT valuesort
select
----
4 values hashing to 01b98fd467907b3b42653d8d0d07d3cc

skipif postgresql
statement ok
fail

onlyif sqlite
statement ok
fail

halt

statement ok
fail
)");
  EXPECT_EQ(report.passed, 5);
  EXPECT_EQ(report.failures, std::vector<std::string>());
}

TEST(ScriptRunner, ReportsEveryDifference) {
  for (const char* script : {"statement ok\nfail", "statement error\nx", "statement error other text\nfail",
                             "query I\nselect\n----\n2", "query IT\nselect\n----\n2\nb\n1\nb",
                             "query IT\nfail\n----", "nonsense"}) {
    const ScriptReport report = run(script);
    EXPECT_EQ(report.passed, 0) << script;
    EXPECT_EQ(report.failures.size(), 1) << script;
  }
  EXPECT_EQ(run("query IT\nselect\n----\n2\tb").failures[0],
            "line 1: select\n---- expected\n2\tb\n---- got\n2\tb\n1\tNULL");
}

}  // namespace
}  // namespace vorlane
