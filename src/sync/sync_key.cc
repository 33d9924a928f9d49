#include "sync/sync_key.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <algorithm>

#include "base/random.h"

namespace vorlane {
namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Without the padding, which can only be the third and fourth character of the last group.
std::string_view symbols_of(std::string_view text) {
  while (text.ends_with('=') && (text.size() - 1) % 4 >= 2) text.remove_suffix(1);
  return text;
}

// OpenSSL's decoder takes other forms too, and does not say what it dislikes.
Result<SecretBytes, std::string> decode_base64(std::string_view text) {
  const std::string_view symbols = symbols_of(text);
  if (const size_t offset = symbols.find_first_not_of(kAlphabet); offset != std::string_view::npos)
    return fmt::format("Invalid symbol {}, offset {}.", static_cast<uint8_t>(symbols[offset]), offset);
  if (symbols.size() % 4 == 1) return fmt::format("Invalid input length: {}", symbols.size());
  if (text.size() % 4 != 0) return std::string("Invalid padding");

  SecretBytes bytes;
  size_t waiting = 0;  // bits that fill no byte yet
  size_t waiting_count = 0;
  for (const char symbol : symbols) {
    waiting = waiting << 6 | kAlphabet.find(symbol);
    waiting_count += 6;
    if (waiting_count < 8) continue;
    waiting_count -= 8;
    bytes.push_back(static_cast<char>(waiting >> waiting_count));
    waiting &= (size_t{1} << waiting_count) - 1;
  }
  if (waiting != 0)
    return fmt::format("Invalid last symbol {}, offset {}.", static_cast<uint8_t>(symbols.back()),
                       symbols.size() - 1);
  return bytes;
}

}  // namespace

SecretBytes generate_sync_key() {
  Key32 key;
  fill_random(key);
  SecretBytes text(2 * key.size());
  text.resize(static_cast<size_t>(
      EVP_EncodeBlock(reinterpret_cast<uint8_t*>(text.data()), key.data(), static_cast<int>(key.size()))));
  return text;
}

Result<Key32, std::string> decode_sync_key(std::string_view text) {
  const auto bytes = decode_base64(text);
  if (!bytes) return bytes.failure();
  Key32 key;
  if (bytes->size() != key.size()) return fmt::format("expected {} bytes, got {}", key.size(), bytes->size());
  std::copy(bytes->begin(), bytes->end(), key.begin());
  return key;
}

}  // namespace vorlane
