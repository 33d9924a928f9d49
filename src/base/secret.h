#pragma once

#include <openssl/crypto.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

namespace vorlane {

// Gives memory back overwritten with zeros.
template <class T>
struct WipingAllocator {
  using value_type = T;

  WipingAllocator() = default;
  template <class U>
  WipingAllocator(const WipingAllocator<U>&) noexcept {}

  T* allocate(size_t count) { return std::allocator<T>().allocate(count); }
  void deallocate(T* memory, size_t count) noexcept {
    OPENSSL_cleanse(memory, count * sizeof(T));
    std::allocator<T>().deallocate(memory, count);
  }

  template <class U>
  bool operator==(const WipingAllocator<U>&) const noexcept {
    return true;
  }
};

template <class T>
using SecretVector = std::vector<T, WipingAllocator<T>>;

// A passphrase, or private text that was decrypted. No copy of it outlives its owner.
using SecretBytes = SecretVector<char>;

SecretBytes to_secret(std::string_view bytes);
inline std::string_view view(const SecretBytes& bytes) { return {bytes.data(), bytes.size()}; }

// Adds to SecretBytes what is written piece by piece, as by a JsonWriter.
class SecretSink {
 public:
  explicit SecretSink(SecretBytes& bytes) noexcept : bytes_(bytes) {}

  void push_back(char byte) { bytes_.push_back(byte); }
  void append(std::string_view bytes);

 private:
  SecretBytes& bytes_;
};

// A key of fixed size. It lies where its owner lies and is overwritten when that ends.
template <size_t N>
class SecretArray : public std::array<uint8_t, N> {
 public:
  SecretArray() noexcept { this->fill(0); }
  SecretArray(const SecretArray&) = default;
  SecretArray& operator=(const SecretArray&) = default;
  ~SecretArray() { OPENSSL_cleanse(this->data(), N); }
};

using Key32 = SecretArray<32>;

}  // namespace vorlane
