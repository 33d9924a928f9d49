#pragma once

#include <memory>
#include <optional>

#include "base/cancel.h"
#include "core/builder.h"
#include "python/binding/definition.h"

namespace vorlane {

// What a program may ask when it opens a database. What it leaves open, the builder decides.
struct DatabaseOptions {
  bool secure_delete;
  std::optional<uint64_t> cache_size;
  std::optional<SyncMode> sync_mode;
  std::optional<Kdf::Id> kdf;
  std::optional<uint32_t> pbkdf2_iterations;
  std::optional<Argon2Profile> argon2_profile;

  void apply_to(DatabaseBuilder& builder) const;
};

// Python's hold on a flag that stops work.
struct CancelToken {
  std::shared_ptr<CancelFlag> flag;
};

template <>
inline constexpr bool kIsPythonClass<DatabaseOptions> = true;
ClassDefinition describe_database_options();

template <>
inline constexpr bool kIsPythonClass<CancelToken> = true;
ClassDefinition describe_cancel_token();

}  // namespace vorlane
