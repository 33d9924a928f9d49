#include "sync/crdt.h"

#include <utility>

#include "base/byte_order.h"

namespace vorlane {

CrdtMetadata CrdtMetadata::load(const char* bytes) noexcept {
  return {load_be<int64_t>(bytes), load_be<int32_t>(bytes + 8), load_be<uint64_t>(bytes + 12)};
}

void CrdtMetadata::append_to(std::string& bytes) const {
  append_be<int64_t>(bytes, timestamp);
  append_be<int32_t>(bytes, counter);
  append_be<uint64_t>(bytes, node_id);
}

std::optional<CrdtValue> CrdtValue::parse(std::string_view bytes) noexcept {
  if (bytes.size() < kHeaderSize || EntryKind(bytes[0]) > EntryKind::Tombstone) return std::nullopt;
  const auto kind = EntryKind(bytes[0]);
  return CrdtValue{kind, CrdtMetadata::load(bytes.data() + kStampOffset),
                   kind == EntryKind::Put ? bytes.substr(kHeaderSize) : std::string_view()};
}

std::string CrdtValue::encode() const {
  std::string bytes(kStampOffset, '\0');
  bytes[0] = static_cast<char>(kind);
  metadata.append_to(bytes);
  if (kind == EntryKind::Put) bytes += payload;
  return bytes;
}

CrdtMerge merge_crdt(std::string_view stored, std::string_view incoming) {
  const std::optional<CrdtValue> local = CrdtValue::parse(stored);
  if (!local) return {CrdtMerge::Incoming, std::string(incoming)};

  std::string canonical = local->encode();
  std::strong_ordering order = CrdtValue::parse(incoming).value().metadata <=> local->metadata;
  if (order == 0) order = incoming <=> std::string_view(canonical);
  if (order > 0) return {CrdtMerge::Incoming, std::string(incoming)};
  return {order < 0 ? CrdtMerge::Stored : CrdtMerge::Identical, std::move(canonical)};
}

}  // namespace vorlane
