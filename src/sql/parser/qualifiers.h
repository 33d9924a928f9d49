#pragma once

#include <string_view>

#include "sql/tree/statement.h"

namespace vorlane {

// Where the text of a statement comes from.
enum class TextOrigin : uint8_t {
  User,    // a mistake in it is reported
  Engine,  // a definition that the engine keeps: it was checked when it was made, in its own surroundings
};

// Whether a reference through `qualifier` means the relation of this name: `t.a` refers to s.t as well. The
// qualifier is in lower case.
bool names_relation(std::string_view relation, std::string_view qualifier) noexcept;

// Finds the relation that each qualified column belongs to, among those visible where it stands, and writes
// the relation's name in lower case as the qualifier. One that nothing declares fails with `ColumnNotFound`,
// and one that could mean two things with `AmbiguousColumn`; in texts of the engine both stay as they are.
void resolve_qualifiers(Statement& statement, TextOrigin origin);

}  // namespace vorlane
