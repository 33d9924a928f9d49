#include "vector/column_index.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "ann/distance.h"
#include "ann/points.h"

namespace vorlane {
namespace {

// A small layer is at least so many times as large as all behind it. So they are few, and a new row is copied
// a few times instead of with every change that follows.
constexpr size_t kLayerRatio = 4;

// All lists ascend.
void add_ids(std::vector<int64_t>& ids, std::span<const int64_t> more) {
  std::vector<int64_t> both;
  std::ranges::set_union(ids, more, std::back_inserter(both));
  ids = std::move(both);
}

void replace_ids(std::vector<int64_t>& ids, std::span<const int64_t> gone, std::span<const int64_t> come) {
  std::vector<int64_t> left;
  std::ranges::set_difference(ids, gone, std::back_inserter(left));
  add_ids(left, come);
  ids = std::move(left);
}

bool is_nearer(const Neighbour& a, const Neighbour& b) noexcept {
  return std::pair(distance_key(a.distance), a.row) < std::pair(distance_key(b.distance), b.row);
}

}  // namespace

void ColumnIndex::Layer::hide(std::span<const int64_t> rows) {
  const std::shared_ptr<const AnnIndex> index = set->index();
  std::vector<int64_t> own;
  std::ranges::copy_if(rows, std::back_inserter(own),
                       [&](int64_t row) { return index->points().find(row).has_value(); });
  add_ids(hidden, own);
}

ColumnIndex::ColumnIndex(RowVectors all, Metric metric, const CancelFlag* cancel)
    : metric_(metric), without_vector_(std::move(all.without_vector)), unfit_(std::move(all.unfit)) {
  add_layer(std::move(all.vectors), cancel);
}

ColumnIndex::ColumnIndex(std::shared_ptr<const VectorSet> vectors, std::vector<int64_t> without_vector)
    : metric_(vectors->index()->metric()),
      layers_{{std::move(vectors)}},
      without_vector_(std::move(without_vector)) {}

ColumnIndex ColumnIndex::with_changes(std::span<const int64_t> changed, RowVectors rows,
                                      const CancelFlag* cancel) const {
  ColumnIndex next = *this;
  if (changed.empty()) return next;
  next.is_as_read_ = false;
  replace_ids(next.without_vector_, changed, rows.without_vector);
  replace_ids(next.unfit_, changed, rows.unfit);
  for (Layer& layer : next.layers_) layer.hide(changed);
  std::erase_if(next.layers_, [](const Layer& layer) { return layer.size() == 0; });
  next.add_layer(std::move(rows.vectors), cancel);
  if (!next.layers_.empty()) next.merge_layers(next.first_layer_to_merge(), cancel);
  return next;
}

void ColumnIndex::add_layer(CodedRows rows, const CancelFlag* cancel) {
  if (!rows.rows.ids.empty())
    layers_.push_back({std::make_shared<const VectorSet>(std::move(rows), metric_, cancel)});
}

// The number of layers when all may stay as they are.
size_t ColumnIndex::first_layer_to_merge() const {
  const Layer& large = layers_.front();
  if (std::max(large.hidden.size(), size() - large.size()) > kMostChangedRows) return 0;
  size_t first = layers_.size() - 1;
  for (size_t rows = layers_.back().size(); first > 1 && layers_[first - 1].size() < kLayerRatio * rows;)
    rows += layers_[--first].size();
  return first + 1 < layers_.size() ? first : layers_.size();
}

void ColumnIndex::merge_layers(size_t first, const CancelFlag* cancel) {
  const auto layers = std::span(layers_).subspan(first);
  if (layers.empty()) return;
  CodedRows merged(layers.front().set->index()->dim(), layers.front().set->dictionaries().size());
  size_t count = 0;
  for (const Layer& layer : layers) count += layer.size();
  merged.rows.reserve(count);
  for (const Layer& layer : layers) {
    const size_t before = merged.rows.ids.size();
    layer.set->index()->copy_rows_to(merged.rows, layer.hidden);
    merged.recode(before, layer.set->dictionaries());
  }
  layers_.erase(layers_.begin() + static_cast<ptrdiff_t>(first), layers_.end());
  add_layer(std::move(merged), cancel);
}

std::vector<Neighbour> ColumnIndex::search(const ColumnSearch& search) const {
  std::vector<Neighbour> found;
  for (const Layer& layer : layers_)
    std::ranges::copy(layer.set->search(search, layer.hidden), std::back_inserter(found));
  std::ranges::sort(found, is_nearer);
  if (found.size() > search.k) found.resize(search.k);
  return found;
}

size_t ColumnIndex::count(std::span<const ColumnFilter> filters) const {
  size_t count = 0;
  for (const Layer& layer : layers_) count += layer.set->count(filters);
  return count;
}

size_t ColumnIndex::size() const noexcept {
  size_t count = 0;
  for (const Layer& layer : layers_) count += layer.size();
  return count;
}

std::optional<int64_t> ColumnIndex::largest_id() const {
  std::optional<int64_t> largest;
  for (const Layer& layer : layers_) {
    const std::shared_ptr<const AnnIndex> index = layer.set->index();
    const Points& points = index->points();
    const auto id_of = [&](uint32_t point) { return points.ids[point]; };
    const auto last = std::find_if(points.by_id.rbegin(), points.by_id.rend(), [&](uint32_t point) {
      return id_of(point) >= 0 && !std::ranges::binary_search(layer.hidden, id_of(point));
    });
    if (last != points.by_id.rend()) largest = std::max(largest, std::optional(id_of(*last)));
  }
  return largest;
}

size_t ColumnIndex::memory_size() const noexcept {
  size_t bytes = (without_vector_.size() + unfit_.size()) * sizeof(int64_t);
  for (const Layer& layer : layers_)
    bytes += layer.set->memory_size() + layer.hidden.size() * sizeof(int64_t);
  return bytes;
}

const VectorSet* ColumnIndex::large_set() const noexcept {
  return layers_.empty() ? nullptr : layers_.front().set.get();
}

}  // namespace vorlane
