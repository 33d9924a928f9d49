#pragma once

#include <dlfcn.h>
#include <sqlite3.h>

#include <stdexcept>
#include <string>
#include <string_view>

namespace vorlane {

// One of the libraries with SQLite's interface. They export the same names, so each is loaded apart from the
// other and called through pointers.
class SqliteLibrary {
 public:
  static const SqliteLibrary& plain() {
    static const SqliteLibrary library("libsqlite3.so.0");
    return library;
  }
  static const SqliteLibrary& encrypted() {
    static const SqliteLibrary library("libsqlcipher.so");
    return library;
  }

  explicit SqliteLibrary(const char* file) : library_(dlopen(file, RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND)) {
    if (library_ == nullptr) throw std::runtime_error(dlerror());
    load(open, "sqlite3_open");
    load(close, "sqlite3_close");
    load(exec, "sqlite3_exec");
    load(errmsg, "sqlite3_errmsg");
    load(prepare, "sqlite3_prepare_v2");
    load(finalize, "sqlite3_finalize");
    load(step, "sqlite3_step");
    load(reset, "sqlite3_reset");
    load(bind_blob, "sqlite3_bind_blob");
    load(bind_int64, "sqlite3_bind_int64");
    load(column_count, "sqlite3_column_count");
    load(column_blob, "sqlite3_column_blob");
    load(column_bytes, "sqlite3_column_bytes");
  }

  decltype(&sqlite3_open) open;
  decltype(&sqlite3_close) close;
  decltype(&sqlite3_exec) exec;
  decltype(&sqlite3_errmsg) errmsg;
  decltype(&sqlite3_prepare_v2) prepare;
  decltype(&sqlite3_finalize) finalize;
  decltype(&sqlite3_step) step;
  decltype(&sqlite3_reset) reset;
  decltype(&sqlite3_bind_blob) bind_blob;
  decltype(&sqlite3_bind_int64) bind_int64;
  decltype(&sqlite3_column_count) column_count;
  decltype(&sqlite3_column_blob) column_blob;
  decltype(&sqlite3_column_bytes) column_bytes;

 private:
  template <class Function>
  void load(Function& function, const char* name) {
    function = reinterpret_cast<Function>(dlsym(library_, name));
    if (function == nullptr) throw std::runtime_error(dlerror());
  }

  void* library_;  // never unloaded
};

class SqliteConnection {
 public:
  SqliteConnection(const SqliteLibrary& library, const std::string& path) : library_(library) {
    check(library_.open(path.c_str(), &connection_));
  }
  ~SqliteConnection() { library_.close(connection_); }
  SqliteConnection(const SqliteConnection&) = delete;
  SqliteConnection& operator=(const SqliteConnection&) = delete;

  void run(const std::string& statements) {
    check(library_.exec(connection_, statements.c_str(), nullptr, nullptr, nullptr));
  }

  void check(int result) const {
    if (result != SQLITE_OK) throw std::runtime_error(library_.errmsg(connection_));
  }

  const SqliteLibrary& library() const noexcept { return library_; }
  sqlite3* get() const noexcept { return connection_; }

 private:
  const SqliteLibrary& library_;
  sqlite3* connection_ = nullptr;
};

class SqliteStatement {
 public:
  SqliteStatement(SqliteConnection& connection, const char* text) : library_(connection.library()) {
    connection.check(library_.prepare(connection.get(), text, -1, &statement_, nullptr));
  }
  ~SqliteStatement() { library_.finalize(statement_); }
  SqliteStatement(const SqliteStatement&) = delete;
  SqliteStatement& operator=(const SqliteStatement&) = delete;

  // The bytes must stay until the next reset.
  void bind(int parameter, std::string_view bytes) {
    library_.bind_blob(statement_, parameter, bytes.data(), static_cast<int>(bytes.size()), SQLITE_STATIC);
  }
  void bind(int parameter, int64_t number) { library_.bind_int64(statement_, parameter, number); }

  // Whether there is another row.
  bool step() {
    const int result = library_.step(statement_);
    if (result != SQLITE_ROW && result != SQLITE_DONE) throw std::runtime_error("a statement failed");
    return result == SQLITE_ROW;
  }
  void reset() { library_.reset(statement_); }

  int columns() const { return library_.column_count(statement_); }
  std::string_view column(int column) {
    const void* const bytes = library_.column_blob(statement_, column);
    return {static_cast<const char*>(bytes), static_cast<size_t>(library_.column_bytes(statement_, column))};
  }

 private:
  const SqliteLibrary& library_;
  sqlite3_stmt* statement_ = nullptr;
};

}  // namespace vorlane
