#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/storage_error.h"
#include "sql/value/sql_error.h"

namespace vorlane {

// What embedders and rerankers throw.
class EmbedError : public Error {
 public:
  enum Kind : uint8_t { Interrupted, Backend };

  static EmbedError interrupted() { return {Interrupted, "embedding operation interrupted"}; }
  static EmbedError backend(std::string_view message, std::shared_ptr<const void> cause = nullptr);

  Kind kind() const noexcept { return kind_; }

  // What the model has failed with, for those who know its type; may be null.
  const std::shared_ptr<const void>& cause() const noexcept { return cause_; }

 private:
  EmbedError(Kind kind, const std::string& message, std::shared_ptr<const void> cause = nullptr)
      : Error(message), kind_(kind), cause_(std::move(cause)) {}

  Kind kind_;
  std::shared_ptr<const void> cause_;
};

// Every failure of the memory engine. The fields of each kind stand beside its name, in the order in which
// the constructor takes them. Those of SQL, the storage and embedders pass through `mem/` as they are, and
// become one at its entry points (`with_mem_errors`).
class MemError : public Error {
 public:
  enum Kind : uint8_t {
    Sql,                  // SqlError
    Embedding,            // EmbedError
    Storage,              // StorageError, which files fail with as well
    RegionForgotten,      // region
    RegionNotFound,       // region
    RegionNotAttached,    // region
    LinkCycle,            // src, dst
    AtomNotLive,          // atom, region
    AtomNotLiveMutable,   // atom, region
    IdempotencyConflict,  // atom
    DimMismatch,          // region, existing, embedder's
    MetricMismatch,       // region, existing, embedder's
    ModelMismatch,        // region, existing, requested
    ReadLimitExceeded,    // item, per-item limit, remaining
    WorkLimitExceeded,    // operation, limit
    Invalid,              // text
  };

  template <class... Fields>
  explicit MemError(Kind kind, const Fields&... fields)
      : Error(message(kind, fmt::make_format_args(fields...))), kind_(kind) {}

  // An exhausted read budget becomes `ReadLimitExceeded`.
  static MemError from(const SqlError& error);
  static MemError from(const StorageError& error);
  static MemError from(const EmbedError& error);

  Kind kind() const noexcept { return kind_; }

  // What an error of that kind was made from; else null.
  const SqlError* sql() const noexcept { return dynamic_cast<const SqlError*>(source_.get()); }
  const StorageError* storage() const noexcept { return dynamic_cast<const StorageError*>(source_.get()); }
  const EmbedError* embedding() const noexcept { return dynamic_cast<const EmbedError*>(source_.get()); }

  // What the user can do about it, where the message does not say so; mostly empty.
  std::string_view remedy() const noexcept;

 private:
  static std::string message(Kind kind, fmt::format_args fields);
  template <class Source>
  static MemError wrap(Kind kind, const Source& source);

  Kind kind_;
  std::shared_ptr<const Error> source_;
};

// An error of the kind `Invalid`.
template <class... Arguments>
MemError invalid(fmt::format_string<Arguments...> pattern, Arguments&&... arguments) {
  return MemError(MemError::Invalid, fmt::format(pattern, std::forward<Arguments>(arguments)...));
}

// Every entry point of the memory engine runs its work in this.
template <class Work>
auto with_mem_errors(Work work) {
  try {
    return work();
  } catch (const SqlError& error) {
    throw MemError::from(error);
  } catch (const StorageError& error) {
    throw MemError::from(error);
  } catch (const EmbedError& error) {
    throw MemError::from(error);
  }
}

}  // namespace vorlane
