#pragma once

#include <span>
#include <vector>

#include "base/ids.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"
#include "txn/manager.h"

namespace vorlane {

// Throws unless the file is as the last commit left it, and known to be so. Somebody may have changed it
// while it is open:
//
//   cp backup.db notes.db      the file has the bytes of the backup: a commit would mix the two
//   mv backup.db notes.db      the open file has lost its name: a commit to it would be lost
//
// After that nobody writes until the database is opened anew. Nor does anybody undo what a failed write has
// left in the files of keys beside it. These may be those of the backup, too, and where the write has put the
// key of a new memory, they may have that of an old one.
void check_undisturbed(TxnManager& manager, WriterState& writer, const CommitSlot& last_commit);

// The first half of it, for a copy: what was only moved can still be copied.
void check_unchanged(PageIo& io, WriterState& writer, const CommitSlot& last_commit);

// What both throw.
[[noreturn]] void throw_disturbed();

// The part of a commit that writes to the file. The steps come in this order; each may fail, and until the
// last has succeeded the file opens on the state before.

// Says in the header that the other slot and free pages are being written.
void mark_commit_in_progress(TxnManager& manager, WriterState& writer);

// Seals pages and writes them, with their checksums renewed. In between it looks whether somebody has copied
// a file over this one, which would be damaged by the others.
void write_pages(TxnManager& manager, WriteStart& start, std::span<PagePtr> pages);

// Writes the slot over the older one and puts it in force, each time waiting for the file as the sync mode
// says. Between the two `released` pages are wiped, when that is asked for: a crash can then lead back to the
// commit before at most, which does not reach them.
//
// Before each of the two it looks at the header again, and before the last whether the file still has its
// name and every page of the transaction, some of which were written long ago. Somebody may have put back a
// copy of the last commit, which has the same header, but other bytes in these places:
//
//   cp notes.db saved          while nobody writes
//   BEGIN; INSERT ...          300 MB, most of which are in the file by now
//   cp saved notes.db
//   COMMIT
//
// Nobody can notice a copy that is still on its way when the commit ends.
void switch_slot(TxnManager& manager, WriteStart& start, const CommitSlot& slot,
                 std::span<const PageId> released);

// Overwrites free pages with zeros.
void wipe_pages(PageIo& io, uint64_t file_size, std::span<const PageId> pages);

}  // namespace vorlane
