#include "txn/commit/file_header.h"

#include "base/byte_order.h"
#include "base/bytes.h"
#include "base/storage_error.h"

namespace vorlane {
namespace {

constexpr uint32_t kVersion = 1;

}  // namespace

FileHeader FileHeader::decode(std::string_view bytes) {
  ByteReader reader(bytes);
  const auto magic = reader.take<uint32_t>();
  if (magic != kMagic)
    throw StorageError(StorageError::InvalidMagic, kMagic, magic)
        .with_remedy("the file is no database of VorlaneDB, or its beginning is damaged");
  const auto version = reader.take<uint32_t>();
  if (version != kVersion) throw StorageError(StorageError::UnsupportedVersion, version);
  const bool known_layout = reader.take<uint32_t>() == kSealedPageSize &&
                            reader.take<uint32_t>() == kPageSize && reader.take<uint16_t>() == 1 &&
                            reader.take<uint16_t>() == 1;
  if (!known_layout) throw StorageError(StorageError::DatabaseCorrupted);

  FileHeader header;
  header.active_slot_byte = reader.take<uint8_t>();
  header.format_flags = reader.take<uint8_t>();
  reader.take<uint16_t>();
  header.file_id = reader.take<uint64_t>();
  for (CommitSlot& slot : header.slots) slot = CommitSlot::decode(reader.take(CommitSlot::kSize));
  return header;
}

FileHeader FileHeader::read(PageIo& io) {
  std::array<char, kSize> bytes;
  io.read_at(0, bytes);
  return decode({bytes.data(), bytes.size()});
}

std::string FileHeader::encode() const {
  std::string bytes;
  append_le<uint32_t>(bytes, kMagic);
  append_le<uint32_t>(bytes, kVersion);
  append_le<uint32_t>(bytes, kSealedPageSize);
  append_le<uint32_t>(bytes, kPageSize);
  append_le<uint16_t>(bytes, 1);
  append_le<uint16_t>(bytes, 1);
  append_le<uint8_t>(bytes, active_slot_byte);
  append_le<uint8_t>(bytes, format_flags);
  append_le<uint16_t>(bytes, 0);
  append_le<uint64_t>(bytes, file_id);
  for (const CommitSlot& slot : slots) bytes += slot.encode();
  return bytes;
}

bool require_v1_slots(PageIo& io, const Key32& mac_key) {
  const FileHeader header = FileHeader::read(io);
  if (header.format_flags & FileHeader::kV1Required) return true;
  for (const CommitSlot& slot : header.slots)
    if (!slot.is_authenticated(mac_key)) return false;
  const char flags = static_cast<char>(header.format_flags | FileHeader::kV1Required);
  io.write_at(FileHeader::kFormatFlagsPlace, {&flags, 1});
  io.sync();
  return true;
}

}  // namespace vorlane
