#include "vector/vector_set.h"

#include <utility>

#include "ann/build_graph.h"
#include "base/lock_or_cancel.h"
#include "base/worker_pool.h"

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

VectorSet::VectorSet(std::shared_ptr<const AnnIndex> index, std::vector<Dictionary> dictionaries)
    : dictionaries_(std::move(dictionaries)),
      memory_size_(expected_memory(*index, dictionaries_)),
      index_(std::move(index)) {}

VectorSet::VectorSet(CodedRows rows, Metric metric, const CancelFlag* cancel)
    : VectorSet(AnnIndex::make(std::move(rows.rows), metric, cancel), std::move(rows.dictionaries)) {}

VectorSet::~VectorSet() = default;

std::shared_ptr<const AnnIndex> VectorSet::index() const {
  const std::lock_guard lock(index_mutex_);
  return index_;
}

std::vector<Neighbour> VectorSet::search(const ColumnSearch& search, std::span<const int64_t> hidden) const {
  const Clock::time_point start = Clock::now();
  const std::shared_ptr<const AnnIndex> searched = index();
  const AnnSearch how{
      .k = search.k, .filter = encode(search.filters), .hidden = hidden, .cancel = search.cancel};
  std::vector<Neighbour> found = searched->search(search.query, how);
  if (searched->graph() == nullptr && searched->would_use_graph(how) && ++searches_ >= kSearchesBeforeGraph)
    help_building(Clock::now() - start, search.cancel);
  return found;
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

// Not as a job of the pool: there a step would have one core instead of all.
void VectorSet::help_building(Clock::duration time, const CancelFlag* cancel) const {
  if (is_inside_parallel_for()) return;
  const std::unique_lock lock(build_mutex_, std::try_to_lock);
  if (!lock) return;
  const Clock::time_point end = Clock::now() + time;
  while (build_step() && Clock::now() < end) poll_cancel(cancel);
}

std::shared_ptr<const AnnIndex> VectorSet::index_with_graph(const CancelFlag* cancel) const {
  const auto lock = lock_or_cancel(build_mutex_, cancel);
  while (build_step()) poll_cancel(cancel);
  return index();
}

// With build_mutex_ held. False when there is no step left. A step that fails takes the build with it.
bool VectorSet::build_step() const {
  std::unique_ptr<GraphBuild> build = build_ ? std::move(build_) : std::make_unique<GraphBuild>(*index());
  if (!build->is_done()) {
    build->step(nullptr);
    build_ = std::move(build);
    return true;
  }
  std::shared_ptr<const AnnIndex> built = build->result();
  const std::lock_guard lock(index_mutex_);
  index_.swap(built);
  return false;
}

}  // namespace vorlane
