#include "ann/points.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "ann/distance.h"
#include "ann/error.h"
#include "base/sort.h"

namespace vorlane {
namespace {

using Order = std::vector<uint32_t>;
using Columns = std::vector<std::vector<uint32_t>>;

void check_shape(size_t length, size_t dim) {
  if (dim == 0) throw FennoxError(FennoxError::InvalidInput, "vector dimension must be greater than zero");
  if (length % dim != 0)
    throw FennoxError(FennoxError::InvalidInput, "vector data length {} must be divisible by dimension {}",
                      length, dim);
  require_identifiers(length / dim, "point count");
}

template <class Less>
Order order_of(size_t count, Less less, const CancelFlag* cancel) {
  Order order(count);
  std::iota(order.begin(), order.end(), 0);
  if (!std::ranges::is_sorted(order, less)) stable_sort(order, less, cancel);
  return order;
}

Order order_by_id(const std::vector<int64_t>& ids, const CancelFlag* cancel) {
  const auto id = [&](uint32_t row) { return static_cast<uint64_t>(ids[row]); };
  Order order = order_of(ids.size(), [&](uint32_t a, uint32_t b) { return id(a) < id(b); }, cancel);
  if (const auto twice = std::ranges::adjacent_find(order, {}, id); twice != order.end())
    throw AnnBuildError(fmt::format("ANN build contains duplicate row_id {}", id(*twice)));
  return order;
}

bool has_lower_codes(const Columns& columns, uint32_t a, uint32_t b) noexcept {
  for (const auto& column : columns)
    if (column[a] != column[b]) return column[a] < column[b];
  return false;
}

Cells group_into_cells(const Columns& columns, const Order& row_of_point) {
  std::vector<uint32_t> values, starts;
  for (uint32_t point = 0; point < row_of_point.size(); ++point) {
    if (point != 0 && !has_lower_codes(columns, row_of_point[point - 1], row_of_point[point])) continue;
    starts.push_back(point);
    for (const auto& column : columns) values.push_back(column[row_of_point[point]]);
  }
  starts.push_back(static_cast<uint32_t>(row_of_point.size()));
  return Cells(columns.size(), std::move(values), std::move(starts));
}

// Moves the vectors along the cycles of the order, so that they are never there twice.
void reorder_vectors(std::span<float> vectors, size_t dim, Order row_of_point, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  const auto vector = [&](size_t place) { return vectors.subspan(place * dim, dim); };
  SecretVector<float> first(dim);
  for (uint32_t start = 0; start < row_of_point.size(); ++start) {
    if (row_of_point[start] == start) continue;
    std::ranges::copy(vector(start), first.begin());
    uint32_t place = start;
    while (row_of_point[place] != start) {
      ticker.tick();
      std::ranges::copy(vector(row_of_point[place]), vector(place).begin());
      place = std::exchange(row_of_point[place], place);
    }
    std::ranges::copy(first, vector(place).begin());
    row_of_point[place] = place;
  }
}

}  // namespace

Points Points::arrange(AnnRows rows, const FennoxParams& params, const CancelFlag* cancel) {
  const size_t count = rows.ids.size(), dim = rows.dim;
  if (rows.attributes.empty()) rows.attributes.emplace_back(count, 0);
  VORLANE_CHECK(rows.vectors.size() == count * dim, "every row has a vector");
  for (const auto& column : rows.attributes) VORLANE_CHECK(column.size() == count, "every row has its codes");
  check_shape(rows.vectors.size(), dim);

  const Order row_of_rank = order_by_id(rows.ids, cancel);
  for_each_row(count, dim, cancel, [&](size_t rank) {
    check_vector_values({&rows.vectors[row_of_rank[rank] * dim], dim}, dim, "vector", rank * dim);
  });
  params.validate();

  const Order rank_of_point = order_of(
      count,
      [&](uint32_t a, uint32_t b) {
        return has_lower_codes(rows.attributes, row_of_rank[a], row_of_rank[b]);
      },
      cancel);
  Points points{.params = params,
                .dim = rows.dim,
                .vectors = std::move(rows.vectors),
                .ids = std::vector<int64_t>(count),
                .by_id = Order(count)};
  Order row_of_point(count);
  for (uint32_t point = 0; point < count; ++point) {
    row_of_point[point] = row_of_rank[rank_of_point[point]];
    points.ids[point] = rows.ids[row_of_point[point]];
    points.by_id[rank_of_point[point]] = point;
  }
  points.cells = group_into_cells(rows.attributes, row_of_point);
  reorder_vectors(points.vectors, dim, std::move(row_of_point), cancel);

  if (params.metric == Metric::Cosine) {
    normalize_rows(points.vectors, dim, cancel);
    points.set_norms(build_cosine_norms(points.vectors, dim, cancel));
  }
  return points;
}

void Points::set_norms(SecretVector<double> lengths) {
  norms = std::move(lengths);
  has_zeros = std::ranges::find(norms, 0) != norms.end();
}

std::optional<uint32_t> Points::find(int64_t id) const noexcept {
  const auto found = std::ranges::lower_bound(by_id, static_cast<uint64_t>(id), {}, [&](uint32_t point) {
    return static_cast<uint64_t>(ids[point]);
  });
  if (found == by_id.end() || ids[*found] != id || is_wiped(*found)) return std::nullopt;
  return *found;
}

double magnitude_bound(size_t dim) noexcept {
  return std::sqrt(std::numeric_limits<float>::max() / (8 * static_cast<double>(dim)));
}

std::optional<size_t> find_unfit_value(std::span<const float> values, size_t dim) noexcept {
  const double bound = magnitude_bound(dim);
  for (size_t i = 0; i < values.size(); ++i)
    if (!(std::abs(values[i]) <= bound)) return i;
  return std::nullopt;
}

void check_vector_values(std::span<const float> values, size_t dim, std::string_view name, size_t offset) {
  const auto unfit = find_unfit_value(values, dim);
  if (!unfit) return;
  throw FennoxError(
      FennoxError::InvalidInput,
      "{} value at flat index {} must be finite with absolute magnitude at most {} for dimension {}, got {}",
      name, offset + *unfit, float_in_message(magnitude_bound(dim)), dim, float_in_message(values[*unfit]));
}

void check_vectors(std::span<const float> values, size_t dim, const CancelFlag* cancel) {
  check_shape(values.size(), dim);
  for_each_row(values.size() / dim, dim, cancel, [&](size_t row) {
    check_vector_values(values.subspan(row * dim, dim), dim, "vector", row * dim);
  });
}

void normalize_rows(std::span<float> values, size_t dim, const CancelFlag* cancel) {
  VORLANE_CHECK(dim != 0, "normalization dimension must be greater than zero");
  for_each_row(values.size() / dim, dim, cancel,
               [&](size_t row) { normalize(values.subspan(row * dim, dim)); });
}

SecretVector<double> build_cosine_norms(std::span<const float> values, size_t dim, const CancelFlag* cancel) {
  SecretVector<double> norms(values.size() / dim);
  for_each_row(norms.size(), dim, cancel, [&](size_t row) {
    const auto vector = values.subspan(row * dim, dim);
    const double square = dot_product(vector, vector);
    if (square != 0 && std::abs(square - 1) > 0.0001)
      throw FennoxError(FennoxError::InvalidFormat,
                        "cosine point {} must be zero or unit-normalized, got squared norm {}", row,
                        float_in_message(square));
    norms[row] = std::sqrt(square);
  });
  return norms;
}

}  // namespace vorlane
