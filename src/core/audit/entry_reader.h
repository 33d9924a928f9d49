#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "core/audit/format.h"
#include "io/file.h"

namespace vorlane {

// Throws when the file is shorter than a header, or no segment.
AuditHeader read_audit_header(const File& file);

// Reads the entries of one segment through a buffer, as far as the segment went when its size was taken. The
// views in an entry are good until the next call.
class AuditEntryReader {
 public:
  AuditEntryReader(const File& file, uint64_t size) : file_(file), size_(size) {}

  // Nothing when no entry begins there.
  std::optional<AuditEntry> read_entry_at(uint64_t offset) { return AuditEntry::decode(bytes_at(offset)); }

  // Moves the offset on to the first entry that begins there or later, past whatever else lies there.
  std::optional<AuditEntry> find_entry(uint64_t& offset);

 private:
  // The bytes from the offset on: a whole entry where the segment holds one.
  std::string_view bytes_at(uint64_t offset);

  const File& file_;
  const uint64_t size_;
  std::string buffer_;
  uint64_t buffer_offset_ = 0;
};

}  // namespace vorlane
