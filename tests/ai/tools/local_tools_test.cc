#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>
#include <thread>

#include "ai/tools/arguments.h"
#include "ai/tools/command.h"
#include "ai/tools/files.h"
#include "ai/tools/registry.h"
#include "ai/tools/roots.h"
#include "base/cancel.h"
#include "io/locked_file.h"
#include "json/read.h"
#include "support/failure.h"
#include "support/temporary_folder.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

struct Case {
  const char* tool;
  std::string arguments;
  std::string outcome;
};

std::string replace_all(std::string text, const std::string& old, const std::string& with) {
  for (size_t at = 0; (at = text.find(old, at)) != std::string::npos; at += with.size())
    text.replace(at, old.size(), with);
  return text;
}

// The roots are @/first and @/second, where "@" stands for the folder of the test.
class LocalTools : public testing::Test {
 protected:
  LocalTools() {
    for (const char* name : {"first", "first/sub", "second", "first-beside"}) fs::create_directory(at(name));
    allow({at("first"), at("second")});
    allow_programs(30'000);
  }

  std::string at(const std::string& name) const { return home_ + "/" + name; }

  void allow(const std::vector<std::string>& roots) {
    for (const auto make : {make_list_dir_tool, make_file_read_tool, make_file_write_tool})
      tools_.add(make(roots));
  }
  void allow_programs(uint64_t timeout_ms) {
    tools_.add(make_run_command_tool({"sh", "printf", "env", "absent"}, at("first"), timeout_ms));
  }

  // The result, or the text of the ToolError.
  std::string call(const char* tool, const std::string& arguments, const StopCheck& check = never_stop) {
    try {
      return replace_all(tools_.call({"", tool, *read_json(replace_all(arguments, "@", home_))}, check),
                         home_, "@");
    } catch (const ToolError& error) {
      return replace_all(error.text().str(), home_, "@");
    }
  }

  void expect(std::initializer_list<Case> cases) {
    for (const auto& [tool, arguments, outcome] : cases)
      EXPECT_EQ(call(tool, arguments), outcome) << arguments;
  }

  static std::string path(const std::string& path) {
    return R"({"contents": "new", "path": ")" + path + "\"}";
  }
  static std::string shell(const std::string& line) {
    return R"({"program": "sh", "args": ["-c", ")" + line + "\"]}";
  }
  static std::string printed(const std::string& text) {
    return R"({"exit_code":0,"stderr":"","stdout":")" + text + R"(","timed_out":false,"truncated":false})";
  }

  const TemporaryFolder folder_;
  const std::string home_ = fs::canonical(folder_ / ".");
  ToolRegistry tools_;
};

TEST_F(LocalTools, ReadWriteAndList) {
  write_file(at("first/b"), "longer than new");
  write_file(at("first/a\xFF"), "");
  write_file(at("second/full"), std::string(1 << 20, 'x'));
  write_file(at("second/over"), std::string((1 << 20) + 1, 'x'));
  write_file(at("second/bytes"), "\xFF");
  fs::create_symlink(at("first/sub"), at("first/link"));
  fs::create_symlink(at("first/b"), at("inward"));
  expect({
      {"file_write", path("@/inward"), R"({"bytes":3,"path":"@/first/b","status":"written"})"},
      {"file_write", path("link/c/."), R"({"bytes":3,"path":"@/first/sub/c","status":"written"})"},
      {"file_read", path("sub/../b"), "new"},
      {"file_read", path("full"), std::string(1 << 20, 'x')},
      {"list_dir", R"({"path": 1})",
       R"({"entries":[{"is_dir":false,"name":"a�"},{"is_dir":false,"name":"b"},{"is_dir":false,"name":"link"},)"
       R"({"is_dir":true,"name":"sub"}],"path":"@/first"})"},
      {"list_dir", path(" link "), R"({"entries":[{"is_dir":false,"name":"c"}],"path":"@/first/sub"})"},
      {"list_dir", path("b"), "bad arguments for list_dir: path is not a directory"},
      {"list_dir", path("./"),
       "bad arguments for list_dir: path must name a file (it was empty or only '.'/'..')"},
      {"file_read", "[]", "bad arguments for file_read: missing string 'path'"},
      {"file_read", path("sub"), "bad arguments for file_read: path is a directory, not a file"},
      {"file_read", path("over"), "tool file_read failed: file is 1048577 bytes, over the 1048576-byte cap"},
      {"file_read", path("bytes"), "tool file_read failed: read: stream did not contain valid UTF-8"},
      {"file_write", R"({"path": "sub"})", "bad arguments for file_write: path is a directory, not a file"},
      {"file_write", R"({"path": "b"})", "bad arguments for file_write: missing string 'contents'"},
      {"file_write", path("sub/.."), "bad arguments for file_write: path must end in a normal file name"},
      {"file_write", path("no/c"),
       R"(tool file_write failed: no/c did not resolve inside an allowed root; give an absolute path or one )"
       R"(relative to ["@/first", "@/second"])"},
      {"FILE_READ", "{}", "unknown tool: FILE_READ"},
  });
  allow({});
  expect({{"list_dir", "{}", "tool list_dir failed: no allowed roots"}});
}

TEST_F(LocalTools, KeepAHostileModelInside) {
  for (const char* name : {"outside", "first/open.db", "first/open.db.vorlane-keys"})
    write_file(at(name), "old");
  const LockedFile database(File::open(at("first/open.db"), O_RDWR));
  fs::create_symlink(at("outside"), at("first/out"));
  fs::create_symlink(at("made"), at("first/dangling"));
  fs::create_symlink(at("first/open.db.vorlane-keys"), at("first/keys"));
  mkfifo(at("first/pipe").c_str(), 0600);
  allow({at("first")});

  for (const std::string tool : {"list_dir", "file_read", "file_write"})
    for (const char* escape : {"out", "../outside", "@/outside", "@/first-beside", "sub/../../outside"})
      expect({{tool.c_str(), path(escape), "tool " + tool + " failed: path outside allowed roots"}});
  const std::string refused = "tool file_write failed: write: ";
  expect({
      {"file_write", path("open.db"), refused + "the file is locked, as an open database is"},
      {"file_write", path("keys"), refused + "the file belongs to a database"},
      {"file_write", path("out\\u0000"), refused + "file name contained an unexpected NUL byte"},
      {"file_write", path("pipe"), refused + "No such device or address (os error 6)"},
      {"file_read", path("pipe"), "tool file_read failed: read: not a regular file"},
  });
  call("file_write", path("dangling"));
  EXPECT_FALSE(fs::exists(at("made")));
  for (const char* name : {"outside", "first/open.db", "first/open.db.vorlane-keys"})
    EXPECT_EQ(read_file(at(name)), "old");

  allow({"/"});
  EXPECT_TRUE(call("list_dir", "{}").ends_with(R"("path":"/"})"));
  expect({{"file_read", path("/proc/self/environ"),
           "tool file_read failed: read: the file is longer than it says"},
          {"file_write", path("/dev/null"), refused + "not a regular file"}});
}

TEST_F(LocalTools, FollowNoLinkThatTakesThePlaceOfAFolder) {
  fs::create_symlink(at("first-beside"), at("first/swap"));
  const std::jthread swapper([sub = at("first/sub"), swap = at("first/swap")](const std::stop_token& stop) {
    while (!stop.stop_requested()) renameat2(AT_FDCWD, sub.c_str(), AT_FDCWD, swap.c_str(), RENAME_EXCHANGE);
  });
  for (int round = 0; round < 2000; ++round) call("file_write", path("sub/file"));
  EXPECT_TRUE(fs::is_empty(at("first-beside")));
}

TEST_F(LocalTools, FollowNoLinkThatTakesThePlaceOfAFile) {
  fs::create_symlink("/etc/passwd", at("first/file"));
  EXPECT_THROW(Roots("file_read", {at("first")}).open_inside(at("first/file"), O_RDONLY), StorageError);
}

TEST_F(LocalTools, RunAllowedPrograms) {
  const auto print = [](const std::string& args) { return R"({"program": "printf", "args": )" + args + "}"; };
  const auto previous = signal(SIGPIPE, SIG_IGN);
  expect({
      {"run_command", print(R"(" <%s>\u2003$HOME ;  * ")"), printed("<$HOME><;><*>")},
      {"run_command", print(R"("[\"<%s>\", \"a b\"]")"), printed("<a b>")},
      {"run_command", shell("cat; printf %s $PWD"), printed("@/first")},
      {"run_command", shell("printf '\\\\377' >&2; exit 3"),
       R"({"exit_code":3,"stderr":"�","stdout":"","timed_out":false,"truncated":false})"},
      {"run_command", shell("kill -PIPE $$"),
       R"({"exit_code":null,"stderr":"","stdout":"","timed_out":false,"truncated":false})"},
      {"run_command", print(R"("%2000000s")"),
       R"({"exit_code":0,"stderr":"","stdout":")" + std::string(1 << 20, ' ') +
           R"(","timed_out":false,"truncated":true})"},
      {"run_command", print(R"(["a\u0000"])"),
       "tool run_command failed: spawn printf: nul byte found in provided data"},
      {"run_command", R"({"program": "absent"})",
       "tool run_command failed: spawn absent: No such file or directory (os error 2)"},
      {"run_command", R"({"program": "Sh"})",
       R"(tool run_command failed: program "Sh" not in allowlist; allowed programs: ["sh", "printf", "env", "absent"])"},
  });
  signal(SIGPIPE, previous);

  const std::pair<std::string, const char*> refusals[] = {
      {R"({"program": "/bin/sh"})", "tool run_command failed: program must be a bare basename"},
      {print("[1]"), "bad arguments for run_command: every element"},
      {print(R"("[\"a\"")"), "bad arguments for run_command: 'args' looks like a malformed JSON array"},
      {print("1"), "bad arguments for run_command: 'args' must be an array of strings"}};
  for (const auto& [arguments, lead] : refusals)
    EXPECT_TRUE(call("run_command", arguments).starts_with(lead)) << lead;
}

TEST_F(LocalTools, ProgramsGetNoSecrets) {
  for (const char* name : {"VORLANE_KEY", "my_api_key", "GH_TOKEN", "DB_PASSWORD_FILE", "CARGO_TARGET_DIR"})
    setenv(name, "marked-value", 1);
  setenv("HARMLESS", "1", 1);
  const std::string output = call("run_command", R"({"program": "env"})");
  EXPECT_NE(output.find("HARMLESS=1"), std::string::npos);
  EXPECT_EQ(output.find("marked-value"), std::string::npos);
}

TEST_F(LocalTools, ProgramsAreEndedInTime) {
  const auto began = std::chrono::steady_clock::now();
  EXPECT_EQ(failure_of([&] { call("run_command", shell("exec sleep 30"), throw_interrupted); }),
            "the operation was cancelled");
  allow_programs(1000);
  EXPECT_EQ(call("run_command", shell("printf so; exec sleep 30")),
            R"({"exit_code":null,"stderr":"","stdout":"so","timed_out":true,"truncated":false})");
  EXPECT_LT(std::chrono::steady_clock::now() - began, 10s);
  EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a child was left behind";
}

TEST_F(LocalTools, WhatAProgramLeavesRunningLivesOn) {
  EXPECT_EQ(
      call("run_command", shell("printf listening; (until [ -e go ]; do sleep 0.05; done; echo a; >done) &")),
      printed("listening"));
  write_file(at("first/go"), "");
  for (int round = 0; round < 500 && !fs::exists(at("first/done")); ++round)
    std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(fs::exists(at("first/done")));
}

TEST(ToolArguments, TakeOnlyTheirOwnKind) {
  // Which of unsigned, signed, number, boolean and strings take the value.
  const std::pair<std::string, const char*> cases[] = {
      {"5", "usn--"},      {"-1", "-sn--"},   {"5.0", "--n--"}, {"18446744073709551615", "u-n--"},
      {"1e999", "-----"},  {"true", "---b-"}, {"[]", "----l"},  {"[1]", "-----"},
      {R"("5")", "-----"}, {"null", "-----"}};
  for (const auto& [value, expected] : cases) {
    const JsonValue object = *read_json(R"({"k":)" + value + "}");
    const ToolArguments arguments("t", object);
    const auto mark = [](char letter, const auto& read) { return failure_of(read).empty() ? letter : '-'; };
    const std::string taken = {
        mark('u', [&] { arguments.unsigned_integer("k", 0); }),
        mark('s', [&] { arguments.signed_integer("k"); }), mark('n', [&] { arguments.number("k"); }),
        mark('b', [&] { arguments.boolean("k"); }), mark('l', [&] { arguments.strings("k"); })};
    EXPECT_EQ(taken, expected) << value;
    EXPECT_EQ(arguments.unsigned_integer("absent", 7), 7U);
  }
}

}  // namespace
}  // namespace vorlane
