#include "mem/opened/segment_format.h"

#include <bit>
#include <string>

#include "base/bytes.h"
#include "base/utf8.h"
#include "crypto/labels.h"
#include "mem/atoms/stored_atom.h"
#include "mem/region/region.h"
#include "vector/dictionary.h"

namespace vorlane {
namespace {

// The number of kinds in a sound dictionary.
std::optional<uint64_t> take_kinds(ByteReader& reader, const CancelFlag* cancel) {
  const auto count = reader.take<uint32_t>();
  Dictionary kinds;
  for (uint32_t code = 0; code < count; ++code) {
    poll_cancel(cancel);
    if (reader.rest().size() < sizeof(uint32_t)) return std::nullopt;
    const size_t length = reader.take<uint32_t>();
    if (reader.rest().size() < length + sizeof code) return std::nullopt;
    const std::string_view kind = reader.take(length);
    if (!is_utf8(kind) || reader.take<uint32_t>() != code || kinds.code_of(kind) != code) return std::nullopt;
  }
  return count == 0 ? std::nullopt : std::optional(count);
}

}  // namespace

AtomSetFingerprint::AtomSetFingerprint(const Region& region) {
  std::string bytes(label::kSealedAnnContent);
  append_le<int64_t>(bytes, region.id);
  append_le<uint16_t>(bytes, region.model.dim);
  append_le<uint8_t>(bytes, static_cast<uint8_t>(to_ann_metric(region.model.metric)));
  hasher_.add(bytes);
}

void AtomSetFingerprint::add(const StoredAtom& atom) {
  std::string bytes;
  append_le<int64_t>(bytes, atom.id());
  append_le<uint64_t>(bytes, atom.sealed().size());
  bytes += atom.sealed();
  append_le<uint8_t>(bytes, !atom.is_erased());
  if (!atom.is_erased()) {
    const AtomFacts facts = atom.facts();
    append_le<uint64_t>(bytes, facts.kind.size());
    bytes += facts.kind.view();
    append_le<uint32_t>(bytes, std::bit_cast<uint32_t>(facts.importance));
    append_le<uint32_t>(bytes, std::bit_cast<uint32_t>(facts.confidence));
    append_le<int64_t>(bytes, facts.created_at);
    append_le<uint8_t>(bytes, facts.immutable);
    append_le<uint8_t>(bytes, facts.expires_at.has_value());
    if (facts.expires_at) append_le<int64_t>(bytes, *facts.expires_at);
  }
  hasher_.add(bytes);
}

SegmentDigest region_config_fingerprint(const Region& region) {
  return ann_config_fingerprint({.metric = to_ann_metric(region.model.metric)});
}

SecretBytes encode_sealed_segment_plaintext(const Region& region, const SegmentDigest& atom_set,
                                            std::span<const std::string> kinds, const AnnIndex& index,
                                            const CancelFlag* cancel) {
  std::string head(view(atom_set));
  head += view(region_config_fingerprint(region));
  append_le<uint32_t>(head, static_cast<uint32_t>(kinds.size()));
  for (uint32_t code = 0; code < kinds.size(); ++code) {
    append_le<uint32_t>(head, static_cast<uint32_t>(kinds[code].size()));
    head += kinds[code];
    append_le<uint32_t>(head, code);
  }

  SecretBytes bytes;
  bytes.reserve(head.size() + ann_segment_size(index));
  const auto append = [&](std::string_view piece) { SecretSink(bytes).append(piece); };
  append(head);
  encode_ann_segment(index, append, cancel);
  return bytes;
}

std::optional<SealedSegmentPlaintext> decode_sealed_segment_plaintext(std::string_view bytes,
                                                                      const CancelFlag* cancel) {
  if (bytes.size() < 2 * sizeof(SegmentDigest) + sizeof(uint32_t)) return std::nullopt;
  ByteReader reader(bytes);
  SealedSegmentPlaintext segment;
  reader.take(segment.atom_set);
  reader.take(segment.config);
  const std::optional<uint64_t> kind_count = take_kinds(reader, cancel);
  if (!kind_count) return std::nullopt;

  segment.index = decode_ann_segment(reader.rest(), cancel);
  if (!check_attribute_codes(segment.index, {&*kind_count, 1}, cancel)) return std::nullopt;
  return segment;
}

}  // namespace vorlane
