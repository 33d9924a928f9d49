#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/secret.h"
#include "core/audit/log.h"
#include "core/database.h"
#include "crypto/kdf.h"
#include "txn/manager.h"

namespace vorlane {

// How much memory and time Argon2id takes.
enum class Argon2Profile : uint8_t { Iot, Desktop, Server };

// The pages that fit into an eighth of the memory that the process may use, from 16 to 512 MB.
uint64_t default_cache_size();
// Half of what the process may use beyond 192 MB, from 16 to 256 MB.
uint64_t default_kept_pages();

// Which database to open or to create, and how.
struct DatabaseBuilder {
  std::string path;
  std::optional<std::string> key_path;  // else the key file lies beside the database
  std::optional<SecretBytes> passphrase;
  bool region_keys = false;  // memory regions and atoms get keys of their own, which can be erased
  AuditSettings audit;

  uint64_t cache_size = default_cache_size();  // pages
  uint64_t kept_pages = default_kept_pages();  // tests let it be few
  SyncMode sync_mode = SyncMode::Full;
  bool secure_delete = false;  // leave nothing in the file of what is deleted

  // What a new database does with its passphrase.
  Kdf::Id kdf = Kdf::Argon2id;
  Argon2Profile argon2_profile = Argon2Profile::Desktop;
  uint32_t pbkdf2_iterations = 600'000;

  std::shared_ptr<DatabaseCore> open() const;

  // Creates the database unless there is one.
  std::shared_ptr<DatabaseCore> open_or_create() const;

  // Neither leaves anything behind when it fails. The second one needs no path.
  std::shared_ptr<DatabaseCore> create() const;
  std::shared_ptr<DatabaseCore> create_in_memory() const;
};

}  // namespace vorlane
