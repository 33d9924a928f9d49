#include "core/kept_memory.h"

#include <algorithm>

#include "base/usable_memory.h"
#include "core/database.h"

namespace vorlane {
namespace {

// Shared, since places may outlive their database.
struct KeptByDatabase {
  const std::shared_ptr<KeptMemory> memory = std::make_shared<KeptMemory>();
};

}  // namespace

KeptMemory::KeptMemory() : KeptMemory(usable_memory() / 4) {}

uint64_t KeptMemory::bytes() const {
  const std::lock_guard lock(mutex_);
  return bytes_;
}

std::shared_ptr<KeptMemory> kept_memory(DatabaseCore& database) {
  return database.attachments().get<KeptByDatabase>().memory;
}

// In a forked child the mutex may belong to a thread that is not there. The entry then ends with the list.
KeptPlace::~KeptPlace() {
  if (!memory_->fork_guard_.is_forked()) take();
}

void KeptPlace::move_entry_to(KeptMemory::Entries& gone) noexcept {
  if (!std::exchange(filled_, false)) return;
  memory_->bytes_ -= entry_->bytes;
  gone.splice(gone.end(), memory_->entries_, entry_);
}

void KeptPlace::keep(std::shared_ptr<void> value, uint64_t bytes) {
  KeptMemory::Entries made = {{std::move(value), bytes, this}}, gone;
  const std::lock_guard lock(memory_->mutex_);
  move_entry_to(gone);
  KeptMemory::Entries& entries = memory_->entries_;
  entries.splice(entries.begin(), made);
  entry_ = entries.begin();
  filled_ = true;
  memory_->bytes_ += bytes;
  if (memory_->bytes_ <= memory_->bound_) return;

  // An index of very many vectors may exceed the bound alone. It must not go with the next small thing.
  bool has_large = false;
  uint64_t newer = 0;
  for (auto next = entries.begin(); next != entries.end();) {
    const KeptMemory::Entry& entry = *next++;
    const bool stays = entry.bytes > memory_->bound_ ? !std::exchange(has_large, true)
                                                     : (newer += entry.bytes) <= memory_->bound_;
    if (!stays) entry.place->move_entry_to(gone);
  }
}

std::shared_ptr<void> KeptPlace::use() {
  const std::lock_guard lock(memory_->mutex_);
  if (!filled_) return nullptr;
  memory_->entries_.splice(memory_->entries_.begin(), memory_->entries_, entry_);
  return entry_->value;
}

std::shared_ptr<void> KeptPlace::peek() const {
  const std::lock_guard lock(memory_->mutex_);
  return filled_ ? entry_->value : nullptr;
}

std::shared_ptr<void> KeptPlace::take() {
  KeptMemory::Entries gone;
  const std::lock_guard lock(memory_->mutex_);
  move_entry_to(gone);
  return gone.empty() ? nullptr : std::move(gone.front().value);
}

}  // namespace vorlane
