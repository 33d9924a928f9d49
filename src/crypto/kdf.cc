#include "crypto/kdf.h"

#include <argon2.h>
#include <fmt/format.h>
#include <openssl/evp.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "base/storage_error.h"
#include "base/usable_memory.h"

namespace vorlane {
namespace {

constexpr uint32_t kMinIterations = 600'000;
constexpr uint32_t kMaxIterations = 10'000'000;
constexpr uint32_t kMaxPasses = 16;
constexpr uint32_t kMaxLanes = 0xFFFFFF;
constexpr uint64_t kMiB = 1024 * 1024;

[[noreturn]] void fail(std::string text, int code = 0) {
  throw StorageError(StorageError::Io, IoError{code, std::move(text)});
}

void check_pbkdf2(uint32_t iterations) {
  if (iterations < kMinIterations)
    fail(fmt::format("PBKDF2 iterations too low: {} (minimum {})", iterations, kMinIterations));
  if (iterations > kMaxIterations)
    fail(fmt::format("PBKDF2 iterations too high: {} (maximum {})", iterations, kMaxIterations));
}

Key32 kdf_pbkdf2(std::string_view passphrase, const Salt16& salt, uint32_t iterations) {
  if (passphrase.size() > INT_MAX) fail("password is too long");

  Key32 key;
  const int done =
      PKCS5_PBKDF2_HMAC(passphrase.data(), static_cast<int>(passphrase.size()), salt.data(), salt.size(),
                        static_cast<int>(iterations), EVP_sha256(), key.size(), key.data());
  VORLANE_CHECK(done == 1, "PBKDF2 failed");
  return key;
}

// The bytes that Argon2 fills.
uint64_t argon2_memory(uint32_t memory_kib, uint32_t lanes) {
  return uint64_t{memory_kib / (4 * lanes)} * (4 * lanes) * 1024;
}

void check_argon2id(uint32_t memory_kib, uint32_t passes, uint32_t lanes) {
  if (passes > kMaxPasses)
    fail(fmt::format("Argon2 time cost too high: {} (maximum {})", passes, kMaxPasses));
  if (lanes > kMaxLanes) fail(fmt::format("Argon2 parallelism too high: {} (maximum {})", lanes, kMaxLanes));
  if (memory_kib < 8 || memory_kib < 8 * lanes) fail("memory cost is too small");
  if (passes == 0) fail("time cost is too small");
  if (lanes == 0) fail("not enough threads");

  const uint64_t needed = argon2_memory(memory_kib, lanes);
  if (const uint64_t usable = usable_memory(); usable < needed)
    fail(fmt::format("Argon2 memory cost of {} MiB exceeds this machine's {} MiB of physical memory",
                     needed / kMiB, usable / kMiB),
         ENOMEM);
}

// Whether the system lets so many threads run at once.
bool can_start_threads(size_t count) {
  std::mutex gate;
  std::vector<std::jthread> started;
  const std::lock_guard closed(gate);  // opens first, and then they are joined
  try {
    while (started.size() < count) started.emplace_back([&gate] { const std::lock_guard wait(gate); });
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

// On how many threads libargon2 may work. When the system refuses it one, it frees its memory under those
// that run, and the process crashes. It starts new ones for each quarter of a pass, while those before may
// not have left the system's count yet. The key is the same with any number.
uint32_t choose_threads(uint32_t lanes) {
  const uint32_t useful = std::min(lanes, std::max(1U, std::thread::hardware_concurrency()));
  return useful == 1 || can_start_threads(2 * size_t{useful}) ? useful : 1;
}

Key32 kdf_argon2id(std::string_view passphrase, const Salt16& salt, uint32_t memory_kib, uint32_t passes,
                   uint32_t lanes) {
  if (passphrase.size() > UINT32_MAX) fail("password is too long");

  Key32 key;
  argon2_context context = {};
  context.out = key.data();
  context.outlen = key.size();
  context.pwd = reinterpret_cast<uint8_t*>(const_cast<char*>(passphrase.data()));  // only read
  context.pwdlen = static_cast<uint32_t>(passphrase.size());
  context.salt = const_cast<uint8_t*>(salt.data());  // only read
  context.saltlen = salt.size();
  context.t_cost = passes;
  context.m_cost = memory_kib;
  context.lanes = lanes;
  context.threads = choose_threads(lanes);
  context.version = ARGON2_VERSION_13;
  context.flags = ARGON2_DEFAULT_FLAGS;

  const int outcome = argon2_ctx(&context, Argon2_id);
  if (outcome == ARGON2_MEMORY_ALLOCATION_ERROR)
    fail(fmt::format("Argon2 memory cost of {} MiB cannot be allocated",
                     argon2_memory(memory_kib, lanes) / kMiB),
         ENOMEM);
  if (outcome != ARGON2_OK) fail(argon2_error_message(outcome));
  return key;
}

}  // namespace

void check_kdf(const Kdf& kdf) {
  const auto& [first, second, third] = kdf.parameters;
  kdf.id == Kdf::Pbkdf2 ? check_pbkdf2(first) : check_argon2id(first, second, third);
}

Key32 derive_kek(const Kdf& kdf, std::string_view passphrase, const Salt16& salt) {
  check_kdf(kdf);
  const auto& [first, second, third] = kdf.parameters;
  if (kdf.id == Kdf::Pbkdf2) return kdf_pbkdf2(passphrase, salt, first);
  return kdf_argon2id(passphrase, salt, first, second, third);
}

}  // namespace vorlane
