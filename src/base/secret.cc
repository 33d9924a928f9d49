#include "base/secret.h"

namespace vorlane {

SecretBytes to_secret(std::string_view bytes) { return SecretBytes(bytes.begin(), bytes.end()); }

void SecretSink::append(std::string_view bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }

}  // namespace vorlane
