#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "page/page.h"

namespace vorlane {

// One problem in a database file. It is data, not an error: whoever looks for problems goes on.
struct IntegrityFinding {
  // The fields of each kind stand beside its name, in the order in which the constructor takes them.
  enum Kind : uint8_t {
    CommitSlotChecksumMismatch,         // slot
    CommitSlotMacMismatch,              // slot
    CommitSlotDowngrade,                // slot
    CommitSlotUnknownFormat,            // slot
    CommitSlotUnknownMerkleScheme,      // slot
    PageReadFailed,                     // page, text of the error
    PageTampered,                       // page
    ChecksumMismatch,                   // page
    PageIdMismatch,                     // page, id in its header
    PageTransactionOutOfBounds,         // page, transaction, commit
    ReachablePageOutOfBounds,           // page, high-water mark
    TreeDepthMismatch,                  // root, recorded depth, deepest leaf, its depth
    PageMerkleMismatch,                 // page, stored hash, computed hash
    SlotMerkleRootMismatch,             // stored hash, computed hash
    PageCountMetadataMismatch,          // total pages, high-water mark
    KeyOrderViolation,                  // page, index
    KeyRangeViolation,                  // page, index
    MalformedPage,                      // page, reason
    MalformedOverflowReference,         // page, cell, length
    OverflowLengthOutOfBounds,          // page, cell, length, maximum
    OverflowPageDataLengthOutOfBounds,  // page, length, maximum
    OverflowChainLengthMismatch,        // first page, declared length, length
    OverflowChainPageCountOutOfBounds,  // first page, count, maximum
    OverflowDigestMismatch,             // first page, what it stores instead, computed digest
    DuplicatePageRef,                   // page
    EntryCountMismatch,                 // recorded count, count
    NamedTableEntryCountMismatch,       // table, hash, recorded count, count
    MalformedTableDescriptor,           // page, value type, length, table
    InvalidTableDescriptor,             // page, table, reason
    NamedTableHashCollision,            // table, other table, hash
    DuplicateNamedTableSlotHash,        // index, other index, hash
    InvalidPageType,                    // page, expected types
    PendingFreeEntryCountOutOfBounds,   // chain page, count, maximum
    PendingFreePageOutOfBounds,         // chain page, high-water mark
    PendingFreeEntryOutOfBounds,        // chain page, index, listed page, high-water mark
    PendingFreeTransactionOutOfBounds,  // chain page, index, transaction, commit
    DuplicatePendingFreeEntry,          // listed page, chain page, other chain page
    PendingFreeEntryStillReachable,     // listed page
  };

  IntegrityFinding(Kind kind, const std::vector<ErrorField>& fields);

  // The kind for programs. It never changes.
  std::string_view name() const noexcept;

  // Whether stored bytes fail the checksum or tag that was written with them.
  bool is_tampering() const noexcept;

  Kind kind;
  std::string message;
};

struct IntegrityReport {
  std::vector<IntegrityFinding> findings;  // in the order in which they were made; none: all is well
  uint64_t pages_checked = 0;              // once for each of the two commits that reach a page

  // Of the last commit: neither in use nor listed as free. They are wasted, which harms nothing else.
  uint64_t lost_pages = 0;

  void add(IntegrityFinding::Kind kind, const std::vector<ErrorField>& fields) {
    findings.emplace_back(kind, fields);
  }
};

// How messages show hashes, the hash of a table's name, and the name itself, which may be any bytes.
std::string hash_text(const MerkleHash& hash);
std::string name_hash_text(uint32_t hash);
std::string table_name_text(std::string_view name);

}  // namespace vorlane
