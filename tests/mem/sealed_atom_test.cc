#include "mem/atoms/sealed_atom.h"

#include <gtest/gtest.h>

#include "base/random.h"
#include "json/write.h"
#include "support/failure.h"
#include "support/hex.h"

namespace vorlane {
namespace {

const float kVector[] = {1, -2};
const AtomParts kParts{kVector, "hi", "{}"};

TEST(SealedAtom, BlobHasItsLayoutAndIsReadStrictly) {
  EXPECT_EQ(view(encode_sealed_atom_blob(kParts)),
            from_hex("0200 0000803f 000000c0 02000000 6869 02000000 7b7d"));

  constexpr const char* kTruncated = "sealed atom blob is truncated";
  const std::pair<const char*, const char*> cases[] = {
      {"0000 00000000 01000000 37", ""},
      {"00", kTruncated},
      {"0100 000000", kTruncated},
      {"0000 03000000 6869", kTruncated},
      {"0000 00000000 0100", kTruncated},
      {"0000 00000000 ffffffff 37", kTruncated},
      {"0000 00000000 01000000 37 00", "sealed atom blob has trailing bytes"},
      {"0000 01000000 ff 01000000 ff", "sealed text is not valid UTF-8"},
      {"0000 00000000 01000000 ff", "sealed payload is not valid UTF-8"},
      {"0000 00000000 00000000",
       "sealed payload is invalid JSON: EOF while parsing a value at line 1 column 0"},
  };
  for (const auto& [digits, failure] : cases) {
    const auto read = [blob = from_hex(digits)] {
      const OpenedAtom atom(to_secret(blob));
      atom.text();
      atom.payload();
    };
    EXPECT_EQ(failure_of(read), failure) << digits;
  }
}

TEST(SealedAtom, OpensOnlyWithItsKeysAndItsId) {
  Key32 wrap_key;
  fill_random(wrap_key);
  const SealedAtom atom = seal_atom(wrap_key, 7, kParts);
  const std::string resealed = reseal_atom(wrap_key, atom.wrapped_key, 7, kParts);
  EXPECT_NE(resealed, atom.sealed);
  for (const std::string& sealed : {atom.sealed, resealed}) {
    const OpenedAtom opened = open_sealed_atom(wrap_key, atom.wrapped_key, 7, sealed);
    EXPECT_EQ(opened.vector(), (SecretVector<float>{1, -2}));
    EXPECT_EQ(opened.text(), "hi");
    EXPECT_EQ(render_json_text(opened.payload()), "{}");
  }

  constexpr const char* kTampered = "region content failed authentication (wrong key or erased region)";
  const WrappedKey other_key = seal_atom(wrap_key, 7, kParts).wrapped_key;
  EXPECT_EQ(failure_of([&] { open_sealed_atom(wrap_key, atom.wrapped_key, 8, atom.sealed); }), kTampered);
  EXPECT_EQ(failure_of([&] { open_sealed_atom(wrap_key, other_key, 7, atom.sealed); }), kTampered);
  EXPECT_EQ(failure_of([&] { open_sealed_atom(Key32(), atom.wrapped_key, 7, atom.sealed); }),
            "key unwrap failed (AES-KW integrity check)");
}

}  // namespace
}  // namespace vorlane
