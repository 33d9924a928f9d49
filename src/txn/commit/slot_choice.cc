#include "txn/commit/slot_choice.h"

#include "base/storage_error.h"

namespace vorlane {

SlotChoice::SlotChoice(const FileHeader& header, const Key32& mac_key, bool v1_required)
    : header_(header),
      mac_key_(mac_key),
      v1_required_(v1_required || (header.format_flags & FileHeader::kV1Required) != 0),
      place_(header.active_slot_byte & FileHeader::kActiveSlot) {
  for (const CommitSlot& slot : header.slots)
    if (v1_required_ && slot.format == SlotFormat::Legacy && slot.checksum_ok())
      throw StorageError(StorageError::SlotDowngradeDetected)
          .with_remedy(
              "a copy from before the upgrade needs the key file that was copied with it; first move aside "
              "any other that lies there");
  if (!is_valid(slot()) || (is_name_damaged() && other_is_newer())) place_ = 1 - place_;
  if (!is_valid(slot())) throw StorageError(StorageError::DatabaseCorrupted);
  check();
}

bool SlotChoice::lost_last_commit() const {
  if (is_name_damaged()) return !is_valid(header_.slots[1 - place_]);  // which may have been the last one
  if (place_ != (header_.active_slot_byte & FileHeader::kActiveSlot)) return true;
  const bool makes_marks = header_.slots[1 - place_].merkle_root != MerkleHash{};
  return makes_marks && (header_.active_slot_byte & FileHeader::kCommitInProgress) == 0 && other_is_newer();
}

void SlotChoice::undo_interrupted_commit(PageIo& io) const {
  if (other_is_newer()) io.write_at(FileHeader::slot_place(1 - place_), slot().encode());
  const char in_force = static_cast<char>(place_);
  io.write_at(FileHeader::kActiveSlotPlace, {&in_force, 1});
  io.sync();
}

bool SlotChoice::is_name_damaged() const {
  return header_.active_slot_byte > (FileHeader::kActiveSlot | FileHeader::kCommitInProgress);
}

bool SlotChoice::is_valid(const CommitSlot& slot) const {
  return v1_required_ ? slot.is_authenticated(mac_key_) : slot.checksum_ok() && slot.verify_mac(mac_key_);
}

bool SlotChoice::other_is_newer() const {
  const CommitSlot& other = header_.slots[1 - place_];
  return other.txn_id > slot().txn_id && is_valid(other);
}

void SlotChoice::check() const {
  const CommitSlot& chosen = slot();
  if (chosen.txn_id >= kEndOfTxnIds) throw StorageError(StorageError::DatabaseCorrupted);
  if (chosen.high_water_mark == 0) return;
  if (chosen.root >= chosen.high_water_mark) throw StorageError(StorageError::PageOutOfBounds, chosen.root);
  if (chosen.pending_free_head != kNoPage && chosen.pending_free_head >= chosen.high_water_mark)
    throw StorageError(StorageError::PageOutOfBounds, chosen.pending_free_head);
}

}  // namespace vorlane
