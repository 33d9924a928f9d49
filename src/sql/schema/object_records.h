#pragma once

#include <string>
#include <string_view>

#include "sql/schema/catalog.h"

namespace vorlane {

// Views, triggers and materialised views as the trees `_views`, `_triggers` and `_matviews` keep them. The
// bytes stand in docs/file-format.md. All of these fail with `InvalidValue`.

std::string encode_view_record(const ViewDef& view);
std::string encode_trigger_record(const TriggerDef& trigger);
std::string encode_matview_record(const MatviewDef& view);

ViewDef decode_view_record(std::string_view record);
TriggerDef decode_trigger_record(std::string_view record);
MatviewDef decode_matview_record(std::string_view record);

}  // namespace vorlane
