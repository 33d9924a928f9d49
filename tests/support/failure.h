#pragma once

#include <exception>
#include <functional>
#include <string>

namespace vorlane {

// The text of the exception that ends the call; "" when none does.
inline std::string failure_of(const std::function<void()>& call) {
  try {
    call();
    return "";
  } catch (const std::exception& failure) {
    return failure.what();
  }
}

}  // namespace vorlane
