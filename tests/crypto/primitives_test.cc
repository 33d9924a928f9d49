#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstring>
#include <new>
#include <numeric>

#include "base/bytes.h"
#include "base/storage_error.h"
#include "crypto/aes_ctr.h"
#include "crypto/hmac.h"
#include "crypto/kdf.h"
#include "crypto/key_wrap.h"
#include "crypto/page_cipher.h"
#include "crypto/subkeys.h"
#include "support/failure.h"
#include "support/few_threads.h"
#include "support/hex.h"

namespace vorlane {
namespace {

template <size_t N>
void read_hex(std::string_view digits, std::array<uint8_t, N>& field) {
  ByteReader(from_hex(digits)).take(field);
}

Key32 key_from(std::string_view digits) {
  Key32 key;
  read_hex(digits, key);
  return key;
}

Key32 counting_key() {
  Key32 key;
  std::iota(key.begin(), key.end(), 0);
  return key;
}

TEST(Hmac, KnownAnswers) {  // RFC 4231
  const struct {
    std::string key, message;
    const char* tag;
  } cases[] = {
      {std::string(20, '\x0b'), "Hi There",
       "b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7"},
      {"Jefe", "what do ya want for nothing?",
       "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
      {std::string(131, '\xaa'), "Test Using Larger Than Block-Size Key - Hash Key First",
       "60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54"},
  };
  for (const auto& [key, message, tag] : cases)
    EXPECT_EQ(to_hex(view(HmacSha256(key).add(message).finish())), tag);
}

TEST(AesCtr, KnownAnswer) {  // NIST SP 800-38A, F.5.5
  Nonce16 nonce;
  read_hex("f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff", nonce);
  std::string text = from_hex(
      "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e5130c81c46a35ce411e5fbc1191a0a52eff69f24"
      "45");
  aes256_ctr(key_from("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4"), nonce, text,
             text.data());
  EXPECT_EQ(to_hex(text),
            "601ec313775789a5b7a7f504bbf3d228f443e3ca4d62b59aca84e990cacaf5c52b0930daa23de94ce87017ba2d84988d"
            "dfc9c58d");
}

TEST(AesCtr, CarriesIntoTheUpperHalf) {
  const std::string zeros(32, '\0');
  std::string both = zeros, second = zeros;
  Nonce16 nonce;
  read_hex("0000000000000000ffffffffffffffff", nonce);
  aes256_ctr(counting_key(), nonce, zeros, both.data());
  read_hex("00000000000000010000000000000000", nonce);
  aes256_ctr(counting_key(), nonce, zeros, second.data());
  EXPECT_EQ(both.substr(16), second.substr(0, 16));
}

TEST(KeyWrap, KnownAnswerAndEveryChange) {  // RFC 3394, 4.6
  const Key32 key = key_from("00112233445566778899aabbccddeeff000102030405060708090a0b0c0d0e0f");
  const WrappedKey wrapped = aes_kw_wrap(counting_key(), key);
  EXPECT_EQ(to_hex(view(wrapped)),
            "28c9f404c4b810f4cbccb35cfb87f8263f5786e2d80ed326cbc7f0e71a99f43bfb988b9b7a02dd21");
  EXPECT_EQ(aes_kw_unwrap(counting_key(), wrapped), key);
  EXPECT_THROW(aes_kw_unwrap(key, wrapped), StorageError);
  for (size_t i = 0; i < wrapped.size(); ++i) {
    WrappedKey changed = wrapped;
    changed[i] ^= 1;
    EXPECT_FALSE(try_aes_kw_unwrap(counting_key(), changed).has_value());
  }
}

// Files hold what these derivations gave, so they may never change.
TEST(Subkeys, KnownAnswers) {
  const Key32 key = counting_key();
  const RootSubkeys root = derive_root_subkeys(key);
  const RegionStoreKeys region = derive_region_store_keys(key);
  const ContentKeys content = derive_content_keys(key);
  const struct {
    Key32 subkey;
    const char* expected;
  } cases[] = {
      {root.page_key, "d0cd09286328990111dc10869e1b6a8db20691bca4f66aef341b0082dd51225a"},
      {root.mac_key, "a6a92d397ba3dc6b81921e1de6db1b4a14f26ceeb3a46da3ab7acce28263ed52"},
      {root.audit_key, "e7f7c0cefbb6605e0e90ebb5ff8a9563321a2493a1482dfd488b1f3c76613a23"},
      {region.wrap_key, "e04e81e413bdc54f64b731de0b94fbf4a948ddc280fb480d79e0605585b76970"},
      {region.mac_key, "0cac7088c7a3ddefcd9d08d361e2dc68c1faaa920246a155e55630dd0411a257"},
      {content.encryption_key, "6c8b2528abe3daa7b518c13b2fce5c9f59a3baa6b6a61f5c47fcf39338e57d3c"},
      {content.mac_key, "96eba19d6ad278832f000a0163dd2e79b965f1ee20781fa09726adf0a935937a"},
      {derive_atom_wrap_key(key), "42a453f2db2773b335c8c9479ed60c4aceb759219645f8700e4e5cbf44ecce24"},
      {derive_identity_mac_key(key), "29f75e19c936df8c2d727e0b4eebf840161b9ab57f96c37e256eb6a5e811424d"},
      {derive_keyfile_data_mac_key(key), "b9bcd9c48e183ca630d324dcdace677ae7b14d44bf874fcd216c3d69289c673e"},
      {derive_legacy_keyfile_mac_key(key),
       "54f764ac2cdf8f69c826fda80529d902a21d146d7ed7436a022937f5804f06fb"},
      {derive_key_backup_mac_key(key), "9bca3e86d4e11a045d0c62121d6ced404e2f1b0c53304ddf1a2446c2949f1db1"},
  };
  for (const auto& [subkey, expected] : cases) EXPECT_EQ(to_hex(view(subkey)), expected);
}

TEST(Kdf, KnownAnswers) {
  Salt16 salt;
  std::iota(salt.begin(), salt.end(), 100);
  EXPECT_EQ(to_hex(view(derive_kek(Kdf::argon2id(19456, 2, 1), "correct horse", salt))),
            "a28c6fa5031b056bf37b9dedf51704bb24ddc269a7996f93e949a79bad0871ff");
  EXPECT_EQ(to_hex(view(derive_kek(Kdf::pbkdf2(600'000), "correct horse", salt))),
            "dfebed9f56b511f93c9438e2368c03bc5b5b0a6a7918f051e2440d95ec90f7b5");

  const Kdf four_lanes = Kdf::argon2id(19456, 2, 4);
  const Key32 key = derive_kek(four_lanes, "correct horse", salt);
  EXPECT_TRUE(holds_with_few_threads([&] { return derive_kek(four_lanes, "correct horse", salt) == key; }));
}

TEST(Kdf, RefusesBeforeItWorks) {
  const struct {
    Kdf kdf;
    const char* message;
  } cases[] = {
      {Kdf::pbkdf2(599'999), "I/O error: PBKDF2 iterations too low: 599999 (minimum 600000)"},
      {Kdf::pbkdf2(10'000'001), "I/O error: PBKDF2 iterations too high: 10000001 (maximum 10000000)"},
      {Kdf::argon2id(0, 17, 0), "I/O error: Argon2 time cost too high: 17 (maximum 16)"},
      {Kdf::argon2id(0, 16, 0x1000000),
       "I/O error: Argon2 parallelism too high: 16777216 (maximum 16777215)"},
      {Kdf::argon2id(31, 0, 4), "I/O error: memory cost is too small"},
      {Kdf::argon2id(32, 0, 0), "I/O error: time cost is too small"},
      {Kdf::argon2id(32, 1, 0), "I/O error: not enough threads"},
      {Kdf::argon2id(0xFFFFFFFF, 1, 1),
       "I/O error: Argon2 memory cost of 4194303 MiB exceeds this machine's "},
  };
  for (const auto& [kdf, message] : cases) {
    try {
      derive_kek(kdf, "", {});
      ADD_FAILURE() << message;
    } catch (const StorageError& error) {
      EXPECT_TRUE(std::string_view(error.what()).starts_with(message)) << error.what();
    }
  }
}

// A damaged key file may ask for any amount. What the process cannot have must be refused before the system
// ends it.
TEST(Kdf, KnowsWhatTheProcessMayUse) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer itself takes more than any limit";
#endif
  rlimit usual;
  getrlimit(RLIMIT_AS, &usual);
  const rlimit less{rlim_t{1} << 30, usual.rlim_max};
  setrlimit(RLIMIT_AS, &less);
  const std::string failure = failure_of([] { derive_kek(Kdf::argon2id(3 << 20, 1, 1), "", {}); });
  setrlimit(RLIMIT_AS, &usual);
  EXPECT_EQ(failure,
            "I/O error: Argon2 memory cost of 3072 MiB exceeds this machine's 1024 MiB of physical memory");
}

template <class T, class... Arguments>
void expect_wiped(const Arguments&... arguments) {
  alignas(T) unsigned char memory[sizeof(T)];
  std::memset(memory, 0, sizeof memory);
  (new (memory) T(arguments...))->~T();
  asm volatile("" : : "r"(memory) : "memory");
  for (const unsigned char byte : memory) ASSERT_EQ(byte, 0);
}

TEST(Secrets, LeaveNoTrace) {
  expect_wiped<Key32>(counting_key());
  expect_wiped<RootSubkeys>(derive_root_subkeys(counting_key()));
  expect_wiped<HmacSha256>(counting_key());
  expect_wiped<PageCipher>(counting_key(), counting_key(), 1U);
}

}  // namespace
}  // namespace vorlane
