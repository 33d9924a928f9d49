#include "ann/linked/filtered_walk.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <queue>

namespace vorlane {
namespace {

class FilteredWalk {
 public:
  FilteredWalk(const VectorQuery& query, const SearchGraph& graph, const SearchRoute& route)
      : query_(query),
        graph_(graph),
        route_(route),
        is_selected_(query.points().cells.size()),
        is_met_(query.points().size()),
        most_bridges_(std::trunc(static_cast<float>(route.walk_width) * query.points().params.beta)) {
    for (const uint32_t cell : route.cells) is_selected_[cell] = true;
    const float share = static_cast<float>(route.matching) / static_cast<float>(is_met_.size());
    least_score_ = share / (1 + share);
  }

  std::vector<Scored> run() {
    const float reach = 1 + query_.points().params.epsilon;
    const double slack = reach * reach;
    const Scored entry = find_entry();
    is_met_[entry.point()] = true;
    keep(entry);
    CancelTicker ticker(query_.cancel());
    while (!waiting_.empty()) {
      ticker.tick();
      const Scored next = waiting_.top();
      waiting_.pop();
      if (best_.size() == route_.walk_width && next.distance() > best_.top().distance() * slack) break;
      expand(next.point());
    }
    std::vector<Scored> candidates;
    for (; !best_.empty(); best_.pop()) candidates.push_back(best_.top());
    return candidates;
  }

 private:
  bool passes(uint32_t point) const { return is_selected_[graph_.linked->point_cell[point]]; }

  Scored find_entry() const {
    std::vector<uint32_t> entries;
    if (route_.cells.size() == is_selected_.size())
      entries.push_back(graph_.linked->global_medoid);
    else
      for (const uint32_t cell : route_.cells) entries.push_back(graph_.medoids[cell]);
    return std::ranges::min(graph_.score(query_.points(), query_.vector(), entries));
  }

  void expand(uint32_t point) {
    std::vector<uint32_t> fresh;
    for (const uint32_t neighbour : graph_.graph.row(point)) {
      if (!is_met_[neighbour]) fresh.push_back(neighbour);
      is_met_[neighbour] = true;
    }
    for (const Scored scored : graph_.score(query_.points(), query_.vector(), fresh)) {
      if (passes(scored.point())) {
        keep(scored);
      } else if (static_cast<double>(bridges_) < most_bridges_ && score_as_bridge(scored) > least_score_) {
        waiting_.push(scored);
        ++bridges_;
      }
    }
  }

  void keep(Scored scored) {
    waiting_.push(scored);
    if (best_.size() == route_.walk_width) {
      if (scored.key() >= best_.top().key()) return;
      best_.pop();
    }
    best_.push(scored);
  }

  // The share of its neighbours that are new and pass, which counts the less the farther away it is.
  float score_as_bridge(Scored scored) const {
    const auto row = graph_.graph.row(scored.point());
    if (row.empty()) return 0;
    const auto useful =
        std::ranges::count_if(row, [&](uint32_t point) { return passes(point) && !is_met_[point]; });
    const float worst = std::max(best_.top().distance(), std::numeric_limits<float>::epsilon());
    return static_cast<float>(useful) / static_cast<float>(row.size()) / (scored.distance() / worst + 1);
  }

  const VectorQuery& query_;
  const SearchGraph& graph_;
  const SearchRoute& route_;
  std::vector<bool> is_selected_;  // for each cell
  std::vector<bool> is_met_;       // for each point
  const double most_bridges_;
  float least_score_;  // of a bridge
  uint64_t bridges_ = 0;
  std::priority_queue<Scored, std::vector<Scored>, std::greater<>> waiting_;  // the nearest on top
  std::priority_queue<Scored> best_;                                          // the farthest on top
};

}  // namespace

std::vector<Scored> walk_filtered(const VectorQuery& query, const SearchGraph& graph,
                                  const SearchRoute& route) {
  return FilteredWalk(query, graph, route).run();
}

}  // namespace vorlane
