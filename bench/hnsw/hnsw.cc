#include "hnsw.h"

#include <hnswlib/hnswlib.h>

namespace vorlane {

struct Hnsw::Index {
  Index(size_t dim, size_t count) : space(dim), graph(&space, count, 16, 200) {}

  hnswlib::L2Space space;
  hnswlib::HierarchicalNSW<float> graph;
};

Hnsw::Hnsw(size_t dim, size_t count) : index_(std::make_unique<Index>(dim, count)) {}
Hnsw::~Hnsw() = default;

void Hnsw::add(const float* vector, size_t row) { index_->graph.addPoint(vector, row); }

std::vector<int64_t> Hnsw::search(const float* query, size_t k, size_t ef) {
  index_->graph.setEf(ef);
  std::vector<int64_t> rows;
  for (auto found = index_->graph.searchKnn(query, k); !found.empty(); found.pop())
    rows.push_back(static_cast<int64_t>(found.top().second));
  return rows;
}

}  // namespace vorlane
