#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "sync/crdt.h"

namespace vorlane {

enum class PatchMode : uint8_t {
  Plain,  // entries replace and delete
  Crdt,   // entries have stamps, their values are CrdtValues, and the later write wins
};

// One change of a table. Key and value lie in the bytes of the patch.
struct PatchEntry {
  std::string_view key;
  std::string_view value;
  EntryKind kind = EntryKind::Put;
  std::optional<CrdtMetadata> metadata;  // exactly in the mode Crdt
};

// The changes of one table: a view of bytes that were found to be a valid patch. The entries stay where they
// are, so a million of them cost no memory.
class Patch {
 public:
  // Throws PatchError. The bytes must outlive the result.
  static Patch decode(std::string_view bytes);

  PatchMode mode() const noexcept { return mode_; }
  uint64_t source() const noexcept { return source_; }  // the node id of the sender
  size_t size() const noexcept { return count_; }

  void for_each_entry(const std::function<void(const PatchEntry&)>& visit) const;

 private:
  explicit Patch(std::string_view bytes);

  size_t entry_header_size() const noexcept;
  PatchEntry read_entry(size_t index, size_t& position) const;

  std::string_view bytes_;
  PatchMode mode_;
  uint64_t source_;
  size_t count_;
};

// Makes the bytes of a patch, entry by entry. The caller keeps to the SyncLimits.
class PatchWriter {
 public:
  PatchWriter(PatchMode mode, uint64_t source);

  void add(const PatchEntry& entry);

  size_t size() const noexcept { return count_; }
  std::string_view bytes() const noexcept { return bytes_; }

 private:
  std::string bytes_;  // a whole patch after every entry
  uint32_t count_ = 0;
};

}  // namespace vorlane
