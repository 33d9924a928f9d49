#pragma once

#include <utility>
#include <variant>

namespace vorlane {

// What a function gives back whose failure is an answer and not an exception: the value, or why there is
// none.
template <class Value, class Failure>
class [[nodiscard]] Result {
 public:
  Result(Value value) : outcome_(std::in_place_index<0>, std::move(value)) {}
  Result(Failure failure) : outcome_(std::in_place_index<1>, std::move(failure)) {}

  explicit operator bool() const noexcept { return outcome_.index() == 0; }

  // Only where there is a value.
  Value& operator*() & { return std::get<0>(outcome_); }
  const Value& operator*() const& { return std::get<0>(outcome_); }
  Value&& operator*() && { return std::get<0>(std::move(outcome_)); }
  Value* operator->() { return &std::get<0>(outcome_); }
  const Value* operator->() const { return &std::get<0>(outcome_); }

  // Only where there is none.
  const Failure& failure() const { return std::get<1>(outcome_); }

 private:
  std::variant<Value, Failure> outcome_;
};

}  // namespace vorlane
