#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "ann/binary_codes.h"
#include "ann/cells.h"
#include "ann/graph/codes.h"
#include "ann/graph/graph.h"
#include "ann/index.h"

namespace vorlane {

// What is stored of an index. Each part is sound in itself; whether they fit together is open.
struct IndexParts {
  Metric metric = Metric::L2;
  uint16_t dim = 0;
  uint64_t point_count = 0;
  uint64_t max_row_id = 0;

  // In the order of the points.
  std::vector<int64_t> row_ids;
  SecretVector<float> vectors;
  std::vector<std::vector<uint32_t>> attr_columns;
  std::vector<uint32_t> original_ids;  // the place of the point's row among all, by id
  std::vector<uint32_t> point_cell;

  Cells cells;
  std::vector<uint32_t> medoids;
  uint32_t global_medoid = 0;
  Graph graph;
  Sq8Codes sq8;
  BinaryCodes binary;
};

// A cell as it is stored.
struct PartitionCell {
  std::vector<uint32_t> values;
  std::vector<uint32_t> points;
};

// Fails with `FennoxError` unless the cells differ in their codes and are ranges that cover the points.
Cells validate_partition_cells(const std::vector<PartitionCell>& cells,
                               const std::vector<uint64_t>& split_order, uint64_t attribute_count,
                               uint32_t point_count);

// The index, with its graph. All that follows from the vectors is computed anew and compared; fails with
// `FennoxError` where something differs or the parts do not fit together.
std::shared_ptr<AnnIndex> index_from_parts(IndexParts parts, const CancelFlag* cancel);

}  // namespace vorlane
