#pragma once

#include <span>
#include <vector>

#include "base/ids.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"
#include "txn/manager.h"

namespace vorlane {

// Throws unless the file is as the last commit left it. Somebody may copy a backup over an open database, or
// put one in its place: what is written then would tear the one, and be lost to the other. After that nobody
// writes until it is opened anew, nor tidies up: the keys beside it may be those of the backup, and to take
// back the one that was made for a memory would destroy that of another.
void check_undisturbed(TxnManager& manager, WriterState& writer, const CommitSlot& last_commit);

// The first half of it, for a copy: what was only moved can still be copied.
void check_unchanged(PageIo& io, WriterState& writer, const CommitSlot& last_commit);

// The part of a commit that writes to the file. The steps come in this order; each may fail, and until the
// last has succeeded the file opens on the state before.

// Says in the header that the other slot and free pages are being written.
void mark_commit_in_progress(TxnManager& manager, WriterState& writer);

// Seals pages and writes them, with their checksums renewed.
void write_pages(TxnManager& manager, WriterState& writer, std::span<PagePtr> pages);

// Writes the slot over the older one and puts it in force, each time waiting for the file as the sync mode
// says. Between the two `released` pages are wiped, when that is asked for: a crash can then lead back to the
// commit before at most, which does not reach them.
//
// Before each of the two it looks at the header again. A file that somebody has copied over this one since
// the mark was made lacks the mark, and the pages of this commit.
void switch_slot(TxnManager& manager, WriterState& writer, const CommitSlot& last_commit,
                 const CommitSlot& slot, std::span<const PageId> released);

// Overwrites free pages with zeros.
void wipe_pages(PageIo& io, uint64_t file_size, std::span<const PageId> pages);

}  // namespace vorlane
