#include "ann/graph_on_demand.h"

#include <utility>

#include "ann/build_graph.h"
#include "ann/parameters.h"
#include "ann/search.h"
#include "base/eager.h"
#include "base/lock_or_cancel.h"
#include "base/worker_pool.h"

namespace vorlane {
namespace {

// Whether a graph would make such searches several times faster, so that it is worth being built: they would
// walk through it even for a list four times as long. And no walk takes less than measuring a million values.
bool would_gain(const AnnIndex& index, AnnSearch how) {
  constexpr uint64_t kFewestValues = unless_eager(4 << 20, 1);
  const SearchRoute route(index.points(), how);
  how.ef = saturating_product(route.list_size, 4);
  return route.matching * index.dim() >= kFewestValues && index.would_use_graph(how);
}

}  // namespace

GraphOnDemand::GraphOnDemand(std::shared_ptr<AnnIndex> index) noexcept : index_(std::move(index)) {}

GraphOnDemand::~GraphOnDemand() = default;

std::shared_ptr<const AnnIndex> GraphOnDemand::index() const {
  const std::lock_guard lock(index_mutex_);
  return index_;
}

std::vector<Neighbour> GraphOnDemand::search(std::span<const float> query, const AnnSearch& how) {
  const Clock::time_point start = Clock::now();
  const std::shared_ptr<const AnnIndex> searched = index();
  std::vector<Neighbour> found = searched->search(query, how);
  if (searched->graph() == nullptr && would_gain(*searched, how) && ++searches_ >= kSearchesBeforeGraph)
    build_for(Clock::now() - start, how.cancel);
  return found;
}

std::shared_ptr<const AnnIndex> GraphOnDemand::complete(const CancelFlag* cancel) {
  const auto lock = lock_or_cancel(build_mutex_, cancel);
  while (build_step()) poll_cancel(cancel);
  return index();
}

// Not as a job of the pool: there a step would have one core instead of all.
void GraphOnDemand::build_for(Clock::duration time, const CancelFlag* cancel) {
  if (is_inside_parallel_for()) return;
  const std::unique_lock lock(build_mutex_, std::try_to_lock);
  if (!lock) return;
  for (time_to_build_ += time; time_to_build_ > Clock::duration::zero(); poll_cancel(cancel)) {
    const Clock::time_point start = Clock::now();
    if (!build_step()) return;
    time_to_build_ -= Clock::now() - start;
  }
}

// With build_mutex_ held. False when there is no step left. A step that fails takes the build with it.
bool GraphOnDemand::build_step() {
  std::unique_ptr<GraphBuild> build = build_ ? std::move(build_) : std::make_unique<GraphBuild>(*index());
  if (!build->is_done()) {
    build->step(nullptr);
    build_ = std::move(build);
    return true;
  }
  std::shared_ptr<AnnIndex> built = build->result();
  const std::lock_guard lock(index_mutex_);
  index_.swap(built);
  return false;
}

void GraphOnDemand::wipe(std::span<const int64_t> rows) {
  build_.reset();  // it knows where they were
  time_to_build_ = {};
  searches_ = 0;
  index_->wipe(rows);
}

}  // namespace vorlane
