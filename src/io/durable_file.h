#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/storage_error.h"
#include "io/file.h"

namespace vorlane {

// The files beside a database (keys, key stores, audit log, backups) must be in a known state after a crash.
// When one of these functions returns, what it did lies on stable storage. Failures are thrown as
// StorageError of kind Io.

// Replaces the whole file, or creates it: whoever reads it, now or after a crash, finds the old or the new
// contents. A new one gets these rights. One that was there stays as closed as it was, and closes to those
// whom these keep out. A symbolic link or anything else that is no regular file is refused.
//
// After an exception the file is unchanged. A returned error means that the file is replaced, but a crash may
// still bring the old one back, since its directory could not be flushed.
[[nodiscard]] std::optional<IoError> atomic_write_file(const std::string& path, std::string_view bytes,
                                                       const FileRights& rights = File::kForAll);

// A new file beside the path that it shall have once it is whole, open for reading and writing.
struct TemporaryFile {
  std::string path;
  File file;
};
TemporaryFile create_temporary_file(const std::string& path, const FileRights& rights = File::kForAll);

// Both give a temporary file the path that it was made for, which must be free. The caller has flushed the
// file, and flushes the directory. A linked file keeps its temporary path too, where the file system can do
// that: of files that are only of use together, this marks those whose others may never have got their names
// (`remove_abandoned_file`).
void link_temporary_file(const std::string& temporary, const std::string& path);
void rename_temporary_file(const std::string& temporary, const std::string& path);

// Removes, as far as it can, the temporary files for this path that a killed process left. Whoever is still
// writing one for it fails.
void remove_unfinished_writes(const std::string& path);

// Whether one of the temporary files for this path has no other name.
bool has_file_without_name(const std::string& path);

// As above, but spares those who lock the file before they write to it. If one of the temporary files has
// this path already, it loses that, too.
void remove_abandoned_file(const std::string& path);

// Creates a file that must not exist yet. Nothing is left of it after a failure.
void create_file_durable(const std::string& path, std::string_view bytes,
                         const FileRights& rights = File::kForAll);

// Fills a new file with the contents of the source.
void copy_file_durable(const std::string& source, File& copy);

// These four change a file in place: after a failure it may hold a part of the change. The first also creates
// it; the others need it to exist.
void rewrite_file_durable(const std::string& path, std::string_view bytes);
void append_file_durable(const std::string& path, std::string_view bytes);
void write_at_path_durable(const std::string& path, uint64_t offset, std::string_view bytes);
void set_file_len_durable(const std::string& path, uint64_t length);

// Flushes the directory that holds `path`, so that files which were created, renamed or removed there stay
// so.
void sync_directory(const std::string& path);

enum class Access { None, Read, ReadWrite };

// Opens an existing regular file. It follows no symbolic link and waits for no device. Whoever may change its
// name or remove it needs no access to what is in it.
File open_regular_file(const std::string& path, Access access);

// As above; nothing when there is no such file.
std::optional<File> find_regular_file(const std::string& path, Access access);

// For a file that follows this one, copies it or lies beside it, since whoever may use this one needs that,
// too. If this one is gone, it is for its creator alone.
FileRights rights_of(const std::string& path);

// For what somebody takes out of this file to another place. A new file there is for whoever may use this
// one, as far as the mask of the process lets them.
FileRights rights_taken_from(const std::string& path, const std::string& destination);

// A symbolic link exists even when it leads nowhere.
bool path_exists(const std::string& path);

}  // namespace vorlane
