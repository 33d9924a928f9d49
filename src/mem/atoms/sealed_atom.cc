#include "mem/atoms/sealed_atom.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>

#include "base/bytes.h"
#include "base/random.h"
#include "base/utf8.h"
#include "crypto/content_cipher.h"
#include "json/read.h"
#include "mem/error.h"

namespace vorlane {
namespace {

using Dimension = uint16_t;
using Length = uint32_t;

template <class Count>
char* put_count(char* at, size_t count, const char* part) {
  if (count > std::numeric_limits<Count>::max()) throw invalid("atom {} is too long to be sealed", part);
  store_le<Count>(at, static_cast<Count>(count));
  return at + sizeof(Count);
}

char* put_text(char* at, std::string_view text, const char* part) {
  return std::copy(text.begin(), text.end(), put_count<Length>(at, text.size(), part));
}

// Takes a count and as many elements.
template <class Count>
std::string_view take_part(ByteReader& reader, size_t element_size) {
  if (reader.rest().size() >= sizeof(Count)) {
    const size_t size = reader.take<Count>() * element_size;
    if (reader.rest().size() >= size) return reader.take(size);
  }
  throw invalid("sealed atom blob is truncated");
}

std::string_view checked_utf8(std::string_view bytes, const char* part) {
  if (!is_utf8(bytes)) throw invalid("sealed {} is not valid UTF-8", part);
  return bytes;
}

std::string seal_under(const Key32& atom_key, int64_t atom_id, const AtomParts& parts) {
  return content_cipher::seal(derive_content_keys(atom_key), static_cast<uint64_t>(atom_id),
                              view(encode_sealed_atom_blob(parts)));
}

}  // namespace

SecretBytes encode_sealed_atom_blob(const AtomParts& parts) {
  SecretBytes blob(sizeof(Dimension) + parts.vector.size_bytes() + 2 * sizeof(Length) + parts.text.size() +
                   parts.payload.size());
  char* at = put_count<Dimension>(blob.data(), parts.vector.size(), "vector");
  for (const float component : parts.vector) {
    store_le<uint32_t>(at, std::bit_cast<uint32_t>(component));
    at += sizeof component;
  }
  at = put_text(at, parts.text, "text");
  put_text(at, parts.payload, "payload");
  return blob;
}

OpenedAtom::OpenedAtom(SecretBytes blob) : blob_(std::move(blob)) {
  ByteReader reader(view(blob_));
  vector_ = take_part<Dimension>(reader, sizeof(float));
  text_ = take_part<Length>(reader, 1);
  payload_ = take_part<Length>(reader, 1);
  if (!reader.rest().empty()) throw invalid("sealed atom blob has trailing bytes");
}

SecretVector<float> OpenedAtom::vector() const {
  SecretVector<float> components(vector_.size() / sizeof(float));
  for (size_t i = 0; i < components.size(); ++i)
    components[i] = std::bit_cast<float>(load_le<uint32_t>(vector_.data() + i * sizeof(float)));
  return components;
}

std::string_view OpenedAtom::text() const { return checked_utf8(text_, "text"); }

std::string_view OpenedAtom::payload_text() const { return checked_utf8(payload_, "payload"); }

JsonValue OpenedAtom::payload() const {
  auto payload = read_secret_json(payload_text());
  if (!payload) throw invalid("sealed payload is invalid JSON: {}", payload.failure().message());
  return *std::move(payload);
}

SealedAtom seal_atom(const Key32& wrap_key, int64_t atom_id, const AtomParts& parts) {
  Key32 atom_key;
  fill_random(atom_key);
  return {seal_under(atom_key, atom_id, parts), aes_kw_wrap(wrap_key, atom_key)};
}

std::string reseal_atom(const Key32& wrap_key, const WrappedKey& wrapped_key, int64_t atom_id,
                        const AtomParts& parts) {
  return seal_under(aes_kw_unwrap(wrap_key, wrapped_key), atom_id, parts);
}

OpenedAtom open_sealed_atom(const Key32& wrap_key, const WrappedKey& wrapped_key, int64_t atom_id,
                            std::string_view sealed) {
  const ContentKeys keys = derive_content_keys(aes_kw_unwrap(wrap_key, wrapped_key));
  return OpenedAtom(content_cipher::open(keys, static_cast<uint64_t>(atom_id), sealed));
}

}  // namespace vorlane
