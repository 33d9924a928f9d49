#include "llm/client.h"

#include "base/bytes.h"
#include "base/hex.h"
#include "crypto/labels.h"
#include "crypto/sha256.h"

namespace vorlane {
namespace {

void append_item(std::string& bytes, std::string_view item) {
  append_le<uint64_t>(bytes, item.size());
  bytes += item;
}

std::string hex_digest(std::string_view bytes) {
  Sha256 hash;
  hash.add(bytes);
  Digest32 digest;
  hash.finish(digest);
  return to_hex(view(digest));
}

std::string digest_endpoint(std::string_view endpoint) {
  std::string bytes;
  append_item(bytes, label::kLlmEndpoint);
  append_item(bytes, without_trailing_slashes(endpoint));
  return hex_digest(bytes);
}

std::string digest_defaults(std::span<const WireDefault> defaults) {
  std::string bytes;
  append_item(bytes, label::kLlmWireDefaults);
  append_le<uint64_t>(bytes, defaults.size());
  for (const auto& [key, value] : defaults) {
    append_item(bytes, key);
    append_item(bytes, value);
  }
  return hex_digest(bytes);
}

}  // namespace

ClientIdentity ClientIdentity::of(std::string_view provider, std::string_view endpoint,
                                  std::span<const WireDefault> defaults) {
  return {std::string(provider), digest_endpoint(endpoint), digest_defaults(defaults)};
}

ClientIdentity ClientIdentity::in_process() {
  constexpr WireDefault kDefaults[] = {{"wire", "completion-request-v1"}};
  return of("in-process", "in-process://llm-client", kDefaults);
}

JsonValue ClientIdentity::to_json() const {
  return JsonObject{{"endpoint_sha256", endpoint_sha256},
                    {"provider", provider},
                    {"wire_defaults_sha256", wire_defaults_sha256}};
}

std::string_view without_trailing_slashes(std::string_view url) noexcept {
  while (url.ends_with('/')) url.remove_suffix(1);
  return url;
}

}  // namespace vorlane
