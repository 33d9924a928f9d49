#pragma once

#include <cstdint>
#include <string>

#include "core/audit/format.h"

namespace vorlane {

// When the live segment of an audit log is full, every segment moves one generation up and an empty one takes
// the live place. That is one transaction over many files, with a work directory as its journal. What a crash
// leaves in the directory tells where the segments are, and what the next start does:
//
//   no record              in their places: the directory goes
//   "prepared" and "new"   in their places or parked in the directory: they go back
//   "prepared" alone       "new" is live, the others are parked or one up: all go back, "new" first
//   "committed"            all have arrived: what is still parked goes, and the directory
//
// So "prepared" must go before "new" does when a rotation is undone, and "committed" last when it is
// finished.

// Moves the segments. `successor` heads the new live one; `retention`, at least 1, is how many others stay.
// After an exception the segments are where they were, or the next recovery decides.
void rotate_audit_segments(const std::string& audit_path, const AuditKey& key, const AuditHeader& successor,
                           uint32_t retention);

// Finishes or undoes a rotation that was interrupted. One look at the directory when there was none.
void recover_audit_rotation(const std::string& audit_path, const AuditKey& key);

}  // namespace vorlane
