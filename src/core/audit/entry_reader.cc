#include "core/audit/entry_reader.h"

#include <algorithm>
#include <array>

#include "base/byte_order.h"

namespace vorlane {
namespace {

constexpr size_t kBufferSize = size_t{4} * AuditEntry::kMaxSize;

}  // namespace

AuditHeader read_audit_header(const File& file) {
  std::array<char, AuditHeader::kSize> bytes;
  if (file.read_at(0, bytes) < bytes.size()) throw audit_error("audit file is shorter than its header");
  return AuditHeader::decode({bytes.data(), bytes.size()});
}

std::string_view AuditEntryReader::bytes_at(uint64_t offset) {
  if (offset >= size_) return {};
  const uint64_t wanted = std::min<uint64_t>(AuditEntry::kMaxSize, size_ - offset);
  if (offset < buffer_offset_ || offset + wanted > buffer_offset_ + buffer_.size()) {
    buffer_.resize(std::min<uint64_t>(kBufferSize, size_ - offset));
    buffer_.resize(file_.read_at(offset, buffer_));
    buffer_offset_ = offset;
  }
  return std::string_view(buffer_).substr(offset - buffer_offset_);
}

std::optional<AuditEntry> AuditEntryReader::find_entry(uint64_t& offset) {
  std::string magic;
  append_le<uint32_t>(magic, AuditEntry::kMagic);
  for (;;) {
    if (auto entry = read_entry_at(offset)) return entry;
    const std::string_view bytes = bytes_at(++offset);
    if (bytes.size() < magic.size()) return std::nullopt;
    offset += std::min(bytes.find(magic), bytes.size() - magic.size() + 1);
  }
}

}  // namespace vorlane
