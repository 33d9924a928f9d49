#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/secret.h"
#include "crypto/key_wrap.h"
#include "json/value.h"

namespace vorlane {

// In an encrypted region an atom's vector, text and payload are laid end to end and sealed under a key of the
// atom's own. That key exists only wrapped under the region's `atom_wrap_key`, in a slot of the atom key
// store.

// What is sealed of an atom.
struct AtomParts {
  std::span<const float> vector;
  std::string_view text;
  std::string_view payload;  // JSON text
};

// Throws `Invalid` for a part that is too long for its length field.
SecretBytes encode_sealed_atom_blob(const AtomParts& parts);

// The decrypted bytes of one atom, which are overwritten at its end. Each part is checked when it is asked
// for; what is wrong is thrown as `Invalid`.
class OpenedAtom {
 public:
  // Checks that the lengths in the blob add up.
  explicit OpenedAtom(SecretBytes blob);
  OpenedAtom(OpenedAtom&&) = default;
  OpenedAtom& operator=(OpenedAtom&&) = default;

  SecretVector<float> vector() const;
  std::string_view text() const;
  std::string_view payload_text() const;
  JsonValue payload() const;  // its strings are secret

 private:
  SecretBytes blob_;
  std::string_view vector_, text_, payload_;  // within blob_
};

struct SealedAtom {
  std::string sealed;
  WrappedKey wrapped_key;
};

// Seals under a new key.
SealedAtom seal_atom(const Key32& wrap_key, int64_t atom_id, const AtomParts& parts);

// Seals under the key that the atom has. Throws `KeyUnwrapFailed` for one of another region.
std::string reseal_atom(const Key32& wrap_key, const WrappedKey& wrapped_key, int64_t atom_id,
                        const AtomParts& parts);

// Also throws `RegionSealTampered` for whatever was not sealed with this key and for this atom.
OpenedAtom open_sealed_atom(const Key32& wrap_key, const WrappedKey& wrapped_key, int64_t atom_id,
                            std::string_view sealed);

}  // namespace vorlane
