#include "mem/error.h"

#include "base/error_text.h"

namespace vorlane {
namespace {

const char* pattern_of(MemError::Kind kind) {
  switch (kind) {
    case MemError::RegionForgotten:
      return "region '{}' has been forgotten: its content key was cryptographically erased";
    case MemError::RegionNotFound:
      return "region '{}' not found (call create_region first)";
    case MemError::RegionNotAttached:
      return "region '{}' exists but is not attached to an embedder in this engine (call "
             "attach_existing_region first)";
    case MemError::LinkCycle:
      return "link {}->{} would create a cycle";
    case MemError::AtomNotLive:
      return "atom {} is not live in region '{}'";
    case MemError::AtomNotLiveMutable:
      return "atom {} is not live and mutable in region '{}'";
    case MemError::IdempotencyConflict:
      return "idempotency key is already bound to atom {} with a different request";
    case MemError::DimMismatch:
      return "region '{}' exists with dim {}, embedder has dim {}";
    case MemError::MetricMismatch:
      return "region '{}' exists with metric {}, embedder has {}";
    case MemError::ModelMismatch:
      return "region '{0}' exists for model '{1}', requested '{2}'; if its vectors really came from '{2}' "
             "and "
             "only the label is wrong, call reclassify_region, and if they came from '{1}' and you want "
             "'{2}', call reembed_region";
    case MemError::ReadLimitExceeded:
      return "memory read limit exceeded: item is {} bytes, per-item limit is {} bytes, {} bytes remain";
    case MemError::WorkLimitExceeded:
      return "{} exceeds the work limit of {}";
    case MemError::Sql:
    case MemError::Embedding:
    case MemError::Storage:
    case MemError::Invalid:
      break;
  }
  return "{}";
}

}  // namespace

EmbedError EmbedError::backend(std::string_view message, std::shared_ptr<const void> cause) {
  return {Backend, fmt::format("embedding backend error: {}", message), std::move(cause)};
}

std::string_view MemError::remedy() const noexcept {
  if (kind_ == RegionForgotten)
    return "a missing or older .vorlane-regions file can look like this, too; every backup has one. "
           "Before you put it back, close the database and move aside any that lies there";
  return storage() != nullptr ? std::string_view(storage()->remedy()) : "";
}

std::string MemError::message(Kind kind, fmt::format_args fields) {
  return fill_error_text(pattern_of(kind), fields);
}

template <class Source>
MemError MemError::wrap(Kind kind, const Source& source) {
  MemError error(kind, source.what());
  error.source_ = std::make_shared<Source>(source);
  return error;
}

MemError MemError::from(const SqlError& error) {
  const StorageError* below = error.storage();
  return below != nullptr && below->kind() == StorageError::ReadBudgetExceeded ? from(*below)
                                                                               : wrap(Sql, error);
}

MemError MemError::from(const StorageError& error) {
  if (error.kind() != StorageError::ReadBudgetExceeded) return wrap(Storage, error);
  return MemError(ReadLimitExceeded, error.number(0), error.number(1), error.number(2));
}

MemError MemError::from(const EmbedError& error) {
  if (error.kind() == EmbedError::Interrupted) return from(StorageError(StorageError::Interrupted));
  return wrap(Embedding, error);
}

}  // namespace vorlane
