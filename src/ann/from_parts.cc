#include "ann/from_parts.h"

#include <algorithm>
#include <functional>
#include <set>

#include "ann/error.h"
#include "ann/graph/search_graph.h"
#include "ann/points.h"

namespace vorlane {
namespace {

void check_split_order(std::vector<uint64_t> order, uint64_t attribute_count) {
  require_format(order.size() == attribute_count,
                 "partition split-order length {} must equal attribute count {}", order.size(),
                 attribute_count);
  std::ranges::sort(order);
  for (size_t i = 0; i < order.size(); ++i)
    require_format(order[i] == i, "partition split order must be a permutation of 0..k");
}

// Tests the parts of one index against each other, and takes them over.
class Assembly {
 public:
  Assembly(IndexParts& parts, const CancelFlag* cancel) : parts_(parts), cancel_(cancel), ticker_(cancel) {}

  std::shared_ptr<AnnIndex> run() {
    check_points();
    check_sizes();
    auto points = std::make_shared<Points>(Points{.params = params_, .dim = parts_.dim});
    if (parts_.metric == Metric::Cosine)
      points->set_norms(build_cosine_norms(parts_.vectors, parts_.dim, cancel_));
    check_codes();
    check_list_lengths();
    points->by_id = invert_original_ids();
    for (uint32_t cell = 0; cell < parts_.cells.size(); ++cell) check_cell(cell);
    require_format(parts_.global_medoid == 0,
                   "an index without global graph traversal must use deterministic global_medoid 0");
    check_graph();

    points->vectors = std::move(parts_.vectors);
    points->ids = std::move(parts_.row_ids);
    points->cells = std::move(parts_.cells);
    if (!has_graph()) return std::make_shared<AnnIndex>(std::move(points), nullptr);
    Copies copies(*points, cancel_);
    return std::make_shared<AnnIndex>(
        std::move(points),
        std::make_shared<SearchGraph>(SearchGraph{std::move(parts_.sq8), std::move(copies),
                                                  std::move(parts_.graph), std::move(parts_.medoids)}));
  }

 private:
  bool has_graph() const noexcept { return params_.is_graph_index(count_); }

  void check_points() {
    check_vectors(parts_.vectors, parts_.dim, cancel_);
    count_ = parts_.vectors.size() / parts_.dim;
    for (size_t i = 0; i < parts_.attr_columns.size(); ++i) {
      if (parts_.attr_columns[i].size() != count_)
        throw FennoxError(FennoxError::InvalidInput,
                          "attribute column {} length {} must equal point count {}", i,
                          parts_.attr_columns[i].size(), count_);
    }
    require_format(count_ != 0, "a FENNOX index cannot contain zero points");
    VORLANE_CHECK(parts_.row_ids.size() == count_, "every point has a row");
  }

  void check_sizes() const {
    require_format(parts_.cells.attribute_count() == parts_.attr_columns.size(),
                   "partition attribute count {} does not match point-store attribute count {}",
                   parts_.cells.attribute_count(), parts_.attr_columns.size());
    require_format(parts_.cells.size() != 0,
                   "a nonempty FENNOX index must contain at least one partition cell");
    require_format(parts_.graph.size() == count_, "graph node count {} must equal point count {}",
                   parts_.graph.size(), count_);
    const size_t coded = has_graph() ? count_ : 0;
    require_format(parts_.sq8.dim == parts_.dim && parts_.sq8.point_count() == coded,
                   "SQ8 shape ({}, {}) must have dimension {} and {} point codes for this configuration",
                   parts_.sq8.point_count(), parts_.sq8.dim, parts_.dim, coded);
    require_format(parts_.binary.signs.size() == parts_.dim,
                   "binary-code dimension {} must equal point-store dimension {}", parts_.binary.signs.size(),
                   parts_.dim);
    require_format(parts_.binary.point_count() == 0,
                   "binary-code point count {} must equal 0 for this configuration",
                   parts_.binary.point_count());
  }

  // Earlier versions let the codes stand for other ranges of values. These are sound, too, but walks go wrong
  // by them where a dimension is mostly zero, so the index gets the codes of today.
  void check_codes() {
    Sq8Codes codes =
        has_graph() ? Sq8Codes::build(parts_.vectors, parts_.dim, cancel_) : Sq8Codes::empty(parts_.dim);
    require_format(parts_.sq8 == codes || (has_graph() && are_codes_of_vectors(parts_.sq8)),
                   "SQ8 codes or metadata do not match the persisted point store");
    parts_.sq8 = std::move(codes);
    require_format(parts_.binary == BinaryCodes::empty(parts_.dim),
                   "binary codes or transform metadata do not match the persisted point store");
  }

  bool are_codes_of_vectors(const Sq8Codes& sq8) const {
    Sq8Codes again{.dim = sq8.dim, .mins = sq8.mins, .scales = sq8.scales};
    again.append(parts_.vectors, cancel_);
    return again.codes == sq8.codes;
  }

  void check_list_lengths() const {
    require_format(parts_.medoids.size() == parts_.cells.size(),
                   "medoid count {} must equal partition cell count {}", parts_.medoids.size(),
                   parts_.cells.size());
    require_format(parts_.global_medoid < count_, "global medoid {} is out of range for {} points",
                   parts_.global_medoid, count_);
    require_format(parts_.point_cell.size() == count_ && parts_.original_ids.size() == count_,
                   "point-cell/original-id lengths ({}/{}) must both equal point count {}",
                   parts_.point_cell.size(), parts_.original_ids.size(), count_);
  }

  std::vector<uint32_t> invert_original_ids() const {
    constexpr uint32_t kFree = UINT32_MAX;
    std::vector<uint32_t> by_id(count_, kFree);
    for (uint32_t point = 0; point < count_; ++point) {
      const uint32_t place = parts_.original_ids[point];
      require_format(place < count_ && by_id[place] == kFree,
                     "original_ids must be a permutation of 0..{}; invalid value {} at internal point {}",
                     count_, place, point);
      by_id[place] = point;
    }
    return by_id;
  }

  void check_cell(uint32_t cell) {
    const PointRange range = parts_.cells.points(cell);
    const uint32_t medoid = parts_.medoids[cell];
    require_format(range.contains(medoid), "medoid {} does not belong to partition cell {}", medoid, cell);
    require_format(has_graph() || medoid == range.begin,
                   "scan-only medoid for partition cell {} must be its deterministic first point {}", cell,
                   range.begin);
    const auto values = parts_.cells.values(cell);
    for (uint32_t point = range.begin; point < range.end; ++point) {
      ticker_.tick();
      require_format(parts_.point_cell[point] == cell, "point_cell maps point {} to cell {}, expected {}",
                     point, parts_.point_cell[point], cell);
      for (size_t i = 0; i < values.size(); ++i)
        require_format(parts_.attr_columns[i][point] == values[i],
                       "point {} attribute {} does not match partition cell {}", point, i, cell);
    }
  }

  void check_graph() {
    const Graph& graph = parts_.graph;
    for (uint32_t point = 0; point < count_; ++point) {
      ticker_.tick();
      const auto row = graph.row(point);
      require_format(std::ranges::count(row, point) == 0, "graph contains a self-edge at point {}", point);
      require_format(std::ranges::adjacent_find(row, std::greater_equal()) == row.end(),
                     "graph neighbors for point {} must be strictly increasing", point);
    }
    if (!has_graph())
      return require_format(graph.neighbors.empty(),
                            "an exact/scan-only index must not persist unused graph edges");

    for (uint32_t cell = 0; cell < parts_.cells.size(); ++cell) check_connected(cell);
    for (uint32_t point = 0; point < count_; ++point) {
      ticker_.tick();
      const PointRange cell = parts_.cells.points(parts_.point_cell[point]);
      for (const uint32_t neighbor : graph.row(point))
        require_format(cell.contains(neighbor), "local-only graph edge {}->{} crosses partition cells", point,
                       neighbor);
    }
  }

  void check_connected(uint32_t cell) {
    const PointRange range = parts_.cells.points(cell);
    std::vector<bool> is_reached(range.size());
    std::vector<uint32_t> reached;
    const auto reach = [&](uint32_t point) {
      if (!range.contains(point) || is_reached[point - range.begin]) return;
      is_reached[point - range.begin] = true;
      reached.push_back(point);
    };
    reach(parts_.medoids[cell]);
    for (size_t i = 0; i < reached.size(); ++i) {
      ticker_.tick();
      for (const uint32_t neighbor : parts_.graph.row(reached[i])) reach(neighbor);
    }
    require_format(reached.size() == range.size(), "local graph reaches {} of {} points in partition cell {}",
                   reached.size(), range.size(), cell);
  }

  IndexParts& parts_;
  const FennoxParams params_{.metric = parts_.metric};
  const CancelFlag* const cancel_;
  CancelTicker ticker_;
  size_t count_ = 0;
};

}  // namespace

Cells validate_partition_cells(const std::vector<PartitionCell>& cells,
                               const std::vector<uint64_t>& split_order, uint64_t attribute_count,
                               uint32_t point_count) {
  check_split_order(split_order, attribute_count);
  require_format(point_count != 0 || cells.empty(), "an empty point set cannot contain partition cells");
  std::set<std::vector<uint32_t>> tuples;
  std::vector<uint32_t> values, starts = {0};
  uint32_t next = 0;
  for (size_t i = 0; i < cells.size(); ++i) {
    const PartitionCell& cell = cells[i];
    require_format(cell.values.size() == attribute_count, "partition cell {} has {} values; expected {}", i,
                   cell.values.size(), attribute_count);
    require_format(tuples.insert(cell.values).second, "partition cell {} duplicates a full attribute tuple",
                   i);
    require_format(!cell.points.empty(), "partition cell {} is empty", i);
    for (const uint32_t point : cell.points) {
      require_format(next < point_count, "partition cells contain more than the declared {} points",
                     point_count);
      require_format(point == next, "partition cells must cover contiguous point IDs; expected {}, got {}",
                     next, point);
      ++next;
    }
    values.insert(values.end(), cell.values.begin(), cell.values.end());
    starts.push_back(next);
  }
  require_format(next == point_count, "partition cells cover {} points; expected {}", next, point_count);
  return Cells(attribute_count, std::move(values), std::move(starts));
}

std::shared_ptr<AnnIndex> index_from_parts(IndexParts parts, const CancelFlag* cancel) {
  return Assembly(parts, cancel).run();
}

}  // namespace vorlane
