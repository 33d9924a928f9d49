#include "ai/tools/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <compare>

#include "ai/tools/arguments.h"
#include "ai/tools/roots.h"
#include "base/sort.h"
#include "base/storage_error.h"
#include "base/utf8.h"
#include "io/directory.h"
#include "json/members.h"
#include "json/schema.h"
#include "json/write.h"

namespace vorlane {
namespace {

constexpr size_t kMaxFileBytes = 1 << 20;
constexpr std::string_view kRelativePaths = ". The path may be absolute or relative to that directory.";

bool is_directory(const File& file) {
  struct stat status;
  return fstat(file.descriptor(), &status) == 0 && S_ISDIR(status.st_mode);
}

// What the three tools have in common.
class FileTool : public Tool {
 public:
  ToolPermissions permissions() const override { return {.filesystem = {{.read = roots_.paths()}}}; }

 protected:
  FileTool(std::string_view name, const std::vector<std::string>& allowed)
      : name_(name), roots_(name, allowed) {}

  // Runs one step, whose name leads what the system says against it.
  template <class Work>
  auto step(std::string_view name, Work work) const {
    try {
      return work();
    } catch (const StorageError& error) {
      throw ToolError::failed(name_, std::string(name) + ": " + error.io_error().message());
    }
  }

  // Holds on to a file without opening it, which a device would notice.
  File locate(const std::string& path) const {
    return step("stat", [&] { return roots_.open_inside(path, O_PATH); });
  }

  [[noreturn]] void refuse_directory() const {
    throw ToolError::bad_arguments(name_, "path is a directory, not a file");
  }

  JsonValue path_schema() const {
    return property_schema("string", "absolute path, or a path relative to " + roots_.description());
  }

  const std::string_view name_;
  const Roots roots_;
};

class ListDirTool : public FileTool {
 public:
  explicit ListDirTool(const std::vector<std::string>& allowed) : FileTool("list_dir", allowed) {}

  ToolSpec spec() const override {
    const std::string root = roots_.description();
    const JsonValue path = property_schema(
        "string", "directory to list: absolute, relative to " + root + ", or omitted/\".\" for the root");
    return {name_,
            "List one directory level inside " + root +
                ", returning each entry's name and whether it is a directory. The path may be absolute, "
                "relative to that directory, or omitted (or \".\") for the directory itself.",
            open_object_schema(JsonObject{{"path", path}}, {})};
  }

  std::string call(const JsonValue& arguments, const StopCheck&) override {
    const std::string path = resolve(trim_white_space(string_or_empty(arguments, "path")));
    const File located = locate(path);
    if (!is_directory(located)) throw ToolError::bad_arguments(name_, "path is not a directory");
    const File folder = step("read_dir", [&] { return File::open(path_through(located), O_RDONLY); });
    const auto entry_json = [](const Entry& entry) {
      return JsonObject{{"is_dir", entry.is_dir}, {"name", entry.name}};
    };
    return render_json_text(
        JsonObject{{"entries", make_json_array(list(folder), entry_json)}, {"path", to_utf8_lossy(path)}});
  }

 private:
  struct Entry {
    std::string name;
    bool is_dir;

    auto operator<=>(const Entry&) const = default;
  };

  std::string resolve(std::string_view path) const {
    if (!path.empty() && path != ".") return roots_.resolve_readable_path(path);
    if (roots_.paths().empty()) throw ToolError::failed(name_, "no allowed roots");
    return roots_.paths().front();
  }

  std::vector<Entry> list(const File& folder) const {
    const std::string path = path_through(folder) + "/";
    std::vector<Entry> entries;
    for (const std::string& name : step("entry", [&] { return names_in(path); }))
      entries.push_back({to_utf8_lossy(name), S_ISDIR(file_type(path + name))});
    stable_sort_by_moving(entries, std::less<>(), nullptr);
    return entries;
  }
};

class FileReadTool : public FileTool {
 public:
  explicit FileReadTool(const std::vector<std::string>& allowed) : FileTool("file_read", allowed) {}

  ToolSpec spec() const override {
    return {name_, "Read a UTF-8 text file inside " + roots_.description() + std::string(kRelativePaths),
            open_object_schema(JsonObject{{"path", path_schema()}}, {"path"})};
  }

  std::string call(const JsonValue& arguments, const StopCheck&) override {
    const File located =
        locate(roots_.resolve_readable_path(ToolArguments(name_, arguments).required_string("path")));
    if (is_directory(located)) refuse_directory();
    const uint64_t size = step("stat", [&] { return located.size(); });
    if (size > kMaxFileBytes)
      throw ToolError::failed(name_, "file is " + std::to_string(size) + " bytes, over the " +
                                         std::to_string(kMaxFileBytes) + "-byte cap");
    return step("read", [&] { return read_text(located, size); });
  }

 private:
  static std::string read_text(const File& located, size_t size) {
    if (!located.is_regular()) throw StorageError::io("not a regular file");
    const File file = File::open(path_through(located), O_RDONLY | O_NONBLOCK);

    // The files of /proc say that they are empty, and one of them holds every key of this process.
    std::string text(std::max<size_t>(size, 1), '\0');
    text.resize(file.read_at(0, text));
    if (text.size() > size) throw StorageError::io("the file is longer than it says");
    if (!is_utf8(text)) throw StorageError::io("stream did not contain valid UTF-8");
    return text;
  }
};

class FileWriteTool : public FileTool {
 public:
  explicit FileWriteTool(const std::vector<std::string>& allowed) : FileTool("file_write", allowed) {}

  ToolSpec spec() const override {
    return {name_,
            "Write (overwrite) a text file inside " + roots_.description() + std::string(kRelativePaths),
            open_object_schema(
                {{"path", path_schema()}, {"contents", property_schema("string", "the text to write")}},
                {"path", "contents"})};
  }

  ToolPermissions permissions() const override { return {.filesystem = {{.write = roots_.paths()}}}; }

  std::string call(const JsonValue& arguments, const StopCheck&) override {
    const ToolArguments given(name_, arguments);
    const std::string path = roots_.resolve_writable_path(given.required_string("path"));
    if (S_ISDIR(file_type(path))) refuse_directory();
    const Text& contents = given.required_string("contents");
    step("write", [&] { replace(path, contents); });
    return render_json_text(
        JsonObject{{"bytes", contents.size()}, {"path", to_utf8_lossy(path)}, {"status", "written"}});
  }

 private:
  // Nothing is cut off before it is known what the file is.
  void replace(const std::string& path, std::string_view contents) const {
    if (path.find(".vorlane-", path.rfind('/')) != std::string::npos)
      throw StorageError::io("the file belongs to a database");
    File file = roots_.open_inside(path, O_WRONLY | O_CREAT);
    if (!file.is_regular()) throw StorageError::io("not a regular file");

    // An open database has its lock alone. A shared one finds that out, and keeps no other tool away.
    if (flock(file.descriptor(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK)
      throw StorageError::io("the file is locked, as an open database is");
    file.set_size(0);
    file.write(contents);
  }
};

}  // namespace

std::unique_ptr<Tool> make_list_dir_tool(const std::vector<std::string>& allowed) {
  return std::make_unique<ListDirTool>(allowed);
}

std::unique_ptr<Tool> make_file_read_tool(const std::vector<std::string>& allowed) {
  return std::make_unique<FileReadTool>(allowed);
}

std::unique_ptr<Tool> make_file_write_tool(const std::vector<std::string>& allowed) {
  return std::make_unique<FileWriteTool>(allowed);
}

}  // namespace vorlane
