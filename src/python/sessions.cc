#include "python/sessions.h"

#include <fmt/format.h>

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>

#include "base/fork_guard.h"
#include "base/random.h"
#include "core/database_files.h"
#include "crypto/blake3.h"
#include "crypto/hmac.h"
#include "crypto/key_file.h"
#include "io/file.h"
#include "python/errors.h"

namespace vorlane {
namespace {

namespace fs = std::filesystem;

// Whoever knows the last verified passphrase of an unchanged key file needs no key derivation.
struct VerifiedPassphrase {
  Digest32 key_file;
  Digest32 passphrase;

  bool operator==(const VerifiedPassphrase&) const = default;
};

// A file that is open, as long as anybody uses it.
struct OpenFile {
  std::weak_ptr<DatabaseCore> database;
  std::weak_ptr<SqlSession> session;  // the last one that was handed out
  VerifiedPassphrase verified;
};

// The files that this process has open. Opening one a second time would fail at its lock.
class OpenFiles {
 public:
  // Of this process: a forked child begins anew, since its parent's files and the threads that may hold the
  // mutex are not there. The list it inherited is left alone.
  static OpenFiles& instance();

  std::shared_ptr<SqlSession> connect(const ConnectRequest& request);

 private:
  std::shared_ptr<SqlSession> reuse(OpenFile& file, const std::shared_ptr<DatabaseCore>& database,
                                    const ConnectRequest& request);
  std::shared_ptr<SqlSession> open(const ConnectRequest& request);

  void check_passphrase(OpenFile& file, DatabaseCore& database, const ConnectRequest& request) const;
  VerifiedPassphrase fingerprint(const DatabaseCore& database, const ConnectRequest& request) const;

  const ForkGuard fork_guard_;
  const Key32 digest_key_ = [] {
    Key32 key;
    fill_random(key);
    return key;
  }();

  std::mutex mutex_;                    // held while a file is opened, so that nobody else opens it too
  std::map<fs::path, OpenFile> files_;  // by their canonical paths
};

OpenFiles& OpenFiles::instance() {
  static std::atomic<OpenFiles*> current = new OpenFiles;
  OpenFiles* files = current;
  if (files->fork_guard_.is_forked()) {
    auto* fresh = new OpenFiles;
    if (current.compare_exchange_strong(files, fresh)) return *fresh;
    delete fresh;  // another thread was faster
  }
  return *files;
}

// The one name of a file; nothing when there is no such file.
std::optional<fs::path> canonical_path(const std::string& path) {
  std::error_code error;
  fs::path canonical = fs::canonical(path, error);
  if (error) return std::nullopt;
  return canonical;
}

DatabaseBuilder make_builder(const ConnectRequest& request) {
  DatabaseBuilder builder;
  builder.passphrase = request.passphrase;
  builder.region_keys = request.region_keys;
  if (request.options) request.options->apply_to(builder);
  return builder;
}

std::shared_ptr<SqlSession> OpenFiles::connect(const ConnectRequest& request) {
  const std::lock_guard lock(mutex_);
  if (const auto path = canonical_path(request.path)) {
    const auto found = files_.find(*path);
    if (found != files_.end())
      if (const auto database = found->second.database.lock()) return reuse(found->second, database, request);
  }
  return open(request);
}

constexpr const char* kWhatKeepsOpen =
    "the file stays open until every handle on it is closed and no variable holds a Memory of it";

// What a second handle asks for must be what the first one got.
std::shared_ptr<SqlSession> OpenFiles::reuse(OpenFile& file, const std::shared_ptr<DatabaseCore>& database,
                                             const ConnectRequest& request) {
  const std::string& path = request.path;
  if (!database->txn_manager().io().is_in_place())
    throw ModuleError(
        ErrorKind::Operational,
        path +
            " was replaced by another file while this process holds it open. Save what a "
            "backup or a query still gives, close every handle on the old one, then connect again.",
        kWhatKeepsOpen);
  check_passphrase(file, *database, request);
  const auto refuse = [](const std::string& why) {
    throw ModuleError(ErrorKind::Programming, why, kWhatKeepsOpen);
  };

  std::shared_ptr<SqlSession> session = file.session.lock();
  if (session != nullptr && session->thread != current_thread_number())
    throw WrongThread(
        path +
        " is open on another thread of this process. A connection belongs to the thread that opened it, so "
        "open it once and dispatch work to that thread, or pass a Memory or MemoryMaintenance capability, "
        "which any thread may use.");
  if (request.create == true)
    refuse(path +
           " is already open in this process, so `create=True` cannot be honoured. Use a different path, or "
           "connect without `create`.");
  const bool region_keys = database->keys().region_keys_enabled();
  if (request.region_keys != region_keys)
    refuse(fmt::format("{} is already open in this process with region_keys={}", path, region_keys));
  if (request.options)
    refuse(
        path +
        " is already open in this process, so `options` cannot be applied. Pass them on the first connect.");

  if (session == nullptr) {
    // A closed handle may have left a token, which anybody can still trip.
    database->set_default_cancel(nullptr);
    file.session = session = std::make_shared<SqlSession>(database);
  }
  return session;
}

std::shared_ptr<SqlSession> OpenFiles::open(const ConnectRequest& request) {
  DatabaseBuilder builder = make_builder(request);
  builder.path = request.path;
  const std::shared_ptr<DatabaseCore> database = !request.create   ? builder.open_or_create()
                                                 : *request.create ? builder.create()
                                                                   : builder.open();
  auto session = std::make_shared<SqlSession>(database);
  std::erase_if(files_, [](const auto& entry) { return entry.second.database.expired(); });
  files_.insert_or_assign(database->path(), OpenFile{database, session, fingerprint(*database, request)});
  return session;
}

void OpenFiles::check_passphrase(OpenFile& file, DatabaseCore& database,
                                 const ConnectRequest& request) const {
  const VerifiedPassphrase given = fingerprint(database, request);
  const bool key_file_changed = given.key_file != file.verified.key_file;
  const bool right =
      key_file_changed ? database.verify_passphrase(view(request.passphrase)) : given == file.verified;
  if (!right)
    throw ModuleError(ErrorKind::Encryption,
                      "wrong passphrase for " + request.path + ", which this process already holds open");
  file.verified = given;
}

VerifiedPassphrase OpenFiles::fingerprint(const DatabaseCore& database, const ConnectRequest& request) const {
  return {Blake3().add(read_whole_file(database.key_path(), KeyFile::kSize)).finish<32>(),
          hmac_sha256(digest_key_, view(request.passphrase))};
}

}  // namespace

uint64_t current_thread_number() noexcept {
  static std::atomic<uint64_t> last{0};
  thread_local const uint64_t number = ++last;
  return number;
}

std::shared_ptr<SqlSession> open_session(const ConnectRequest& request) {
  system_path(request.path);  // refuses a path that names another file to the system
  return OpenFiles::instance().connect(request);
}

std::shared_ptr<SqlSession> create_session_in_memory(const ConnectRequest& request) {
  return std::make_shared<SqlSession>(make_builder(request).create_in_memory());
}

}  // namespace vorlane
