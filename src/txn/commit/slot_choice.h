#pragma once

#include <cstddef>

#include "crypto/hmac.h"
#include "io/page_io.h"
#include "txn/commit/file_header.h"

namespace vorlane {

constexpr TxnId kEndOfTxnIds = TxnId{1} << 63;

// Which of the two commit slots in a header is the state of the database. It is the one that the header
// names, unless that is damaged. Say the header names slot 0, and slot 1 has the commit before or after:
//
//   slot 0      slot 1      in force
//   commit 41   commit 40   slot 0
//   commit 41   commit 42   slot 0: a crash met commit 42, as the mark beside the name tells. Without the
//                           mark 42 was finished, and the byte that names it is damaged: it is lost. But
//                           commits with SyncMode::Off make no mark; they are known by their lack of a hash
//   damaged     commit 40   slot 1: commit 41 is lost
//
// When the name itself is damaged, as bits tell that no commit sets, the newer slot counts.
class SlotChoice {
 public:
  // Throws `SlotDowngradeDetected` for a slot without a tag in a file that has none by now, and
  // `DatabaseCorrupted` or `PageOutOfBounds` when no state can be read. The header outlives the choice.
  SlotChoice(const FileHeader& header, const Key32& mac_key, bool v1_required);

  size_t place() const noexcept { return place_; }
  const CommitSlot& slot() const noexcept { return header_.slots[place_]; }

  // Whether the last commit that was finished is not the one in force.
  bool lost_last_commit() const;

  // What the commit wrote as a slot must not come into force should the chosen one ever be damaged, for its
  // pages may be used otherwise by then. Writes the name of the chosen one, without a mark.
  void undo_interrupted_commit(PageIo& io) const;

 private:
  bool is_name_damaged() const;
  bool is_valid(const CommitSlot& slot) const;
  bool other_is_newer() const;
  void check() const;

  const FileHeader& header_;
  const Key32& mac_key_;
  const bool v1_required_;
  size_t place_;
};

}  // namespace vorlane
