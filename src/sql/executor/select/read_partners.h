#pragma once

#include <cstdint>
#include <vector>

#include "sql/executor/select/join_sources.h"

namespace vorlane {

class KeptSides;

// Reads the rows of a table that the kept sources of a join may want: those with one of their keys, and
// between the bounds that they have. Where that spares too little, all that meet the table's own conditions.
// `sides` may be null.
void read_partners(const JoinSources& sources, uint32_t number, KeptSides* sides, const BatchSink& sink);

// What the kept sources say of the first and the last row that they may want. None where most rows lie
// between these, or no tree leads to them.
std::vector<Expr> find_bounds(const JoinSources& sources, uint32_t number);

}  // namespace vorlane
