#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "io/page_io.h"
#include "txn/commit/commit_slot.h"

namespace vorlane {

// The first bytes of a database file.
struct FileHeader {
  static constexpr size_t kSize = kFileHeaderSize;
  static constexpr uint32_t kMagic = 0x5EB1C0A7;

  // Where the parts lie that change after the file was created.
  static constexpr uint64_t kActiveSlotPlace = 20;
  static constexpr uint64_t kFormatFlagsPlace = 21;
  static constexpr uint64_t slot_place(size_t slot) { return 32 + CommitSlot::kSize * slot; }

  static constexpr uint8_t kActiveSlot = 1;  // of active_slot_byte: the slot in force
  static constexpr uint8_t kCommitInProgress =
      2;                                     // of active_slot_byte: the other slot may hold half a commit
  static constexpr uint8_t kV1Required = 1;  // of format_flags: a legacy slot is a forgery

  uint8_t active_slot_byte = 0;
  uint8_t format_flags = 0;
  uint64_t file_id = 0;
  std::array<CommitSlot, 2> slots;

  // Throws `InvalidMagic`, `UnsupportedVersion` or `DatabaseCorrupted` for what is no header. The slots are
  // not checked.
  static FileHeader decode(std::string_view bytes);
  static FileHeader read(PageIo& io);
  std::string encode() const;
};

// Whether the file accepts V1 slots only. It does from the moment at which both of its slots are
// authenticated: then this call writes that down.
bool require_v1_slots(PageIo& io, const Key32& mac_key);

}  // namespace vorlane
