#pragma once

#include <array>
#include <cstddef>
#include <string_view>

namespace vorlane {

// Every fixed label of the system: what keeps a key, a tag or a digest made for one purpose from ever serving
// another. Files hold what was computed with them, so a label never changes; a new format gets a new one.
namespace label {

// A text whose length the formats fix.
template <size_t Length>
consteval std::string_view of_length(const char (&text)[Length + 1]) {
  return {text, Length};
}

// Subkeys of the root key.
inline constexpr auto kPageKey = of_length<14>("vorlane page 1");
inline constexpr auto kDataMacKey = of_length<18>("vorlane data mac 1");
inline constexpr auto kAuditKey = of_length<20>("vorlane audit tags 1");
inline constexpr auto kRegionWrapKey = of_length<22>("vorlane wrap regions 1");
inline constexpr auto kRegionStoreMacKey = of_length<27>("vorlane region record mac 1");

// Keys of the tags on key files and key backups.
inline constexpr auto kKeyFileDataMacKey = of_length<27>("vorlane key file data mac 1");
inline constexpr auto kLegacyKeyFileMacKey = of_length<19>("vorlane key files 1");
inline constexpr auto kKeyBackupMacKey = of_length<18>("vorlane key copy 1");

// Subkeys of a content key and of a region key.
inline constexpr auto kContentEncryptionKey = of_length<18>("vorlane seal enc 1");
inline constexpr auto kContentMacKey = of_length<18>("vorlane seal mac 1");
inline constexpr auto kAtomWrapKey = of_length<20>("vorlane wrap atoms 1");
inline constexpr auto kIdentityMacKey = of_length<23>("vorlane identity macs 1");

// Leads the bytes that the tag of a commit slot covers.
inline constexpr auto kCommitSlot = of_length<19>("vorlane slot tags 1");

// Lead the bytes of a BLAKE3 digest, but for the first, which is a key-derivation context.
inline constexpr auto kOverflowDigest = of_length<43>("vorlane digest of an overflow chain value 1");
inline constexpr auto kIdempotencyKeyMac = of_length<21>("vorlane binding mac 1");
inline constexpr auto kIdempotencyRequestMac = of_length<21>("vorlane request mac 1");
inline constexpr auto kAnnConfiguration = of_length<24>("vorlane ann parameters 1");
inline constexpr auto kAnnContent = of_length<20>("vorlane ann source 1");
inline constexpr auto kSealedAnnContent = of_length<27>("vorlane ann sealed source 1");

// The key of the generator that deals the signs of binary codes for vectors.
inline constexpr auto kBinarySigns = of_length<32>("vorlane signs of binary codes v1");

// Lead the bytes of the two SHA-256 digests that identify a language model's client.
inline constexpr std::string_view kLlmEndpoint = "vorlane llm endpoint 1";
inline constexpr std::string_view kLlmWireDefaults = "vorlane llm wire defaults 1";

inline constexpr std::array kAll = {
    kPageKey,
    kDataMacKey,
    kAuditKey,
    kRegionWrapKey,
    kRegionStoreMacKey,
    kKeyFileDataMacKey,
    kLegacyKeyFileMacKey,
    kKeyBackupMacKey,
    kContentEncryptionKey,
    kContentMacKey,
    kAtomWrapKey,
    kIdentityMacKey,
    kCommitSlot,
    kOverflowDigest,
    kIdempotencyKeyMac,
    kIdempotencyRequestMac,
    kAnnConfiguration,
    kAnnContent,
    kSealedAnnContent,
    kBinarySigns,
    kLlmEndpoint,
    kLlmWireDefaults,
};

consteval bool all_differ() {
  for (size_t i = 0; i < kAll.size(); ++i)
    for (size_t j = 0; j < i; ++j)
      if (kAll[i] == kAll[j]) return false;
  return true;
}
static_assert(all_differ());

}  // namespace label
}  // namespace vorlane
