#pragma once

#include "sql/executor/window/partition.h"

namespace vorlane {

// The window functions whose result for a row is worked out from the rows of its frame.
void first_value_of_frame(const WindowPartition& partition);
void last_value_of_frame(const WindowPartition& partition);
void count_of_frame(const WindowPartition& partition);
void sum_of_frame(const WindowPartition& partition);
void average_of_frame(const WindowPartition& partition);
void minimum_of_frame(const WindowPartition& partition);
void maximum_of_frame(const WindowPartition& partition);

}  // namespace vorlane
