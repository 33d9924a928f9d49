#include "python/vector_functions.h"

#include <fmt/format.h>

#include "ann/distance.h"
#include "python/vector_arrays.h"

namespace vorlane {
namespace {

float measure(Metric metric, const VectorArray& a, const VectorArray& b) {
  const SecretVector<float> left = read_vector(*a, "a"), right = read_vector(*b, "b");
  if (left.size() != right.size())
    raise(PyExc_ValueError, fmt::format("length mismatch: {} vs {}", left.size(), right.size()));
  return metric_distance(metric, left, right);
}

float vector_l2_squared(VectorArray a, VectorArray b) { return measure(Metric::L2, a, b); }
float vector_inner_product(VectorArray a, VectorArray b) { return -measure(Metric::Inner, a, b); }
float vector_cosine(VectorArray a, VectorArray b) { return measure(Metric::Cosine, a, b); }

float vector_distance(VectorArray a, VectorArray b, std::string_view metric) {
  return measure(parse_metric(metric), a, b);
}

PyRef vector_normalize(VectorArray v) {
  SecretVector<float> vector = read_vector(*v, "v");
  normalize(vector);
  return make_array(vector);
}

}  // namespace

std::vector<FunctionDefinition> describe_vector_functions() {
  return {
      define_function<vector_l2_squared>("vector_l2_squared(a, b)",
                                         "Squared L2 distance between two equal-length float32 vectors."),
      define_function<vector_inner_product>("vector_inner_product(a, b)",
                                            "Inner product (dot) between two equal-length float32 vectors."),
      define_function<vector_cosine>(
          "vector_cosine(a, b)", "Cosine distance `1 - cos(a, b)` between two equal-length float32 vectors."),
      define_function<vector_distance>(
          "vector_distance(a, b, metric='l2')",
          "Distance under the named metric (`l2` = squared L2, `inner` = -dot, `cosine` = 1-cos)."),
      define_function<vector_normalize>("vector_normalize(v)",
                                        "L2-normalized copy of `v` as a numpy float32 array."),
  };
}

}  // namespace vorlane
