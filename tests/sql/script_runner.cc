#include "sql/script_runner.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <openssl/evp.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <map>
#include <utility>

#include "sql/parser/statement_scanner.h"

namespace vorlane {
namespace {

using Lines = std::vector<std::string>;

std::vector<std::string> split(std::string_view text, char separator) {
  std::vector<std::string> parts;
  for (size_t begin = 0; begin <= text.size();) {
    const size_t end = std::min(text.find(separator, begin), text.size());
    parts.emplace_back(text.substr(begin, end - begin));
    begin = end + 1;
  }
  return parts;
}

std::string join(const Lines& lines, size_t begin, size_t end, std::string_view separator) {
  return fmt::format("{}", fmt::join(lines.begin() + begin, lines.begin() + end, separator));
}

std::string md5(const Lines& values) {
  std::string bytes;
  for (const std::string& value : values) bytes += value + '\n';
  unsigned char digest[16];
  EVP_Digest(bytes.data(), bytes.size(), digest, nullptr, EVP_md5(), nullptr);
  std::string hex;
  for (const unsigned char byte : digest) hex += fmt::format("{:02x}", byte);
  return hex;
}

std::string shown(const std::optional<std::string>& value, char type) {
  if (!value) return "NULL";
  if (type == 'R') return fmt::format("{:.3f}", std::strtod(value->c_str(), nullptr));
  if (type == 'I') {
    if (*value == "TRUE") return "1";
    return fmt::format("{}", std::strtoll(value->c_str(), nullptr, 10));
  }
  if (value->empty()) return "(empty)";
  std::string text = *value;
  for (char& c : text)
    if (static_cast<unsigned char>(c) < ' ') c = '@';
  return text;
}

class Script {
 public:
  Script(std::string_view text, const std::function<std::unique_ptr<ScriptSession>()>& connect)
      : lines_(split(text, '\n')), connect_(connect) {}

  ScriptReport run() {
    use_session("main");
    while (next_ < lines_.size() && !halted_) run_record();
    return std::move(report_);
  }

 private:
  void run_record() {
    const size_t first = next_++;
    const std::string& line = lines_[first];
    if (line.empty() || line[0] == '#') return;
    const std::vector<std::string> words = split(line, ' ');
    const std::string& command = words[0];

    if (command == "skipif" || command == "onlyif") {
      const bool ours = words.at(1) == "vorlane" || words.at(1) == "postgresql";
      if (ours == (command == "skipif")) skip_ = true;
      return;
    }
    if (std::exchange(skip_, false)) {
      skip_to_blank_line();
      return;
    }
    if (command == "halt") {
      halted_ = true;
    } else if (command == "connection") {
      use_session(words.at(1));
    } else if (command == "statement") {
      const bool expect_ok = words.at(1) == "ok";
      run_statement(first, expect_ok ? read_sql() : read_until_blank_line(), expect_ok,
                    join(words, std::min<size_t>(2, words.size()), words.size(), " "));
    } else if (command == "query") {
      run_query(first, words);
    } else if (command != "hash-threshold") {
      fail(first, fmt::format("unknown command '{}'", command));
    }
  }

  void run_statement(size_t line, const std::string& sql, bool expect_ok,
                     const std::string& expected_message) {
    try {
      session_->run(sql);
      expect_ok ? pass() : fail(line, "succeeded, but should fail: " + sql);
    } catch (const std::exception& error) {
      const std::string message = error.what();
      if (expect_ok)
        fail(line, message + ": " + sql);
      else if (message.find(expected_message) == std::string::npos)
        fail(line, fmt::format("failed with '{}' instead of '{}'", message, expected_message));
      else
        pass();
    }
  }

  void run_query(size_t line, const std::vector<std::string>& words) {
    const std::string types = words.size() > 1 ? words[1] : "";
    const std::string sort = words.size() > 2 ? words[2] : "nosort";
    const std::string sql = read_sql();
    const Lines expected = read_expected();
    try {
      compare(line, sql, session_->run(sql), types, sort, expected);
    } catch (const std::exception& error) {
      fail(line, fmt::format("{}: {}", error.what(), sql));
    }
  }

  void compare(size_t line, const std::string& sql, const ScriptResult& result, const std::string& types,
               const std::string& sort, const Lines& expected) {
    if (result.columns != types.size()) {
      fail(line, fmt::format("{} columns instead of {}: {}", result.columns, types.size(), sql));
      return;
    }
    Lines values;
    for (size_t i = 0; i < result.values.size(); ++i)
      values.push_back(shown(result.values[i], types[i % types.size()]));
    sort_values(values, types.size(), sort);

    if (is_hash_of(expected, values)) return pass();
    const Lines got = write_values(values, types.size(), expected);
    if (got == expected) return pass();
    constexpr size_t kShownLines = 40;
    fail(line,
         fmt::format("{}\n---- expected\n{}\n---- got\n{}", sql, join(expected, 0, expected.size(), "\n"),
                     join(got, 0, std::min(got.size(), kShownLines), "\n")));
  }

  static void sort_values(Lines& values, size_t columns, const std::string& sort) {
    if (sort == "valuesort") std::sort(values.begin(), values.end());
    if (sort != "rowsort") return;
    std::vector<Lines> rows;
    for (size_t i = 0; i < values.size(); i += columns)
      rows.emplace_back(values.begin() + i, values.begin() + i + columns);
    std::sort(rows.begin(), rows.end());
    values.clear();
    for (const Lines& row : rows) values.insert(values.end(), row.begin(), row.end());
  }

  static bool is_hash_of(const Lines& expected, const Lines& values) {
    return expected.size() == 1 && expected[0].find(" values hashing to ") != std::string::npos &&
           expected[0] == fmt::format("{} values hashing to {}", values.size(), md5(values));
  }

  // As the script writes what it expects, so that it can be taken over: a line for each row, with tabs
  // between its values, or a line for each value. No value holds a tab.
  static Lines write_values(const Lines& values, size_t columns, const Lines& expected) {
    const auto has_tab = [](const std::string& line) { return line.find('\t') != std::string::npos; };
    if (!expected.empty() && std::ranges::none_of(expected, has_tab)) return values;
    Lines rows;
    for (size_t i = 0; i < values.size(); i += columns) rows.push_back(join(values, i, i + columns, "\t"));
    return rows;
  }

  bool at_separator() const { return lines_[next_].empty() || lines_[next_] == "----"; }

  // Blank lines in quotes belong to the statement.
  std::string read_sql() {
    const size_t begin = next_;
    StatementScanner scanner;
    while (next_ < lines_.size() && (scanner.is_in_quotes_or_comment() || !at_separator()))
      scanner.read_line(lines_[next_++]);
    return join(lines_, begin, next_, "\n");
  }

  // For a statement that is to fail, perhaps because it leaves a quote open.
  std::string read_until_blank_line() {
    const size_t begin = next_;
    while (next_ < lines_.size() && !at_separator()) ++next_;
    return join(lines_, begin, next_, "\n");
  }

  Lines read_expected() {
    if (next_ < lines_.size() && lines_[next_] == "----") ++next_;
    const size_t begin = next_;
    while (next_ < lines_.size() && !lines_[next_].empty()) ++next_;
    return Lines(lines_.begin() + begin, lines_.begin() + next_);
  }

  void skip_to_blank_line() {
    while (next_ < lines_.size() && !lines_[next_].empty()) ++next_;
  }

  void use_session(const std::string& name) {
    std::unique_ptr<ScriptSession>& session = sessions_[name];
    if (session == nullptr) session = connect_();
    session_ = session.get();
  }

  void pass() { ++report_.passed; }
  void fail(size_t line, const std::string& what) {
    report_.failures.push_back(fmt::format("line {}: {}", line + 1, what));
  }

  const Lines lines_;
  const std::function<std::unique_ptr<ScriptSession>()>& connect_;
  std::map<std::string, std::unique_ptr<ScriptSession>> sessions_;
  ScriptSession* session_ = nullptr;
  size_t next_ = 0;
  bool skip_ = false;  // the next record is not for us
  bool halted_ = false;
  ScriptReport report_;
};

}  // namespace

ScriptReport run_script(std::string_view script,
                        const std::function<std::unique_ptr<ScriptSession>()>& connect) {
  return Script(script, connect).run();
}

}  // namespace vorlane
