#include "base/random.h"

#include <openssl/rand.h>

#include "base/error.h"

namespace vorlane {

void fill_random(std::span<uint8_t> bytes) {
  VORLANE_CHECK(RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) == 1,
                "the system gives no random bytes");
}

}  // namespace vorlane
