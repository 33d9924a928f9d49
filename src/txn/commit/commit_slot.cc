#include "txn/commit/commit_slot.h"

#include <algorithm>

#include "base/byte_order.h"
#include "base/bytes.h"
#include "crypto/labels.h"

#define XXH_INLINE_ALL
#include <xxhash.h>

namespace vorlane {
namespace {

constexpr uint64_t kNameHashSeed = 0x7461626C;
constexpr size_t kChecksummed = 76;  // bytes in front of the checksum
constexpr uint16_t kV1Marker = 0x5EB1;
constexpr size_t kMarkerPlace = 222;
constexpr size_t kTagPlace = 224;
constexpr uint64_t kStaleBit = uint64_t{1} << 63;
constexpr uint16_t kUnrecognizedScheme = 0xFFFF;

size_t max_tables(SlotFormat format) {
  return format == SlotFormat::Legacy ? CommitSlot::kMaxLegacyTables : CommitSlot::kMaxTables;
}

SlotFormat format_of(size_t table_count, uint16_t marker) {
  if (table_count == CommitSlot::kMaxLegacyTables) return SlotFormat::Legacy;
  if (table_count > CommitSlot::kMaxLegacyTables) return SlotFormat::Unrecognized;
  if (marker == kV1Marker) return SlotFormat::V1;
  return marker == 0 ? SlotFormat::Legacy : SlotFormat::Unrecognized;
}

NamedTableEntry decode_table(ByteReader& reader) {
  NamedTableEntry table;
  table.name_hash = reader.take<uint32_t>();
  const auto count = reader.take<uint64_t>();
  table.entry_count = count & ~kStaleBit;
  table.stale = (count & kStaleBit) != 0;
  table.root = reader.take<PageId>();
  table.depth = reader.take<uint16_t>();
  return table;
}

void append_table(std::string& bytes, const NamedTableEntry& table, SlotFormat format) {
  const bool stale = table.stale && format == SlotFormat::V1;
  append_le<uint32_t>(bytes, table.name_hash);
  append_le<uint64_t>(bytes, table.entry_count | (stale ? kStaleBit : 0));
  append_le<PageId>(bytes, table.root);
  append_le<uint16_t>(bytes, table.depth);
}

}  // namespace

uint32_t named_table_hash(std::string_view name) noexcept {
  return static_cast<uint32_t>(XXH64(name.data(), name.size(), kNameHashSeed));
}

CommitSlot CommitSlot::decode(std::string_view bytes) {
  CommitSlot slot;
  ByteReader reader(bytes);
  slot.txn_id = reader.take<TxnId>();
  slot.root = reader.take<PageId>();
  slot.depth = reader.take<uint16_t>();
  const auto scheme = reader.take<uint16_t>();
  slot.merkle_scheme = scheme <= 1 ? MerkleScheme(scheme) : MerkleScheme::Unrecognized;
  slot.entry_count = reader.take<uint64_t>();
  slot.catalog_root = reader.take<PageId>();
  slot.total_pages = reader.take<uint32_t>();
  slot.high_water_mark = reader.take<PageId>();
  slot.pending_free_head = reader.take<PageId>();
  slot.key_binding = reader.take<uint32_t>();
  reader.take(slot.key_check);
  slot.checksum = reader.take<uint64_t>();
  reader.take(slot.merkle_root);

  const size_t table_count = reader.take<uint16_t>();
  slot.format = format_of(table_count, load_le<uint16_t>(bytes.data() + kMarkerPlace));
  for (size_t i = 0; i < std::min(table_count, max_tables(slot.format)); ++i)
    slot.named_tables.push_back(decode_table(reader));
  if (slot.format == SlotFormat::V1) ByteReader(bytes.substr(kTagPlace)).take(slot.tag);
  return slot;
}

std::string CommitSlot::encode() const {
  std::string bytes;
  bytes.reserve(kSize);
  append_le<TxnId>(bytes, txn_id);
  append_le<PageId>(bytes, root);
  append_le<uint16_t>(bytes, depth);
  append_le<uint16_t>(bytes, merkle_scheme == MerkleScheme::Unrecognized
                                 ? kUnrecognizedScheme
                                 : static_cast<uint16_t>(merkle_scheme));
  append_le<uint64_t>(bytes, entry_count);
  append_le<PageId>(bytes, catalog_root);
  append_le<uint32_t>(bytes, total_pages);
  append_le<PageId>(bytes, high_water_mark);
  append_le<PageId>(bytes, pending_free_head);
  append_le<uint32_t>(bytes, key_binding);
  bytes += view(key_check);
  append_le<uint64_t>(bytes, XXH64(bytes.data(), kChecksummed, 0));
  bytes += view(merkle_root);

  const size_t table_count = std::min(named_tables.size(), max_tables(format));
  append_le<uint16_t>(bytes, static_cast<uint16_t>(table_count));
  for (size_t i = 0; i < table_count; ++i) append_table(bytes, named_tables[i], format);
  bytes.resize(kSize);
  if (format == SlotFormat::V1) {
    store_le<uint16_t>(bytes.data() + kMarkerPlace, kV1Marker);
    bytes.replace(kTagPlace, tag.size(), view(tag));
  }
  return bytes;
}

void CommitSlot::seal(const Key32& mac_key) {
  tag = {};
  format = named_tables.size() <= kMaxTables ? SlotFormat::V1 : SlotFormat::Legacy;
  if (format == SlotFormat::V1) tag = mac(mac_key);
}

bool CommitSlot::checksum_ok() const {
  if (format == SlotFormat::Unrecognized || merkle_scheme == MerkleScheme::Unrecognized) return false;
  return load_le<uint64_t>(encode().data() + kChecksummed) == checksum;
}

bool CommitSlot::verify_mac(const Key32& mac_key) const {
  if (format == SlotFormat::Unrecognized || merkle_scheme == MerkleScheme::Unrecognized) return false;
  return format == SlotFormat::Legacy || ct_eq_16(tag, mac(mac_key));
}

bool CommitSlot::is_authenticated(const Key32& mac_key) const {
  return format == SlotFormat::V1 && checksum_ok() && verify_mac(mac_key);
}

const NamedTableEntry* CommitSlot::find_table(uint32_t name_hash) const noexcept {
  const auto found = std::find_if(named_tables.begin(), named_tables.end(),
                                  [&](const NamedTableEntry& table) { return table.name_hash == name_hash; });
  if (found == named_tables.end() || (found->root == 0 && found->depth == 0)) return nullptr;
  return &*found;
}

// Covers everything in front of the tag.
std::array<uint8_t, 16> CommitSlot::mac(const Key32& mac_key) const {
  const Digest32 digest = HmacSha256(mac_key)
                              .add(label::kCommitSlot)
                              .add(std::string_view(encode()).substr(0, kTagPlace))
                              .finish();
  std::array<uint8_t, 16> first_half;
  std::copy_n(digest.begin(), first_half.size(), first_half.begin());
  return first_half;
}

}  // namespace vorlane
