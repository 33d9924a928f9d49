#include "txn/commit/commit_io.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <string>
#include <utility>

#include "base/random.h"
#include "base/storage_error.h"
#include "crypto/page_cipher.h"
#include "txn/commit/file_header.h"
#include "txn/commit/for_each_page.h"

namespace vorlane {
namespace {

constexpr size_t kBatch = 64;  // pages that go to the file in one call

void seal_pages(const TxnManager& manager, std::span<PagePtr> pages, char* buffer) {
  std::array<Nonce16, kBatch> nonces;
  fill_random({nonces[0].data(), pages.size() * sizeof(Nonce16)});
  for_each_page(pages.size(), [&](size_t i) {
    Page& page = page_make_mut(pages[i]);
    if (manager.options().secure_delete) page.wipe_free_space();
    page.update_checksum();
    const PageCipher::Sealed sealed(buffer + i * kSealedPageSize, kSealedPageSize);
    manager.cipher().encrypt_page(page.page_id(), page.body(), nonces[i], sealed);
  });
}

// When the file is another one, nobody writes any more. A disk that fails to read says nothing about that:
// the next look tells.
template <class Check>
void check_file(TxnManager& manager, WriterState& writer, Check check) {
  if (manager.options().sync_mode == SyncMode::Off) return;  // a fifth of the time of a small commit
  try {
    check();
  } catch (const StorageError& error) {
    const bool is_unread = error.kind() == StorageError::Io && error.io_error().code == EIO;
    if (!is_unread) writer.reopen_required = true;
    throw;
  }
}

void check_header(TxnManager& manager, WriterState& writer, const CommitSlot& last_commit) {
  check_file(manager, writer, [&] { check_unchanged(manager.io(), writer, last_commit); });
}

// Writes to the header, and remembers what it holds then. After a failure the next look tells.
void write_header(PageIo& io, WriterState& writer, uint64_t place, std::string_view bytes) {
  writer.header_in_doubt = {place, bytes.size()};
  io.write_at(place, bytes);
  writer.header_in_doubt = {};
  if (!writer.header.empty()) writer.header.replace(place, bytes.size(), bytes);
}

void write_active_slot(PageIo& io, WriterState& writer, size_t byte) {
  const char value = static_cast<char>(byte);
  write_header(io, writer, FileHeader::kActiveSlotPlace, {&value, 1});
}

// Lets the slot that was in force be that after a crash, too, as an opening does that finds the mark. Returns
// whether that is sure.
bool take_back_switch(PageIo& io, WriterState& writer) noexcept {
  try {
    write_active_slot(io, writer, writer.active_slot | FileHeader::kCommitInProgress);
    io.sync();
    return true;
  } catch (...) {
    return false;
  }
}

}  // namespace

void throw_disturbed() {
  throw StorageError::io(
      "the database file was changed, moved or replaced while it was open; save what a backup or a query "
      "still gives, then close every handle on it and open it again")
      .with_remedy("a Memory object keeps it open, too, until no variable holds it");
}

// A flush may have failed beside the transaction. The system tells of a page that it could not write once,
// and this may have been one of the transaction's own.
void check_undisturbed(TxnManager& manager, WriterState& writer, const CommitSlot& last_commit) {
  if (writer.reopen_required)
    throw StorageError(StorageError::ReopenRequired)
        .with_remedy(
            "save what a backup or a query still gives, close every handle on it and let go of every Memory, "
            "then open it again");
  check_file(manager, writer, [&] {
    check_unchanged(manager.io(), writer, last_commit);
    if (!manager.io().is_in_place()) throw_disturbed();
  });
}

void check_unchanged(PageIo& io, WriterState& writer, const CommitSlot& last_commit) {
  // Whoever copies a file over this one cuts it short first. The header may be the same.
  if (io.file_size() < writer.file_size) throw_disturbed();
  std::array<char, FileHeader::kSize> bytes;
  io.read_at(0, bytes);
  const std::string_view header(bytes.data(), bytes.size());
  if (writer.header.empty()) {
    const uint64_t place = FileHeader::slot_place(writer.active_slot);
    const CommitSlot found = CommitSlot::decode(header.substr(place, CommitSlot::kSize));
    if (found.txn_id != last_commit.txn_id || found.tag != last_commit.tag) throw_disturbed();
    writer.header = header;
  }
  const auto [place, size] = std::exchange(writer.header_in_doubt, {});
  writer.header.replace(place, size, header.substr(place, size));
  if (header != writer.header) throw_disturbed();
}

void mark_commit_in_progress(TxnManager& manager, WriterState& writer) {
  if (manager.options().sync_mode == SyncMode::Off) return;
  write_active_slot(manager.io(), writer, writer.active_slot | FileHeader::kCommitInProgress);
}

void write_pages(TxnManager& manager, WriteStart& start, std::span<PagePtr> pages) {
  if (pages.empty()) return;
  WriterState& writer = *start.lock;
  const uint64_t last = page_offset(pages.back()->page_id());
  if (writer.file_size < last + kSealedPageSize) {
    ensure_file_len(manager.io(), last);
    writer.file_size = manager.io().file_size();
  }
  std::string& buffer = writer.commit_buffer;
  buffer.resize(std::max(buffer.size(), std::min(pages.size(), kBatch) * kSealedPageSize));
  std::vector<FileWrite> writes;
  for (size_t begin = 0; begin < pages.size(); begin += kBatch) {
    const auto batch = pages.subspan(begin, std::min(kBatch, pages.size() - begin));
    if (begin > 0) check_header(manager, writer, start.base);
    seal_pages(manager, batch, buffer.data());
    writes.clear();
    for (size_t i = 0; i < batch.size(); ++i) {
      const std::string_view sealed(buffer.data() + i * kSealedPageSize, kSealedPageSize);
      writes.push_back({page_offset(batch[i]->page_id()), sealed});
      start.written.add(batch[i]->page_id(), sealed);
    }
    manager.io().write_all(writes);
  }
}

// Since nobody remembers which pages were wiped before the database was opened, this looks.
void wipe_pages(PageIo& io, uint64_t file_size, std::span<const PageId> pages) {
  const std::string zeros(kSealedPageSize, '\0');
  std::string found(kSealedPageSize, '\0');
  for (const PageId id : pages) {
    if (page_offset(id) + kSealedPageSize > file_size) continue;  // never written
    io.read_at(page_offset(id), found);
    if (found != zeros) io.write_at(page_offset(id), zeros);
  }
}

void switch_slot(TxnManager& manager, WriteStart& start, const CommitSlot& slot,
                 std::span<const PageId> released) {
  PageIo& io = manager.io();
  WriterState& writer = *start.lock;
  const SyncMode mode = manager.options().sync_mode;
  const size_t place = 1 - writer.active_slot;
  check_header(manager, writer, start.base);
  write_header(io, writer, FileHeader::slot_place(place), slot.encode());
  if (mode != SyncMode::Off) io.sync();
  if (manager.options().secure_delete) {
    check_header(manager, writer, start.base);
    wipe_pages(io, writer.file_size, released);
  }
  check_file(manager, writer, [&] {
    if (!start.written.are_in(io)) throw_disturbed();
  });
  check_undisturbed(manager, writer, start.base);
  // Some file systems report a failure for what they have written. While nobody knows whether the slot is in
  // force, no other commit may write over its pages, nor over those of the one before.
  try {
    write_active_slot(io, writer, place);
  } catch (...) {
    if (!take_back_switch(io, writer)) writer.reopen_required = true;
    throw;
  }
  if (mode != SyncMode::Full) return;
  try {
    io.sync();
  } catch (...) {
    writer.reopen_required = true;
    take_back_switch(io, writer);
    throw;
  }
}

}  // namespace vorlane
