#pragma once

#include <string>
#include <string_view>

#include "base/result.h"
#include "base/secret.h"

namespace vorlane {

// The key that two peers share is 32 bytes, which people pass around in Base64.

// The text of a new one.
SecretBytes generate_sync_key();

// The key, or what is wrong with the text. Only the canonical form is taken.
Result<Key32, std::string> decode_sync_key(std::string_view text);

}  // namespace vorlane
