#pragma once

#include <cstdint>

#include "sql/executor/select/join_sources.h"

namespace vorlane {

// What a run expects of the sources of a join before it reads them. The trees tell how many rows each has,
// and how many of them the keys of kept rows lead to. A wrong guess only takes time.

// Sets how many rows a source has, and how many of them are expected to meet its conditions.
void estimate_source(JoinSources& sources, uint32_t number);

// The rows that a source is expected to have: of a table only those to which the kept sources lead.
uint64_t expect_rows(const JoinSources& sources, uint32_t source);

// Whether it pays to read, or to make, only the rows with the keys of the other source.
bool narrows(const JoinSources& sources, const JoinPlan::Link& link);

// What it takes to look up one row of a source, and to read all.
struct SourceWork {
  uint64_t one, all;
};
SourceWork work_for(const JoinSources& sources, uint32_t number);

// The rows of a source that meet its conditions, and to which others lead.
uint64_t expect_joined(const JoinSources& sources, uint32_t source);

// What it takes to join all rows: each table is read, or those of its rows to which others lead.
uint64_t expect_join_work(const JoinSources& sources);

// About how many entries a run steps over of each source, if it ends after `limit` rows where the plan lets
// it. UINT64_MAX: that is no table.
std::vector<uint64_t> estimate_reads(const QueryContext& queries, const JoinPlan& plan, uint64_t limit);

}  // namespace vorlane
