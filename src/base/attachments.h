#pragma once

#include <memory>
#include <mutex>
#include <typeindex>
#include <utility>
#include <vector>

namespace vorlane {

// Keeps one object of each type that is asked for, made on first use. Lower rooms hang their caches here,
// and the owner need not know them. A copy of the owner starts without any. Any thread may call it; what the
// objects themselves allow is their own affair.
class Attachments {
 public:
  Attachments() = default;
  Attachments(const Attachments&) {}
  Attachments& operator=(const Attachments&) { return *this; }

  // The object is made of `source`, usually the owner, and may ask for other attachments meanwhile. When two
  // threads are the first, both make one and the faster one's stays.
  template <class T, class... Source>
  T& get(const Source&... source) {
    std::unique_lock lock(mutex_);
    if (T* found = find<T>()) return *found;
    lock.unlock();
    auto made = std::make_shared<T>(source...);
    lock.lock();
    if (T* found = find<T>()) return *found;
    objects_.emplace_back(typeid(T), made);
    return *made;
  }

 private:
  template <class T>
  T* find() const noexcept {
    for (const auto& [type, object] : objects_)
      if (type == typeid(T)) return static_cast<T*>(object.get());
    return nullptr;
  }

  std::mutex mutex_;
  std::vector<std::pair<std::type_index, std::shared_ptr<void>>> objects_;  // a handful
};

}  // namespace vorlane
