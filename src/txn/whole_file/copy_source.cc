#include "txn/whole_file/copy_source.h"

#include <utility>

#include "base/storage_error.h"
#include "txn/commit/commit_io.h"
#include "txn/commit/file_header.h"
#include "txn/read_txn.h"

namespace vorlane {

CopySource::CopySource(TxnManager& manager)
    : manager_(manager),
      no_writer_(manager.lock_writer()),
      slot_(manager.current_slot()),
      pages_(manager.pages(), slot_) {
  for (const NamedTableEntry& entry : slot_.named_tables) {
    if (entry.root == 0 && entry.depth == 0) continue;
    if (slot_.find_table(entry.name_hash) != &entry) throw StorageError(StorageError::DatabaseCorrupted);
    nameless_tables_.push_back(entry);
  }
}

PagePtr CopySource::take(PageId id) {
  if (!taken_.insert(id)) throw StorageError(StorageError::DatabaseCorrupted);
  return pages_.load_page(id);
}

TreeInfo CopySource::find_table(std::string_view name) {
  const uint32_t hash = named_table_hash(name);
  std::erase_if(nameless_tables_, [&](const NamedTableEntry& entry) { return entry.name_hash == hash; });
  const std::optional<TreeInfo> table = manager_.begin_read()->find_tree(name);
  if (!table) throw StorageError(StorageError::DatabaseCorrupted);
  return *table;
}

void CopySource::finish(PageIo& copy, CommitSlot slot, PageId end) {
  check_unchanged(manager_.io(), *no_writer_, slot_);
  slot.seal(manager_.keys().mac_key);
  FileHeader header = FileHeader::read(manager_.io());
  header.active_slot_byte = 0;
  header.slots = {slot, slot};
  copy.set_len(page_offset(end));
  copy.write_at(0, header.encode());
  copy.sync();
}

}  // namespace vorlane
