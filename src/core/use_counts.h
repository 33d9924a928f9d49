#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

namespace vorlane {

// Counts the uses of things that must not end now, by their ids. Any thread may call it, and a use ends on
// the thread on which it began.
class UseCounts {
 public:
  // Ends the uses that it stands for. The counts outlive it.
  class Guard {
   public:
    Guard(UseCounts& counts, std::vector<int64_t> ids) noexcept;
    Guard(Guard&& other) noexcept;
    Guard& operator=(Guard&&) = delete;
    ~Guard();

   private:
    UseCounts* counts_;
    std::vector<int64_t> ids_;
  };

  [[nodiscard]] Guard mark(std::vector<int64_t> ids);

  // The first of the ids that is in use.
  std::optional<int64_t> first_in_use(std::span<const int64_t> ids) const;
  bool is_in_use(int64_t id) const { return first_in_use({&id, 1}).has_value(); }
  bool has_below(int64_t id) const;

  // Whether the calling thread has a use. It must not wait for the end of others, who may be waiting for it.
  bool thread_has_one() const noexcept;

 private:
  void release(std::span<const int64_t> ids) noexcept;

  mutable std::mutex mutex_;
  std::unordered_map<int64_t, uint64_t> counts_;  // none is 0
};

}  // namespace vorlane
