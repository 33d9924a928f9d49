#pragma once

#include <random>
#include <string>

#include "json/value.h"

namespace vorlane {

// Any document, its objects and arrays nested at most `depth` deep.
inline JsonValue random_document(std::mt19937& random, int depth) {
  static const std::string kCharacters[] = {"a", "b", "é", "\"", "\\", "\n", "\x01", "\U0001F600", "/", " "};
  const auto random_text = [&] {
    std::string text;
    for (size_t i = random() % 4 * (random() % 12); i > 0; --i) text += kCharacters[random() % 10];
    return text;
  };
  switch (random() % (depth == 0 ? 4 : 6)) {
    case 0:
      return nullptr;
    case 1:
      return random() % 2 == 0;
    case 2:
      return static_cast<int64_t>(random()) - 0x80000000;
    case 3:
      return random_text();
    case 4: {
      JsonArray elements;
      for (size_t i = random() % 5; i > 0; --i) elements.push_back(random_document(random, depth - 1));
      return elements;
    }
    default: {
      JsonObject members;
      for (size_t i = random() % 30; i > 0; --i)
        members.set(random_text(), random_document(random, depth - 1));
      return members;
    }
  }
}

}  // namespace vorlane
