#include "vector/vector_set.h"

#include <utility>

#include "ann/points.h"

namespace vorlane {
namespace {

// A graph that may yet come is counted: with its codes it takes about a third more.
size_t expected_memory(const AnnIndex& index, std::span<const Dictionary> dictionaries) {
  size_t bytes = index.memory_size();
  if (index.graph() == nullptr && index.would_use_graph({.k = 1})) bytes += bytes / 3;
  for (const Dictionary& dictionary : dictionaries) bytes += dictionary.memory_size();
  return bytes;
}

}  // namespace

VectorSet::VectorSet(std::shared_ptr<AnnIndex> index, std::vector<Dictionary> dictionaries)
    : dictionaries_(std::move(dictionaries)),
      memory_size_(expected_memory(*index, dictionaries_)),
      graph_(std::make_unique<GraphOnDemand>(std::move(index))) {}

VectorSet::VectorSet(CodedRows rows, Metric metric, const CancelFlag* cancel)
    : VectorSet(AnnIndex::make(std::move(rows.rows), metric, cancel), std::move(rows.dictionaries)) {}

std::vector<Neighbour> VectorSet::search(const ColumnSearch& search, std::span<const int64_t> hidden) const {
  return graph_->search(
      search.query,
      {.k = search.k, .filter = encode(search.filters), .hidden = hidden, .cancel = search.cancel});
}

size_t VectorSet::count(std::span<const ColumnFilter> filters) const {
  const std::shared_ptr<const AnnIndex> index = graph_->index();
  if (filters.empty()) return index->size();
  const Cells& cells = index->points().cells;
  size_t count = 0;
  for (const uint32_t cell : cells.route(encode(filters))) count += cells.points(cell).size();
  return count;
}

AttrFilter VectorSet::encode(std::span<const ColumnFilter> filters) const {
  AttrFilter encoded;
  for (const auto& [filter, values] : filters) {
    FilterTerm& term = encoded.terms.emplace_back(FilterTerm{.attribute = filter});
    for (const std::string& value : values)
      if (const auto code = dictionaries_[filter].find(value)) term.codes.push_back(*code);
  }
  encoded.normalize();
  return encoded;
}

}  // namespace vorlane
