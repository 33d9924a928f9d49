#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace vorlane {

// hnswlib with M 16 and ef_construction 200, under L2. It has a source of its own, which alone is compiled
// for this processor.
class Hnsw {
 public:
  Hnsw(size_t dim, size_t count);
  ~Hnsw();

  // From any thread, once the first vector is in.
  void add(const float* vector, size_t row);
  std::vector<int64_t> search(const float* query, size_t k, size_t ef);

 private:
  struct Index;
  std::unique_ptr<Index> index_;
};

}  // namespace vorlane
