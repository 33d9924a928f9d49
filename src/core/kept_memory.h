#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <utility>

#include "base/fork_guard.h"

namespace vorlane {

class DatabaseCore;
class KeptPlace;

// What an open database keeps only to be fast, in one list under one bound. Above it, what was used longest
// ago is let go. Of things that exceed it alone, the newest stays beside the others. Whoever still works with
// a thing holds it until he is done. Any thread may call it, and nothing is destroyed under its lock.
class KeptMemory {
 public:
  KeptMemory();  // bounded by a quarter of the memory that the process may use
  explicit KeptMemory(uint64_t bound) : bound_(bound) {}

  uint64_t bytes() const;

 private:
  friend class KeptPlace;

  struct Entry {
    std::shared_ptr<void> value;
    uint64_t bytes;
    KeptPlace* place;
  };
  using Entries = std::list<Entry>;

  const ForkGuard fork_guard_;
  const uint64_t bound_;
  mutable std::mutex mutex_;
  Entries entries_;  // the newest first
  uint64_t bytes_ = 0;
};

// The list of a database.
std::shared_ptr<KeptMemory> kept_memory(DatabaseCore& database);

// Kept<T> without its type.
class KeptPlace {
 public:
  explicit KeptPlace(std::shared_ptr<KeptMemory> memory) noexcept : memory_(std::move(memory)) {}
  ~KeptPlace();
  KeptPlace(const KeptPlace&) = delete;
  KeptPlace& operator=(const KeptPlace&) = delete;

  void keep(std::shared_ptr<void> value, uint64_t bytes);
  std::shared_ptr<void> use();
  std::shared_ptr<void> peek() const;
  std::shared_ptr<void> take();

 private:
  void move_entry_to(KeptMemory::Entries& gone) noexcept;

  const std::shared_ptr<KeptMemory> memory_;

  // Guarded by the mutex of the list.
  bool filled_ = false;
  KeptMemory::Entries::iterator entry_;
};

// The place of one thing in the list. It may be found empty at any time. Any thread may call it.
template <class T>
class Kept {
 public:
  explicit Kept(std::shared_ptr<KeptMemory> memory) noexcept : place_(std::move(memory)) {}

  // Replaces what is there. A thing that has grown is kept again, with its new size.
  void keep(std::shared_ptr<T> value, uint64_t bytes) {
    place_.keep(std::const_pointer_cast<std::remove_const_t<T>>(std::move(value)), bytes);
  }

  // Each gives null when the place is empty.
  std::shared_ptr<T> use() { return std::static_pointer_cast<T>(place_.use()); }  // makes it the newest
  std::shared_ptr<T> peek() const { return std::static_pointer_cast<T>(place_.peek()); }
  std::shared_ptr<T> take() { return std::static_pointer_cast<T>(place_.take()); }  // leaves it empty

 private:
  KeptPlace place_;
};

}  // namespace vorlane
