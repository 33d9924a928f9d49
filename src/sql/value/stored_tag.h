#pragma once

#include <cstdint>

#include "sql/value/data_type.h"

namespace vorlane {

// The kinds of values as stored bytes name them: in keys, in rows and in the records of the schema.
enum class StoredTag : uint8_t {
  Null,
  Blob,
  Text,
  Boolean,
  Integer,
  Real,
  Time,
  Date,
  Timestamp,
  Interval,
  Json,
  Jsonb,
  TsVector,
  TsQuery,
  Array,
  Vector,
};

// By ValueTag.
inline constexpr StoredTag kStoredTags[] = {
    StoredTag::Null,      StoredTag::Integer,  StoredTag::Real,  StoredTag::Text,
    StoredTag::Blob,      StoredTag::Boolean,  StoredTag::Time,  StoredTag::Date,
    StoredTag::Timestamp, StoredTag::Interval, StoredTag::Json,  StoredTag::Jsonb,
    StoredTag::TsVector,  StoredTag::TsQuery,  StoredTag::Array, StoredTag::Vector,
};

constexpr StoredTag stored_tag(ValueTag tag) noexcept { return kStoredTags[static_cast<size_t>(tag)]; }

}  // namespace vorlane
