#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorlane {

enum class EntryKind : uint8_t { Put, Tombstone };

// When and where a value was written. The greater stamp wins.
struct CrdtMetadata {
  static constexpr size_t kSize = 20;

  int64_t timestamp = 0;
  int32_t counter = 0;
  uint64_t node_id = 0;

  static CrdtMetadata load(const char* bytes) noexcept;
  void append_to(std::string& bytes) const;

  auto operator<=>(const CrdtMetadata&) const = default;
};

// A value with its stamp, as a table keeps it that is merged: kind, three bytes of zero, stamp, payload.
struct CrdtValue {
  static constexpr size_t kStampOffset = 4;
  static constexpr size_t kHeaderSize = kStampOffset + CrdtMetadata::kSize;

  EntryKind kind;
  CrdtMetadata metadata;
  std::string_view payload;  // does not count in a tombstone

  // Nothing when the bytes are none. Padding, and what follows a tombstone, are passed over.
  static std::optional<CrdtValue> parse(std::string_view bytes) noexcept;
  std::string encode() const;
};

// What becomes of a stored value that meets one of the peer.
struct CrdtMerge {
  enum Winner : uint8_t { Incoming, Stored, Identical };

  Winner winner;
  std::string value;  // that the key is to have, in the form that encode() gives
};

// `incoming` is an encoded CrdtValue. `stored` is anything; what is no CrdtValue loses.
CrdtMerge merge_crdt(std::string_view stored, std::string_view incoming);

}  // namespace vorlane
