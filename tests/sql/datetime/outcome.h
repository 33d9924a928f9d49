#pragma once

#include <string>

#include "sql/value/sql_error.h"

namespace vorlane {

// What a call gives, as text: its result, or the message of its failure.
template <class Call>
std::string outcome(Call call) {
  try {
    return call();
  } catch (const SqlError& error) {
    return error.what();
  }
}

struct TextCase {
  const char* input;
  const char* expected;
};

}  // namespace vorlane
