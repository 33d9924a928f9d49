#pragma once

#include <string>
#include <string_view>

#include "sql/encoding/row_layout.h"

namespace vorlane {

// Changes to a row in its stored form.

// Writes to `changed` a copy of the row in which one slot has another value. Slots between the row's last one
// and a new one become NULL, so a row from before ADD COLUMN must have its defaults filled in first. Bits
// behind the last slot may differ from those of a row encoded anew: rows are never compared byte by byte.
void set_encoded_row_column(std::string_view row, size_t slot, const Value& value, std::string& changed);

// Writes the value over that of a slot, if that has the same type and size.
bool try_overwrite_cell(std::string& row, const RowLayout& layout, size_t slot, const Value& value);

}  // namespace vorlane
