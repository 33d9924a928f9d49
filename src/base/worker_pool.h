#pragma once

#include <cstddef>
#include <functional>
#include <memory>

namespace vorlane {

// How many threads `parallel_for` can use, the caller's own among them.
size_t worker_count();

// Calls f(0) to f(n - 1), in any order and on any thread of the process's worker pool, and returns when all
// have ended. The first exception of the lowest index is thrown here; calls that had not begun by then are
// left out. A call from inside f runs on its own thread.
void parallel_for(size_t n, const std::function<void(size_t)>& f);

// Whether the calling thread is inside such an f.
bool is_inside_parallel_for() noexcept;

// The same as `parallel_for` for f(begin, end) with ranges of `length` numbers that together are 0 to n - 1.
void parallel_for_ranges(size_t n, size_t length, const std::function<void(size_t, size_t)>& f);

// Has the worker pool call f(0) to f(n - 1), which do not throw, for a thread that uses their results in this
// order. No worker ever waits for that thread, and that waits only for calls that are under way: so it may do
// anything meanwhile, work of the pool included.
class WorkAhead {
 public:
  // f(i + ahead) begins only when the thread is done with the result of f(i).
  WorkAhead(size_t n, size_t ahead, std::function<void(size_t)> f);
  // Waits for the calls that have begun, and leaves out the others.
  ~WorkAhead();

  // For each i in turn; it says that the thread is done with those before. Returns when f(i) has ended, and
  // makes calls itself until then.
  void wait_for(size_t i);

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace vorlane
