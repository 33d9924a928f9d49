#pragma once

#include "mem/search/recall_query.h"
#include "python/binding/definition.h"

namespace vorlane {

// What many recalls have in common: a query that lacks only what is asked for, and how many hits of which
// kinds.
struct RecallOptions {
  RecallQuery query;
};

template <>
inline constexpr bool kIsPythonClass<RecallOptions> = true;
ClassDefinition describe_recall_options();

}  // namespace vorlane
