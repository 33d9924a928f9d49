#include "crypto/key_wrap.h"

#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>
#include <new>
#include <span>

#include "base/storage_error.h"

namespace vorlane {
namespace {

enum Direction { Unwrap = 0, Wrap = 1 };  // as OpenSSL numbers them

bool run(Direction direction, const Key32& kek, std::span<const uint8_t> from, std::span<uint8_t> to) {
  static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "AES-256-WRAP", nullptr);
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                EVP_CIPHER_CTX_free);
  if (context == nullptr) throw std::bad_alloc();
  EVP_CIPHER_CTX_set_flags(context.get(), EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
  VORLANE_CHECK(EVP_CipherInit_ex2(context.get(), cipher, kek.data(), nullptr, direction, nullptr) == 1,
                "AES key wrap takes no key");
  int written = 0;
  ERR_set_mark();  // a wrong key leaves no error behind for others who use OpenSSL on this thread
  const int done =
      EVP_CipherUpdate(context.get(), to.data(), &written, from.data(), static_cast<int>(from.size()));
  ERR_pop_to_mark();
  return done == 1;
}

}  // namespace

WrappedKey aes_kw_wrap(const Key32& kek, const Key32& key) {
  WrappedKey wrapped;
  VORLANE_CHECK(run(Wrap, kek, key, wrapped), "AES key wrap failed");
  return wrapped;
}

std::optional<Key32> try_aes_kw_unwrap(const Key32& kek, const WrappedKey& wrapped) {
  Key32 key;
  if (!run(Unwrap, kek, wrapped, key)) return std::nullopt;
  return key;
}

Key32 aes_kw_unwrap(const Key32& kek, const WrappedKey& wrapped) {
  if (const auto key = try_aes_kw_unwrap(kek, wrapped)) return *key;
  throw StorageError(StorageError::KeyUnwrapFailed);
}

}  // namespace vorlane
