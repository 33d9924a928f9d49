#pragma once

#include <cstdint>
#include <string>

#include "core/audit/format.h"

namespace vorlane {

// When the live segment of an audit log is full, every segment moves one generation up and an empty one takes
// the live place. That is one transaction over many files, with a work directory as its journal:
//
//   what a crash leaves                      | what lies where                    | recovery
//   -----------------------------------------|------------------------------------|--------------------------------
//   the directory without a record           | every segment in its place         | remove the directory
//   "prepared", "new"                        | each segment in its place          | move the parked ones
//   back, then
//                                            | or parked in the directory         | remove the directory
//   "prepared" without "new"                 | "new" is live; the others parked   | move all back to where
//   they
//                                            | or one generation up               | were, then remove the
//                                            directory
//   "committed", with or without "prepared"  | "new" is live, the others one      | drop the parked ones,
//   then
//                                            | generation up or to be dropped     | remove the directory
//
// So "prepared" goes before "new" whenever a rotation is undone, and "committed" goes last when one is
// finished.

// Moves the segments. `successor` heads the new live one; `retention`, at least 1, is how many others stay.
// After an exception the segments are where they were, or the next recovery decides.
void rotate_audit_segments(const std::string& audit_path, const AuditKey& key, const AuditHeader& successor,
                           uint32_t retention);

// Finishes or undoes a rotation that was interrupted. One look at the directory when there was none.
void recover_audit_rotation(const std::string& audit_path, const AuditKey& key);

}  // namespace vorlane
