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

  template <class T>
  T& get() {
    const std::lock_guard lock(mutex_);
    for (const auto& [type, object] : objects_)
      if (type == typeid(T)) return *static_cast<T*>(object.get());
    objects_.emplace_back(typeid(T), std::make_shared<T>());
    return *static_cast<T*>(objects_.back().second.get());
  }

 private:
  std::mutex mutex_;
  std::vector<std::pair<std::type_index, std::shared_ptr<void>>> objects_;  // a handful
};

}  // namespace vorlane
