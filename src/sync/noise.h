#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/secret.h"

namespace vorlane {

// Noise_NNpsk0_25519_ChaChaPoly_BLAKE2s, as noiseprotocol.org describes it. Nothing here knows of sockets.

// One direction of a channel: a key, and the number of the next message.
class NoiseCipher {
 public:
  static constexpr size_t kTagSize = 16;
  static constexpr size_t kLongestMessage = 65'535;
  static constexpr size_t kLongestPlaintext = kLongestMessage - kTagSize;

  NoiseCipher() = default;
  explicit NoiseCipher(const Key32& key) : key_(key) {}

  // Both append to `out`. What is not authentic gives false, and appends nothing.
  void encrypt(std::string_view plaintext, std::string& out, std::string_view associated = {});
  [[nodiscard]] bool decrypt(std::string_view message, std::string& out, std::string_view associated = {});

 private:
  Key32 key_;
  uint64_t nonce_ = 0;
};

struct NoiseCiphers {
  NoiseCipher from_initiator;
  NoiseCipher from_responder;
};

// One side of the handshake. The initiator writes a message and then reads one, the responder reads and then
// writes; after that both split().
class NoiseHandshake {
 public:
  // The private key is random and serves this one handshake.
  NoiseHandshake(const Key32& shared_key, const Key32& private_key);

  // Nothing, or false: the other side has another shared key, or sent what no honest peer does.
  std::optional<std::string> write_message();
  [[nodiscard]] bool read_message(std::string_view message);

  NoiseCiphers split() const;

 private:
  using PublicKey = std::array<uint8_t, 32>;

  bool mix_public_key(const PublicKey& key);
  void mix_hash(std::string_view bytes);
  void mix_key(std::string_view material);

  const Key32 private_key_;
  std::optional<PublicKey> remote_key_;
  size_t messages_ = 0;  // written and read

  Key32 chaining_key_;
  Key32 hash_;  // of everything so far
  NoiseCipher cipher_;
};

}  // namespace vorlane
