#include "sync/patch.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/bytes.h"
#include "base/huge_pages.h"
#include "sync/error.h"
#include "sync/limits.h"

namespace vorlane {
namespace {

constexpr uint32_t kMagic = 0x53594E43;
constexpr uint8_t kVersion = 2;
constexpr size_t kCountOffset = 14;

const char* to_string(EntryKind kind) { return kind == EntryKind::Put ? "Put" : "Tombstone"; }

// What is wrong with an entry of a CRDT patch, if anything.
std::optional<std::string> find_crdt_fault(const PatchEntry& entry) {
  const std::string_view bytes = entry.value;
  if (bytes.size() < CrdtValue::kHeaderSize)
    return fmt::format("CRDT value too short: expected at least {} bytes, got {}", CrdtValue::kHeaderSize,
                       bytes.size());
  const std::optional<CrdtValue> value = CrdtValue::parse(bytes);
  if (!value) return fmt::format("invalid CRDT entry kind: {}", static_cast<uint8_t>(bytes[0]));
  if (value->kind != entry.kind)
    return fmt::format("wire kind {} does not match encoded kind {}", to_string(entry.kind),
                       to_string(value->kind));
  if (value->metadata != entry.metadata) return "wire metadata does not match encoded metadata";
  if (bytes.find_first_not_of('\0', 1) < CrdtValue::kStampOffset) return "encoded padding is not canonical";
  if (entry.kind == EntryKind::Tombstone && bytes.size() > CrdtValue::kHeaderSize)
    return "encoded tombstone carries trailing data";
  return std::nullopt;
}

void validate_entry(size_t index, const PatchEntry& entry) {
  if (entry.metadata) {
    if (const auto fault = find_crdt_fault(entry))
      throw PatchError(PatchError::InvalidCrdtEntry, {index, *fault});
  } else if (entry.kind == EntryKind::Tombstone && !entry.value.empty()) {
    throw PatchError(PatchError::InvalidEntry, {index, "physical tombstone carries a value"});
  }
}

void require_bytes(std::string_view bytes, size_t end) {
  if (end > bytes.size()) throw PatchError(PatchError::Truncated, {end, bytes.size()});
}

}  // namespace

// Reads the header only.
Patch::Patch(std::string_view bytes) : bytes_(bytes) {
  if (bytes.size() > SyncLimits::kPayload)
    throw PatchError(PatchError::TooLarge, {bytes.size(), SyncLimits::kPayload});
  require_bytes(bytes, SyncLimits::kPatchHeader);

  ByteReader header(bytes);
  if (const auto magic = header.take<uint32_t>(); magic != kMagic)
    throw PatchError(PatchError::BadMagic, {kMagic, magic});
  if (const auto version = header.take<uint8_t>(); version != kVersion)
    throw PatchError(PatchError::UnsupportedVersion, {version});
  const auto flags = header.take<uint8_t>();
  mode_ = PatchMode(flags);
  if (mode_ > PatchMode::Crdt) throw PatchError(PatchError::UnsupportedFlags, {flags});
  source_ = load_be<uint64_t>(header.take(sizeof source_).data());
  count_ = header.take<uint32_t>();

  const size_t most = std::min(SyncLimits::kCount, header.rest().size() / entry_header_size());
  if (count_ > most) throw PatchError(PatchError::InvalidEntryCount, {count_, most});
}

// A fault of the layout, wherever it is, comes before what is wrong with the contents of an entry.
Patch Patch::decode(std::string_view bytes) {
  const Patch patch(bytes);
  size_t end = SyncLimits::kPatchHeader;
  for (size_t index = 0; index < patch.count_; ++index) patch.read_entry(index, end);
  if (end != bytes.size()) throw PatchError(PatchError::TrailingBytes, {bytes.size(), end});

  size_t index = 0;
  patch.for_each_entry([&](const PatchEntry& entry) { validate_entry(index++, entry); });
  return patch;
}

void Patch::for_each_entry(const std::function<void(const PatchEntry&)>& visit) const {
  size_t position = SyncLimits::kPatchHeader;
  for (size_t index = 0; index < count_; ++index) visit(read_entry(index, position));
}

size_t Patch::entry_header_size() const noexcept {
  return mode_ == PatchMode::Crdt ? SyncLimits::kCrdtEntryHeader : SyncLimits::kEntryHeader;
}

// Moves `position` behind the entry.
PatchEntry Patch::read_entry(size_t index, size_t& position) const {
  require_bytes(bytes_, position + entry_header_size());
  ByteReader reader(bytes_.substr(position));
  const size_t key_size = reader.take<uint16_t>();
  const size_t value_size = reader.take<uint32_t>();
  const auto kind = reader.take<uint8_t>();
  if (EntryKind(kind) > EntryKind::Tombstone) throw PatchError(PatchError::InvalidEntryKind, {kind});
  if (key_size > SyncLimits::kKey)
    throw PatchError(PatchError::InvalidEntry,
                     {index, fmt::format("key is {} bytes, maximum is {}", key_size, SyncLimits::kKey)});
  if (value_size > SyncLimits::kValue)
    throw PatchError(PatchError::InvalidEntry, {index, fmt::format("value is {} bytes, sync limit is {}",
                                                                   value_size, SyncLimits::kValue)});
  position += entry_header_size() + key_size + value_size;
  require_bytes(bytes_, position);

  PatchEntry entry{.kind = EntryKind(kind)};
  if (mode_ == PatchMode::Crdt) entry.metadata = CrdtMetadata::load(reader.take(CrdtMetadata::kSize).data());
  entry.key = reader.take(key_size);
  entry.value = reader.take(value_size);
  return entry;
}

PatchWriter::PatchWriter(PatchMode mode, uint64_t source) {
  append_le<uint32_t>(bytes_, kMagic);
  append_le<uint8_t>(bytes_, kVersion);
  append_le<uint8_t>(bytes_, static_cast<uint8_t>(mode));
  append_be<uint64_t>(bytes_, source);
  append_le<uint32_t>(bytes_, count_);
}

void PatchWriter::add(const PatchEntry& entry) {
  // Growing step by step would cost more than reading the table. Room that is not used costs nothing.
  if (bytes_.size() > kHugePage && bytes_.capacity() < SyncLimits::kPayload)
    reserve_huge_pages(bytes_, SyncLimits::kPayload);
  append_le<uint16_t>(bytes_, static_cast<uint16_t>(entry.key.size()));
  append_le<uint32_t>(bytes_, static_cast<uint32_t>(entry.value.size()));
  bytes_.push_back(static_cast<char>(entry.kind));
  if (entry.metadata) entry.metadata->append_to(bytes_);
  bytes_ += entry.key;
  bytes_ += entry.value;
  store_le<uint32_t>(bytes_.data() + kCountOffset, ++count_);
}

}  // namespace vorlane
