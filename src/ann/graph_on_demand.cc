#include "ann/graph_on_demand.h"

#include <utility>

#include "ann/build_graph.h"
#include "base/lock_or_cancel.h"
#include "base/worker_pool.h"

namespace vorlane {

GraphOnDemand::GraphOnDemand(std::shared_ptr<AnnIndex> index) noexcept : index_(std::move(index)) {}

GraphOnDemand::~GraphOnDemand() = default;

std::shared_ptr<const AnnIndex> GraphOnDemand::index() const {
  const std::lock_guard lock(index_mutex_);
  return index_;
}

void GraphOnDemand::note_search(const AnnSearch& search, std::chrono::steady_clock::time_point build_until) {
  const std::shared_ptr<const AnnIndex> searched = index();
  if (searched->graph() != nullptr || !searched->would_use_graph(search)) return;
  // Not as a job of the pool: there a step would have one core instead of all.
  if (++searches_ < kSearchesBeforeGraph || is_inside_parallel_for()) return;
  const std::unique_lock lock(build_mutex_, std::try_to_lock);
  if (!lock) return;
  while (build_step() && std::chrono::steady_clock::now() < build_until) poll_cancel(search.cancel);
}

std::shared_ptr<const AnnIndex> GraphOnDemand::complete(const CancelFlag* cancel) {
  const auto lock = lock_or_cancel(build_mutex_, cancel);
  while (build_step()) poll_cancel(cancel);
  return index();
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
  searches_ = 0;
  index_->wipe(rows);
}

}  // namespace vorlane
