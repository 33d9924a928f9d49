#pragma once

#include <initializer_list>
#include <string_view>

#include "base/secret.h"
#include "base/text.h"

namespace vorlane {

// Puts together what is said to a model. That may hold memories of an encrypted region, so neither the
// pieces nor the result outlive their use.
class PrivateText {
 public:
  PrivateText() = default;
  PrivateText(std::initializer_list<std::string_view> pieces) { append(pieces); }

  void append(std::initializer_list<std::string_view> pieces) {
    for (const std::string_view piece : pieces) SecretSink(bytes_).append(piece);
  }

  Text text() const { return Text::secret(view(bytes_)); }

 private:
  SecretBytes bytes_;
};

}  // namespace vorlane
