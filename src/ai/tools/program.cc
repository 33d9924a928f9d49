#include "ai/tools/program.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <system_error>
#include <thread>
#include <utility>

#include "base/storage_error.h"
#include "io/descriptor.h"

namespace vorlane {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr Seconds kGrace{2};
constexpr size_t kReadSize = 8192;

void check_code(int code) {
  if (code != 0) throw StorageError(StorageError::Io, IoError::from_errno(code));
}

// A pipe into which the program writes, and what has come out of it.
class Stream {
 public:
  explicit Stream(size_t limit) : limit_(limit) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw StorageError::last_io_error();
    reading_ = Descriptor(ends[0]);
    writing_ = Descriptor(ends[1]);
    if (!reading_.is_open() || !writing_.is_open()) throw StorageError::last_io_error();
  }

  const Descriptor& reading_end() const noexcept { return reading_; }
  Descriptor take_writing_end() noexcept { return std::move(writing_); }

  void read_some() {
    char buffer[kReadSize];
    const ssize_t count = read(reading_.number(), buffer, sizeof buffer);
    if (count < 0 && errno == EINTR) return;
    if (count <= 0) return void(reading_ = Descriptor());
    const size_t kept = std::min(static_cast<size_t>(count), limit_ - captured_.bytes.size());
    captured_.bytes.append(buffer, kept);
    captured_.truncated |= kept < static_cast<size_t>(count);
  }

  // Whoever still holds the pipe would be killed by its next line if nobody read it. A thread does that.
  CapturedStream finish() && {
    CapturedStream captured = std::exchange(captured_, {});
    limit_ = 0;
    try {
      if (reading_.is_open()) std::thread(&Stream::drain, std::move(*this)).detach();
    } catch (const std::system_error& error) {
      check_code(error.code().value());
    }
    return captured;
  }

 private:
  void drain() {
    while (reading_.is_open()) read_some();
  }

  size_t limit_;
  Descriptor reading_;  // absent from the end of the stream on
  Descriptor writing_;
  CapturedStream captured_;
};

// As exec takes them. They point into the texts.
std::vector<char*> to_pointers(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const std::string& text : texts) {
    if (text.find('\0') != std::string::npos) throw StorageError::io("nul byte found in provided data");
    pointers.push_back(const_cast<char*>(text.c_str()));
  }
  pointers.push_back(nullptr);
  return pointers;
}

// One of the two objects that tell posix_spawn what to do.
template <class T, int (*init)(T*), int (*destroy)(T*)>
struct SpawnObject {
  SpawnObject() { check_code(init(&value)); }
  ~SpawnObject() { destroy(&value); }
  SpawnObject(const SpawnObject&) = delete;
  SpawnObject& operator=(const SpawnObject&) = delete;

  T value;
};

// A child would inherit which signals are blocked and ignored, and Python ignores SIGPIPE.
void reset_signals(posix_spawnattr_t& attributes) {
  sigset_t all, none;
  sigfillset(&all);
  sigemptyset(&none);
  check_code(posix_spawnattr_setsigdefault(&attributes, &all));
  check_code(posix_spawnattr_setsigmask(&attributes, &none));
  check_code(posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK));
}

pid_t spawn(const ProgramCall& program, Descriptor output, Descriptor errors) {
  SpawnObject<posix_spawn_file_actions_t, posix_spawn_file_actions_init, posix_spawn_file_actions_destroy>
      files;
  check_code(posix_spawn_file_actions_adddup2(&files.value, output.number(), STDOUT_FILENO));
  check_code(posix_spawn_file_actions_adddup2(&files.value, errors.number(), STDERR_FILENO));
  check_code(posix_spawn_file_actions_addopen(&files.value, STDIN_FILENO, "/dev/null", O_RDONLY, 0));
  check_code(posix_spawn_file_actions_addchdir_np(&files.value, program.workdir.c_str()));

  SpawnObject<posix_spawnattr_t, posix_spawnattr_init, posix_spawnattr_destroy> attributes;
  reset_signals(attributes.value);

  const std::vector<char*> arguments = to_pointers(program.arguments);
  pid_t child;
  check_code(posix_spawnp(&child, arguments[0], &files.value, &attributes.value, arguments.data(),
                          to_pointers(program.environment).data()));
  return child;
}

// A running program. However its owner ends, it does not outlive him.
class Child {
 public:
  explicit Child(pid_t id) noexcept : id_(id), end_(static_cast<int>(syscall(SYS_pidfd_open, id, 0))) {}
  ~Child() { kill_if_running(); }
  Child(const Child&) = delete;
  Child& operator=(const Child&) = delete;

  // Becomes readable when the program ends. An old system has none, and the end is then seen a little later.
  const Descriptor& end() const noexcept { return end_; }

  std::optional<ProgramResult> find_result() noexcept {
    int status;
    const pid_t ended = waitpid(id_, &status, WNOHANG);
    if (ended == 0) return std::nullopt;
    forget();
    if (ended < 0) return ProgramResult{ProgramResult::Lost};
    if (!WIFEXITED(status)) return ProgramResult{ProgramResult::Signalled};
    return ProgramResult{ProgramResult::Exited, WEXITSTATUS(status)};
  }

  void kill_if_running() noexcept {
    if (id_ == 0) return;
    kill(id_, SIGKILL);
    while (waitpid(id_, nullptr, 0) < 0 && errno == EINTR) continue;
    forget();
  }

 private:
  void forget() noexcept {
    id_ = 0;
    end_ = Descriptor();
  }

  pid_t id_;  // 0 once it has been waited for, when another process may get the number
  Descriptor end_;
};

class Run {
 public:
  Run(const ProgramCall& program, const StopCheck& check)
      : output_(program.max_output_bytes),
        errors_(program.max_output_bytes),
        child_(spawn(program, output_.take_writing_end(), errors_.take_writing_end())),
        stop_(check) {}

  ProgramResult finish(Seconds timeout) && {
    std::optional<ProgramResult> result;
    read_until(timeout, [&] { return (result = child_.find_result()).has_value(); });
    child_.kill_if_running();
    if (!result) result = ProgramResult{ProgramResult::TimedOut};

    read_until(kGrace, [&] { return !output_.reading_end().is_open() && !errors_.reading_end().is_open(); });
    result->output = std::move(output_).finish();
    result->errors = std::move(errors_).finish();
    return *std::move(result);
  }

 private:
  template <class IsDone>
  void read_until(Seconds limit, IsDone is_done) {
    for (const Clock::time_point began = Clock::now(); !is_done(); stop_.tick()) {
      const Seconds left = limit - (Clock::now() - began);
      if (left <= Seconds::zero()) return;
      read_what_comes(
          std::chrono::ceil<std::chrono::milliseconds>(std::min<Seconds>(left, StopTimer::kInterval)));
    }
  }

  void read_what_comes(std::chrono::milliseconds wait) {
    pollfd waiting[] = {output_.reading_end().readable(), errors_.reading_end().readable(),
                        child_.end().readable()};
    if (poll(waiting, std::size(waiting), static_cast<int>(wait.count())) <= 0) return;
    if (waiting[0].revents != 0) output_.read_some();
    if (waiting[1].revents != 0) errors_.read_some();
  }

  Stream output_;
  Stream errors_;
  Child child_;
  StopTimer stop_;
};

}  // namespace

ProgramResult run_program(const ProgramCall& program, const StopCheck& check) {
  return Run(program, check).finish(program.timeout);
}

}  // namespace vorlane
