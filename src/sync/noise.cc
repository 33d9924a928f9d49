#include "sync/noise.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <algorithm>
#include <memory>
#include <new>

#include "base/bytes.h"

namespace vorlane {
namespace {

constexpr std::string_view kProtocolName = "Noise_NNpsk0_25519_ChaChaPoly_BLAKE2s";

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

template <class T>
Owned<T> own(T* object, void (*free)(T*)) {
  if (object == nullptr) throw std::bad_alloc();
  return {object, free};
}

const uint8_t* bytes_of(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }

Key32 blake2s(std::string_view bytes) {
  Key32 hash;
  VORLANE_CHECK(EVP_Digest(bytes.data(), bytes.size(), hash.data(), nullptr, EVP_blake2s256(), nullptr) == 1,
                "BLAKE2s failed");
  return hash;
}

Key32 hmac_blake2s(const Key32& key, std::string_view bytes) {
  Key32 tag;
  VORLANE_CHECK(HMAC(EVP_blake2s256(), key.data(), static_cast<int>(key.size()), bytes_of(bytes),
                     bytes.size(), tag.data(), nullptr) != nullptr,
                "HMAC-BLAKE2s failed");
  return tag;
}

template <size_t Count>
std::array<Key32, Count> hkdf(const Key32& chaining_key, std::string_view material) {
  const Key32 key = hmac_blake2s(chaining_key, material);
  std::array<Key32, Count> outputs;
  SecretArray<sizeof(Key32) + 1> input;  // the output before, if there is one, and the number of this one
  for (size_t i = 0; i < Count; ++i) {
    input.back() = static_cast<uint8_t>(i + 1);
    outputs[i] = hmac_blake2s(key, view(input).substr(i == 0 ? sizeof(Key32) : 0));
    std::copy(outputs[i].begin(), outputs[i].end(), input.begin());
  }
  return outputs;
}

Owned<EVP_PKEY> x25519_pair(const Key32& private_key) {
  return own(EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, private_key.data(), private_key.size()),
             EVP_PKEY_free);
}

std::array<uint8_t, 32> x25519_public_key(const Key32& private_key) {
  std::array<uint8_t, 32> key;
  size_t size = key.size();
  VORLANE_CHECK(EVP_PKEY_get_raw_public_key(x25519_pair(private_key).get(), key.data(), &size) == 1,
                "X25519 gives no public key");
  return key;
}

// Nothing for a public key that makes the secret zero.
std::optional<Key32> x25519(const Key32& private_key, std::string_view public_key) {
  const auto context = own(EVP_PKEY_CTX_new(x25519_pair(private_key).get(), nullptr), EVP_PKEY_CTX_free);
  const auto remote =
      own(EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, bytes_of(public_key), public_key.size()),
          EVP_PKEY_free);
  Key32 secret;
  size_t size = secret.size();
  if (EVP_PKEY_derive_init(context.get()) == 1 &&
      EVP_PKEY_derive_set_peer(context.get(), remote.get()) == 1 &&
      EVP_PKEY_derive(context.get(), secret.data(), &size) == 1)
    return secret;
  ERR_clear_error();  // the thread's next user of OpenSSL would take it for his
  return std::nullopt;
}

// ChaCha20-Poly1305 over one message.
class ChaChaPoly {
 public:
  enum Direction { kDecrypt, kEncrypt };

  ChaChaPoly(Direction direction, const Key32& key, uint64_t counter, std::string_view associated) {
    std::array<uint8_t, 12> nonce = {};
    store_le<uint64_t>(nonce.data() + 4, counter);
    expect(EVP_CipherInit_ex2(context_.get(), EVP_chacha20_poly1305(), key.data(), nonce.data(), direction,
                              nullptr));
    update(associated, nullptr);
  }

  void run(std::string_view input, std::string& out) {
    out.resize(out.size() + input.size());
    update(input, out.data() + out.size() - input.size());
  }

  void append_tag(std::string& out) {
    std::array<uint8_t, NoiseCipher::kTagSize> tag;
    expect(finish());
    expect(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_GET_TAG, tag.size(), tag.data()));
    out += view(tag);
  }

  bool has_tag(std::string_view tag) {
    expect(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG, static_cast<int>(tag.size()),
                               const_cast<char*>(tag.data())));
    return finish() == 1;
  }

 private:
  static void expect(int status) { VORLANE_CHECK(status == 1, "ChaCha20-Poly1305 failed"); }

  void update(std::string_view input, char* to) {
    if (input.empty()) return;
    int written = 0;
    expect(EVP_CipherUpdate(context_.get(), reinterpret_cast<uint8_t*>(to), &written, bytes_of(input),
                            static_cast<int>(input.size())));
  }

  int finish() {
    uint8_t nothing;
    int written = 0;
    return EVP_CipherFinal_ex(context_.get(), &nothing, &written);
  }

  const Owned<EVP_CIPHER_CTX> context_ = own(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
};

}  // namespace

void NoiseCipher::encrypt(std::string_view plaintext, std::string& out, std::string_view associated) {
  ChaChaPoly cipher(ChaChaPoly::kEncrypt, key_, nonce_++, associated);
  cipher.run(plaintext, out);
  cipher.append_tag(out);
}

bool NoiseCipher::decrypt(std::string_view message, std::string& out, std::string_view associated) {
  if (message.size() < kTagSize) return false;
  const size_t length = message.size() - kTagSize;
  ChaChaPoly cipher(ChaChaPoly::kDecrypt, key_, nonce_, associated);
  cipher.run(message.substr(0, length), out);
  if (!cipher.has_tag(message.substr(length))) {
    out.resize(out.size() - length);
    return false;
  }
  ++nonce_;
  return true;
}

NoiseHandshake::NoiseHandshake(const Key32& shared_key, const Key32& private_key)
    : private_key_(private_key), chaining_key_(blake2s(kProtocolName)), hash_(chaining_key_) {
  mix_hash("");  // the prologue

  const auto [chaining_key, for_hash, key] = hkdf<3>(chaining_key_, view(shared_key));
  chaining_key_ = chaining_key;
  mix_hash(view(for_hash));
  cipher_ = NoiseCipher(key);
}

std::optional<std::string> NoiseHandshake::write_message() {
  const PublicKey key = x25519_public_key(private_key_);
  if (!mix_public_key(key)) return std::nullopt;
  std::string payload;
  cipher_.encrypt("", payload, view(hash_));
  mix_hash(payload);
  return std::string(view(key)) + payload;
}

bool NoiseHandshake::read_message(std::string_view message) {
  if (message.size() < sizeof(PublicKey)) return false;
  ByteReader reader(message);
  reader.take(remote_key_.emplace());
  std::string payload;
  if (!mix_public_key(*remote_key_) || !cipher_.decrypt(reader.rest(), payload, view(hash_))) return false;
  mix_hash(reader.rest());
  return true;
}

NoiseCiphers NoiseHandshake::split() const {
  VORLANE_CHECK(messages_ == 2, "the handshake is not finished");
  const auto [first, second] = hkdf<2>(chaining_key_, "");
  return {NoiseCipher(first), NoiseCipher(second)};
}

// Each message begins with its writer's public key. With the second one, both know the common secret.
bool NoiseHandshake::mix_public_key(const PublicKey& key) {
  mix_hash(view(key));
  mix_key(view(key));
  if (++messages_ == 1) return true;
  const std::optional<Key32> secret = x25519(private_key_, view(remote_key_.value()));
  if (secret) mix_key(view(*secret));
  return secret.has_value();
}

void NoiseHandshake::mix_hash(std::string_view bytes) {
  SecretBytes input = to_secret(view(hash_));
  SecretSink(input).append(bytes);
  hash_ = blake2s(view(input));
}

void NoiseHandshake::mix_key(std::string_view material) {
  const auto [chaining_key, key] = hkdf<2>(chaining_key_, material);
  chaining_key_ = chaining_key;
  cipher_ = NoiseCipher(key);
}

}  // namespace vorlane
