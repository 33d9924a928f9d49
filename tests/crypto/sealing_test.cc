#include <gtest/gtest.h>

#include "base/storage_error.h"
#include "crypto/content_cipher.h"
#include "crypto/page_cipher.h"

namespace vorlane {
namespace {

using SealedPage = std::array<char, kSealedPageSize>;

Key32 filled_key(uint8_t byte) {
  Key32 key;
  key.fill(byte);
  return key;
}

PageCipher::Body sample_body() {
  PageCipher::Body body;
  for (size_t i = 0; i < body.size(); ++i) body[i] = static_cast<uint8_t>(i * 7);
  return body;
}

// The body, or the text of the error; a refused page must not touch the buffer.
std::string open_page(const PageCipher& cipher, PageId id, const SealedPage& sealed) {
  PageCipher::Body body = {};
  try {
    cipher.decrypt_page(id, sealed, body);
    return std::string(view(body));
  } catch (const StorageError& error) {
    EXPECT_EQ(body, PageCipher::Body{});
    return error.what();
  }
}

TEST(PageCipher, OpensOnlyWhatWasSealedAsThisPage) {
  const PageCipher cipher(filled_key(1), filled_key(2), 5);
  const PageCipher::Body body = sample_body();
  SealedPage sealed, again;
  cipher.encrypt_page(9, body, sealed);
  cipher.encrypt_page(9, body, again);
  EXPECT_NE(sealed, again);
  EXPECT_EQ(open_page(cipher, 9, sealed), view(body));
  EXPECT_EQ(open_page(PageCipher(filled_key(1), filled_key(2), 5), 9, again), view(body));

  const std::string tampered = "page page:9 failed MAC verification: data has been tampered with";
  EXPECT_EQ(open_page(cipher, 10, sealed),
            "page page:10 failed MAC verification: data has been tampered with");
  EXPECT_EQ(open_page(PageCipher(filled_key(1), filled_key(2), 6), 9, sealed), tampered);
  EXPECT_EQ(open_page(PageCipher(filled_key(1), filled_key(3), 5), 9, sealed), tampered);
  for (size_t i = 0; i < sealed.size(); i += i < 16 || i > kSealedPageSize - 40 ? 1 : 97) {
    SealedPage changed = sealed;
    changed[i] ^= 0x10;
    EXPECT_EQ(open_page(cipher, 9, changed), tampered) << "byte " << i;
  }
}

TEST(ContentCipher, OpensOnlyWhatWasSealedForThisItem) {
  const ContentKeys keys = derive_content_keys(filled_key(1));
  const ContentKeys others = derive_content_keys(filled_key(2));
  for (const size_t size : {0, 1, 16, 17, 100'000}) {
    const std::string plaintext(size, 'p');
    const std::string sealed = content_cipher::seal(keys, 7, plaintext);
    EXPECT_EQ(sealed.size(), size + 48);
    EXPECT_NE(sealed, content_cipher::seal(keys, 7, plaintext));
    EXPECT_EQ(view(content_cipher::open(keys, 7, sealed)), plaintext);

    EXPECT_THROW(content_cipher::open(keys, 8, sealed), StorageError);
    EXPECT_THROW(content_cipher::open(others, 7, sealed), StorageError);
    EXPECT_THROW(content_cipher::open(keys, 7, std::string_view(sealed).substr(1)), StorageError);
    for (const size_t place : {size_t{0}, sealed.size() - 33, sealed.size() - 1}) {
      std::string changed = sealed;
      changed[place] ^= 1;
      EXPECT_THROW(content_cipher::open(keys, 7, changed), StorageError);
    }
  }
}

}  // namespace
}  // namespace vorlane
