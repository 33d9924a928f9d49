#pragma once

#include <concepts>
#include <cstddef>
#include <memory>
#include <typeinfo>
#include <vector>

namespace vorlane {

// What an upper room keeps for one write transaction, and what savepoints take back together with the trees.
class Companion {
 public:
  virtual ~Companion() = default;

  // Where it stands now, such as the length of a list that only grows. A new one stands at 0.
  virtual size_t mark() const noexcept = 0;
  virtual void roll_back(size_t mark) noexcept = 0;
};

// The companions of a write transaction: one of each type, made on first use. They end with it.
class Companions {
 public:
  using Mark = std::vector<size_t>;  // of those that were there

  template <std::derived_from<Companion> T>
  T& get() {
    if (T* const found = find<T>()) return *found;
    return static_cast<T&>(*companions_.emplace_back(std::make_unique<T>()));
  }

  // Null when nobody has asked for it yet.
  template <std::derived_from<Companion> T>
  T* find() const noexcept {
    for (const std::unique_ptr<Companion>& held : companions_)
      if (Companion& companion = *held; typeid(companion) == typeid(T)) return static_cast<T*>(&companion);
    return nullptr;
  }

  Mark mark() const {
    Mark marks;
    for (const auto& companion : companions_) marks.push_back(companion->mark());
    return marks;
  }

  void roll_back(const Mark& marks) noexcept {
    for (size_t i = 0; i < companions_.size(); ++i)
      companions_[i]->roll_back(i < marks.size() ? marks[i] : 0);
  }

 private:
  std::vector<std::unique_ptr<Companion>> companions_;  // a handful, oldest first
};

}  // namespace vorlane
