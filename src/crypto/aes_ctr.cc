#include "crypto/aes_ctr.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <new>

#include "base/error.h"
#include "base/scratch.h"

namespace vorlane {
namespace {

// Making a context costs more than using one, so each thread keeps one.
class CounterMode {
 public:
  CounterMode() {
    if (context_ == nullptr) throw std::bad_alloc();
    set_key(cipher(), Key32(), Nonce16());
  }

  void run(const Key32& key, const Nonce16& nonce, std::string_view from, char* to) {
    set_key(nullptr, key, nonce);
    while (!from.empty()) {
      const size_t step = std::min(from.size(), kLongestStep);
      int written = 0;
      const int done =
          EVP_EncryptUpdate(context_.get(), reinterpret_cast<uint8_t*>(to), &written,
                            reinterpret_cast<const uint8_t*>(from.data()), static_cast<int>(step));
      VORLANE_CHECK(done == 1, "AES-256-CTR failed");
      from.remove_prefix(step);
      to += step;
    }
    set_key(nullptr, Key32(), Nonce16());  // overwrites the key schedule
  }

 private:
  static constexpr size_t kLongestStep = size_t{1} << 30;  // OpenSSL counts in int

  static const EVP_CIPHER* cipher() {
    static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "AES-256-CTR", nullptr);
    return cipher;
  }

  void set_key(const EVP_CIPHER* cipher, const Key32& key, const Nonce16& nonce) {
    VORLANE_CHECK(EVP_EncryptInit_ex2(context_.get(), cipher, key.data(), nonce.data(), nullptr) == 1,
                  "AES-256-CTR takes no key");
  }

  struct Free {
    void operator()(EVP_CIPHER_CTX* context) const noexcept { EVP_CIPHER_CTX_free(context); }
  };
  std::unique_ptr<EVP_CIPHER_CTX, Free> context_{EVP_CIPHER_CTX_new()};
};

}  // namespace

void aes256_ctr(const Key32& key, const Nonce16& nonce, std::string_view from, char* to) {
  Scratch<CounterMode>()->run(key, nonce, from, to);
}

}  // namespace vorlane
