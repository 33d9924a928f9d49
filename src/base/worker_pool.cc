#include "base/worker_pool.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "base/control_groups.h"

namespace vorlane {
namespace {

// Calls of one function. Whoever works on it takes the next index until none is left that may begin.
class Job {
 public:
  Job(size_t n, const std::function<void(size_t)>& f) : n_(n), f_(f) {}

  // False when there was none to make.
  bool make_one_call() {
    size_t i = next_.load();
    do {
      if (i >= n_.load()) return false;
    } while (!next_.compare_exchange_weak(i, i + 1));
    run(i);
    return true;
  }

  void work() {
    while (make_one_call()) continue;
  }

  // From now on the indexes below this one may begin.
  void set_end(size_t n) { n_.store(n); }

  size_t calls_left() const {
    const size_t next = next_.load();
    return std::max(n_.load(), next) - next;
  }

  void enter() {
    const std::lock_guard lock(mutex_);
    ++helpers_;
  }

  void leave() {
    const std::lock_guard lock(mutex_);
    if (--helpers_ == 0) idle_.notify_all();
  }

  void finish() {
    std::unique_lock lock(mutex_);
    idle_.wait(lock, [&] { return helpers_ == 0; });
    if (error_) std::rethrow_exception(error_);
  }

 private:
  void run(size_t i) {
    try {
      f_(i);
    } catch (...) {
      const std::lock_guard lock(mutex_);
      if (i < failed_) {
        failed_ = i;
        error_ = std::current_exception();
      }
      set_end(0);
    }
  }

  std::atomic<size_t> n_;
  const std::function<void(size_t)>& f_;
  std::atomic<size_t> next_{0};
  std::mutex mutex_;
  std::condition_variable idle_;
  size_t helpers_ = 0;        // workers inside work(), the caller not counted
  size_t failed_ = SIZE_MAX;  // the lowest index that threw
  std::exception_ptr error_;
};

// Whether this thread works on a job, so that a parallel_for inside one runs where it stands.
thread_local bool inside_job = false;

// The threads. They start with the first job and end only with the process. The system may refuse some or all
// of them: the others, and whoever offers a job, then do the work.
class Pool {
 public:
  Pool() {
    try {
      for (size_t i = 1; i < worker_count(); ++i) std::thread([this] { serve(); }).detach();
    } catch (const std::exception&) {
    }
  }

  void offer(Job& job, size_t helpers) {
    {
      const std::lock_guard lock(mutex_);
      if (std::ranges::find(jobs_, &job) == jobs_.end()) jobs_.push_back(&job);
    }
    wake(helpers);
  }

  // Returns when no worker has it any more.
  void withdraw(Job& job) {
    {
      const std::lock_guard lock(mutex_);
      std::erase(jobs_, &job);
    }
    job.finish();
  }

 private:
  // A thread that wakes up to no work only stands in the way of the others.
  void wake(size_t helpers) {
    if (helpers >= worker_count() - 1) return wake_.notify_all();
    for (size_t i = 0; i < helpers; ++i) wake_.notify_one();
  }

  void serve() {
    // A thread takes memory for its first exception, and the process ends when there is none. So it does that
    // at once, not when something else has run out of memory.
    std::current_exception();
    inside_job = true;
    std::unique_lock lock(mutex_);
    for (;;) {
      std::erase_if(jobs_, [](const Job* job) { return job->calls_left() == 0; });
      if (jobs_.empty()) {
        wake_.wait(lock);
        continue;
      }
      Job& job = *jobs_.front();
      job.enter();
      lock.unlock();
      job.work();
      job.leave();
      lock.lock();
    }
  }

  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<Job*> jobs_;
};

std::atomic<Pool*> the_pool{nullptr};
std::mutex start_mutex;

// A forked child has none of its parent's threads: it forgets the pool and starts its own when it needs one.
void forget_pool() {
  the_pool.store(nullptr);
  new (&start_mutex) std::mutex;
}

Pool& pool() {
  if (Pool* running = the_pool.load()) return *running;
  const std::lock_guard lock(start_mutex);
  static const int watched = pthread_atfork(nullptr, nullptr, forget_pool);
  (void)watched;
  if (the_pool.load() == nullptr) the_pool.store(new Pool);  // its threads use it until the process ends
  return *the_pool.load();
}

// A process may be confined to a few cores of a large machine.
size_t count_usable_cores() noexcept {
  cpu_set_t cores;
  if (sched_getaffinity(getpid(), sizeof cores, &cores) == 0) return CPU_COUNT(&cores);
  return std::max(1U, std::thread::hardware_concurrency());
}

}  // namespace

// More threads would only use up the time of a container or a service sooner, and then all of them wait.
size_t worker_count() {
  static const size_t count = std::min(count_usable_cores(), ControlGroups::of_this_process().cores());
  return count;
}

void parallel_for(size_t n, const std::function<void(size_t)>& f) {
  if (n <= 1 || worker_count() == 1 || inside_job) {
    for (size_t i = 0; i < n; ++i) f(i);
    return;
  }
  Job job(n, f);
  pool().offer(job, n - 1);
  inside_job = true;
  job.work();
  inside_job = false;
  pool().withdraw(job);
}

bool is_inside_parallel_for() noexcept { return inside_job; }

void parallel_for_ranges(size_t n, size_t length, const std::function<void(size_t, size_t)>& f) {
  parallel_for((n + length - 1) / length, [&](size_t i) { f(i * length, std::min(n, (i + 1) * length)); });
}

struct WorkAhead::State {
  State(size_t n, size_t ahead, std::function<void(size_t)> f)
      : n(n), f(std::move(f)), ended(ahead, SIZE_MAX) {}

  void call(size_t i) {
    f(i);
    {
      const std::lock_guard lock(mutex);
      ended[i % ended.size()] = i;
    }
    one_ended.notify_one();
  }

  const size_t n;
  const std::function<void(size_t)> f;
  const std::function<void(size_t)> call_and_tell = [this](size_t i) { call(i); };
  Job job{0, call_and_tell};

  std::mutex mutex;
  std::condition_variable one_ended;
  std::vector<size_t> ended;  // under mutex: at i % ahead, the last such i
};

WorkAhead::WorkAhead(size_t n, size_t ahead, std::function<void(size_t)> f)
    : state_(std::make_unique<State>(n, ahead, std::move(f))) {}

WorkAhead::~WorkAhead() {
  state_->job.set_end(0);
  if (Pool* const running = the_pool.load()) running->withdraw(state_->job);
}

void WorkAhead::wait_for(size_t i) {
  State& state = *state_;
  const size_t ahead = state.ended.size();
  state.job.set_end(std::min(state.n, i + ahead));
  // It costs this thread time to wake a worker, so each gets several calls to make.
  const size_t left = state.job.calls_left();
  if (left > 0 && (left >= ahead / 3 || i + ahead == state.n)) pool().offer(state.job, (left + 2) / 3);

  const auto has_ended = [&] { return state.ended[i % ahead] == i; };
  std::unique_lock lock(state.mutex);
  while (!has_ended()) {
    lock.unlock();
    const bool was_inside = std::exchange(inside_job, true);
    const bool has_worked = state.job.make_one_call();
    inside_job = was_inside;
    lock.lock();
    if (!has_worked) state.one_ended.wait(lock, has_ended);
  }
}

}  // namespace vorlane
