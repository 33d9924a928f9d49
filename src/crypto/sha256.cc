// OpenSSL calls these functions deprecated, but only they keep their state in a plain struct; the processor's
// SHA instructions serve them all the same.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "crypto/sha256.h"

namespace vorlane {

Sha256::Sha256() noexcept { SHA256_Init(&state_); }

void Sha256::add(std::string_view bytes) noexcept { SHA256_Update(&state_, bytes.data(), bytes.size()); }

void Sha256::finish(Digest32& digest) noexcept { SHA256_Final(digest.data(), &state_); }

}  // namespace vorlane
